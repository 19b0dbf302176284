/*
 * Shapes stored departments and members for pages; both the tree and other callers get their names
 * by the same rule.
 */
import type { MemberDepartment, PartyDepartment, TreeMember } from "@/common/contract/partyManager";
import type { ContactDepartment } from "@/node/model/db_model/contact_domain_model/ContactDepartment";
import type { ContactUser } from "@/node/model/db_model/contact_domain_model/ContactUser";

// The directory's rows as pages get them.

export const showName = (foreign: string | undefined, own: string): string => (foreign ? `${foreign}(${own})` : own);

/**
 * "Lily" and "李丽" give "Lily(李丽)"; an empty or missing english_name leaves just the name.
 */
export const displayName = ({ english_name, name }: Pick<ContactUser, "english_name" | "name">): string =>
  showName(english_name, name);

export const toTreeMember = (user: Pick<ContactUser, "uin" | "english_name" | "name" | "iconurl">): TreeMember => ({
  userId: String(user.uin),
  name: displayName(user),
  leaf: true,
  iconurl: user.iconurl,
});

export const toDepartment = ({ party_name, partyid }: ContactDepartment): PartyDepartment => ({
  name: party_name,
  departmentId: partyid,
});

/**
 * The same partyid goes out twice, as `id` and as `departmentId`.
 */
export const toMemberDepartment = (row: ContactDepartment): MemberDepartment => ({ ...toDepartment(row), id: row.partyid });
