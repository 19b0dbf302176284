import type { DepartmentTreeRow, MemberTreeRow } from "@/common/contract/directoryRow";
import type { DepartmentMap, PartyDepartment, TreeMember } from "@/common/contract/partyManager";
import { partner } from "@/common/packageFacts";
import { memberKey, MemberType } from "@/renderer/members/authMemberTree";
import { routeOf } from "@/renderer/members/departmentTree";

type Parents = DepartmentMap["partyIdToParentId"];

export const departmentRow = ({ departmentId, name }: PartyDepartment, root: boolean): DepartmentTreeRow => ({
  id: departmentId,
  departmentId,
  name,
  root,
});

export const memberRow = ({ userId, name, iconurl }: TreeMember, partyid?: string): MemberTreeRow => ({
  id: partyid ? `${partyid}_${userId}` : userId,
  userId,
  name,
  iconurl,
  leaf: true,
  partyid,
});

/** A member, or a department, which has no `userId`. */
export type Contact = {
  readonly userId?: string;
  readonly departmentId?: string;
  readonly name: string;
  readonly iconurl?: string;
};

/** Of the member or department, however many rows it has. */
export const keyOfContact = ({ userId, departmentId = "" }: Pick<Contact, "userId" | "departmentId">): string =>
  userId === undefined ? memberKey(MemberType.department, departmentId) : memberKey(MemberType.colleague, userId);

/** The names from the top down to the department. A shared directory begins below what its two companies have in common. */
export function pathText(partyId: string, parents: Parents, corpId: string): string {
  const route = routeOf(partyId, parents);
  const isShared = corpId !== "" && corpId === partner.corpId;
  const top = route.findLastIndex((id) => id !== "" && (id === partner.companyPartyId || id === partner.cooperationPartyId));
  return (isShared ? route.slice(top + 1) : route).flatMap((id) => parents[id]?.partyname ?? []).join("/");
}

/** As callers of the host app's picker know it. */
export type ChosenContact = Contact & { readonly isFolder: 0 | 1; readonly userType: 1; readonly isPersonalCorp: false };

export const asChosen = (contact: Contact): ChosenContact => ({
  ...contact,
  isFolder: contact.userId === undefined ? 1 : 0,
  userType: 1,
  isPersonalCorp: false,
});
