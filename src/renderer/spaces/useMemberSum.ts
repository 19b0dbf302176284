/*
 * Keeps a number in step with a member list, the list of those who quit and the choice of
 * directory; a change in one of them counts anew. Until a new count arrives the old number stays.
 */
import { shallowRef, watch, type ShallowRef } from "vue";
import type { MemberEntry } from "@/common/contract/rights";
import { AuthType } from "@/renderer/items/DriveConstants";
import { MemberType } from "@/renderer/members/authMemberTree";
import { useMembers } from "@/renderer/members/useMembers";
import { useStore } from "@/renderer/platform/useStore";

/** How many people a list amounts to with its departments; 0 while nobody can tell. */
export function useMemberSum(
  authList: () => readonly MemberEntry[],
  quitList: () => readonly string[] = () => [],
): ShallowRef<number> {
  const store = useStore();
  const { getMemberSumByAuthList, mx_getMemberSumInSpace } = useMembers();
  const memberSum = shallowRef(0);

  watch(
    () => [authList(), quitList(), store.state.config.isSupportContactByHalyx] as const,
    async ([all, gone, isByHalyx], _before, onCleanup) => {
      // Counts can overtake each other; the answer to an older list is dropped here.
      let isNewest = true;
      onCleanup(() => (isNewest = false));
      const members = all.filter(({ auth }) => auth !== AuthType.kNoAuth);
      const count = isByHalyx ? getMemberSumByAuthList : mx_getMemberSumInSpace;
      const hasDepartments = members.some(({ type }) => type === MemberType.department);
      // Without departments the entries are the people: three of them, one with `kNoAuth`, make 2
      // and nobody is asked.
      const sum = hasDepartments ? await count(members, gone) : members.length;
      if (isNewest) memberSum.value = sum;
    },
    { immediate: true },
  );
  return memberSum;
}
