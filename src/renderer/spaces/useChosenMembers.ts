/*
 * Holds the members of a space that is still to be made, in two parts tied by `key`: the ordered
 * list, and a map of levels. `addMembers` extends both from the picker, `setLevel` changes a level
 * or takes entries out. From the two parts come `authList`, which feeds the count of people, and
 * `writeAuthList`, the text for the request. List and map are replaced and not altered, since a
 * `shallowRef` doesn't notice changes inside its value.
 */
import { computed, shallowRef } from "vue";
import type { MemberEntry } from "@/common/contract/rights";
import { AuthType } from "@/renderer/items/DriveConstants";
import { entryOf, memberKey, MemberType, type TreeEntry } from "@/renderer/members/authMemberTree";
import { usePlatform } from "@/renderer/platform/platform";
import { useMemberPicker } from "@/renderer/spaces/useMemberPicker";
import { useMemberSum } from "@/renderer/spaces/useMemberSum";
import { isOfOtherCompany, useSpaceLevels } from "@/renderer/spaces/useSpaceLevels";
import { useStore } from "@/renderer/platform/useStore";

type Levels = ReadonlyMap<string, number>;

/** Who is to be in a space that doesn't exist yet. Its creator stands first and manages it, whatever Halyx answers. */
export function useChosenMembers() {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const pickMembers = useMemberPicker();
  const { isPersonalCorp } = useSpaceLevels();

  const { vid } = Logic.getCorpInfo();
  const { nickname: name, avatar: iconurl } = store.state.account;
  const creatorKey = memberKey(MemberType.colleague, vid);
  const memberList = shallowRef<readonly TreeEntry[]>([
    { key: creatorKey, id: vid, type: MemberType.colleague, name, iconurl, leaf: true },
  ]);
  const levels = shallowRef<Levels>(new Map([[creatorKey, AuthType.kManage]]));
  const levelOf = (key: string): number => levels.value.get(key) ?? AuthType.kDownload;

  // The creator stands in the list with the account's own name until this answers, and keeps it if
  // nobody is found. The list is mapped as it is by then, so members added meanwhile stay.
  void Api.getMemberInfoList({ type: 1, list: [vid] }).then(([found]) => {
    if (found)
      memberList.value = memberList.value.map((one) => (one.key === creatorKey ? { ...one, ...entryOf(found, "") } : one));
  });

  /** As the server will list them. */
  const authList = computed(() =>
    memberList.value.map(({ key, id, type, circleId, groupId, groupPartyId }): MemberEntry => ({
      id,
      type,
      auth: levelOf(key),
      circle_id: circleId,
      group_id: groupId,
      group_party_id: groupPartyId,
    })),
  );

  function setLevel(entries: readonly Pick<TreeEntry, "key">[], level: number): void {
    const keys = new Set(entries.map(({ key }) => key));
    // The level stays in the map, where it does nothing without an entry; whoever is added again
    // gets a new one.
    if (level === AuthType.kNoAuth) memberList.value = memberList.value.filter(({ key }) => !keys.has(key));
    else levels.value = new Map([...levels.value, ...[...keys].map((key) => [key, level] as const)]);
  }

  async function addMembers(): Promise<void> {
    const picked = await pickMembers(memberList.value, isPersonalCorp.value);
    // Compared by key and not by id, so department 5 can join colleague 5.
    const known = new Set(memberList.value.map(({ key }) => key));
    const added = picked.filter(({ key }) => !known.has(key));
    if (added.length === 0) return;
    const levelOfNew = (entry: TreeEntry): number =>
      !isPersonalCorp.value && isOfOtherCompany(entry) ? AuthType.kDownload : AuthType.kEdit;
    const { zh2pinyin } = await import("@/renderer/utils/zh2pinyin");
    levels.value = new Map([...levels.value, ...added.map((entry) => [entry.key, levelOfNew(entry)] as const)]);
    // The list is read again after the import, so a removal during the wait holds. The first entry
    // is kept out of the sorting: 5, Ann, Tests and a new Bob become 5, Ann, Bob, Tests.
    const [creator, ...others] = memberList.value;
    memberList.value = [...(creator ? [creator] : []), ...zh2pinyin.sort([...others, ...added], { sortField: "name" })];
  }

  /** What the server is sent: the JSON text of one each. */
  const writeAuthList = (): readonly string[] =>
    memberList.value.map(({ key, id, leaf, circleId, groupId, groupPartyId }) =>
      JSON.stringify({ auth: levelOf(key), id, type: leaf ? 1 : 2, circleId, groupId, groupPartyId }),
    );

  return { memberList, authList, memberSum: useMemberSum(() => authList.value), setLevel, addMembers, writeAuthList };
}
