/*
 * Reads directory rows from the service in three ways: the children of a department, the hits of a
 * search, and one member as seen in a department. The options switch the source to friends or
 * leave members out, and the store says whether a partner sees a narrowed part. Answers are turned
 * into the shared row shapes, and a missing answer becomes an empty list, or undefined for a
 * single member.
 */
import type { DirectoryRow, MemberTreeRow } from "@/common/contract/directoryRow";
import type { DepartmentRow, SearchedMember } from "@/common/contract/partyManager";
import { departmentRow, memberRow, pathText } from "@/renderer/members/directoryRows";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

type ShownPart = {
  /** Departments alone. */
  readonly fromAdmin?: boolean;
  /** The member's friends of the consumers' messenger, who are in no department. */
  readonly isGetTkFriendMode?: boolean;
};

/** The id above the company's topmost department. */
const aboveAll = "0";

/** Reads the rows of the stored directory, as far as the member may see it. */
export function useDirectoryRows({ fromAdmin, isGetTkFriendMode }: ShownPart) {
  const { Logic, invoke } = usePlatform();
  const ask = invoke.invokeForbidCancelWhenRouteChange;
  const store = useStore();
  const parents = () => store.state.contact.partyIdParentIdObject.partyIdToParentId ?? {};

  /** Members first, then departments. */
  async function readChildren(parentId = aboveAll): Promise<readonly DirectoryRow[]> {
    // Friends form one flat list, so `parentId` plays no part. Their rows get no department, which
    // makes the row id the bare user id.
    if (isGetTkFriendMode) return ((await ask("PartyManager.getTkFriend")) ?? []).map((friend) => memberRow(friend));
    const { isPartner, partnerObject } = store.state.contact;
    // An empty list means no narrowing, not that nothing may be seen. If a partner's entry for "1"
    // is ["3"], department 3 is kept, department 2 is dropped and the members directly in 1 aren't
    // asked for.
    const visible = isPartner ? (partnerObject[parentId] ?? []) : [];
    const [departments = [], members = []] = await Promise.all([
      ask("PartyManager.getDepartments", parentId),
      fromAdmin || visible.length > 0 ? [] : ask("PartyManager.getUsers", [parentId]),
    ]);
    // The parent's id goes into the member's row id: user 7 is "2_7" under department 2 and "3_7"
    // under 3, so the two rows stay distinct.
    return [
      ...members.map((member) => memberRow(member, parentId)),
      ...departments
        .filter(({ departmentId }) => visible.length === 0 || visible.includes(departmentId))
        .map((department) => departmentRow(department, parentId === aboveAll)),
    ];
  }

  /** With the way to each. */
  async function search(text: string): Promise<readonly DirectoryRow[]> {
    if (isGetTkFriendMode) return ((await ask("PartyManager.searchTkFriend", text)) ?? []).map((friend) => memberRow(friend));
    const found = fromAdmin
      ? await ask("PartyManager.searchDepartment", text)
      : await ask("PartyManager.searchUserDepartment", text, store.state.contact.isPartner);
    return (found ?? []).map(toFoundRow);
  }

  function toFoundRow(found: SearchedMember | DepartmentRow): DirectoryRow {
    // For a department this is its own id, not its parent's, so the path ends with the department
    // itself.
    const partyId = "userId" in found ? found.main_partyid : found.partyid;
    const routePath = partyId ? pathText(partyId, parents(), String(Logic.getCorpInfo().corpid)) : "";
    if ("userId" in found) return { ...memberRow(found, partyId), routePath };
    const { partyid: departmentId, party_name: name, parentid } = found;
    return { ...departmentRow({ departmentId, name }, Number(parentid) === 0), routePath };
  }

  /** As the department shows the member; nothing for who is not in the directory. */
  async function readMember(userId: string, partyId: string): Promise<MemberTreeRow | undefined> {
    // The list holds one id, so the first entry of the answer is the one wanted.
    const found = await ask("PartyManager.getMemberInfoList", { type: 1, memberList: [userId] });
    const [member] = found ?? [];
    return member && "userId" in member ? memberRow(member, partyId) : undefined;
  }

  return { readChildren, search, readMember };
}
