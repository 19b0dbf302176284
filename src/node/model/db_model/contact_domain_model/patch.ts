/** An id or a number as a reply brings it: digits, or an integer that may pass a number's precision. */
export type Received = string | number | bigint | null | undefined;

export type DepartmentNode = Readonly<
  Partial<
    Record<
      | "corpid"
      | "partyid"
      | "parentid"
      | "type"
      | "status"
      | "remark"
      | "disp_order"
      | "party_name"
      | "dual_id"
      | "level"
      | "group_id",
      Received
    >
  >
>;

/** A member as one of the member's departments lists them: the fields from `partyid` on belong to that department. */
export type MemberNode = Readonly<
  Partial<
    Record<
      | "corpid"
      | "vid"
      | "name"
      | "realname"
      | "email"
      | "birthday"
      | "mobile"
      | "phone"
      | "english_name"
      | "icon_url"
      | "main_partyid"
      | "attr"
      | "attr2"
      | "acctid"
      | "gender"
      | "address"
      | "pinyin"
      | "internation_code"
      | "gid"
      | "partyid"
      | "partymember_order"
      | "disp_order"
      | "job"
      | "position"
      | "fax"
      | "secretary"
      | "seat",
      Received
    >
  >
> & { readonly quorvane_info?: { readonly work_card_image?: string } };

/** What the server says of one node of a company's directory. */
export type Patch = {
  readonly seq?: Received;
  /** The node has been removed. */
  readonly is_delete?: boolean | number;
  readonly node_type?: number;
};
export type DepartmentPatch = Patch & { readonly department: DepartmentNode };
export type MemberPatch = Patch & { readonly member: MemberNode };

/** The server spells three of a member's fields in two ways. */
export function readMember<Member extends MemberNode & { readonly [Name in "uin" | "emailaddr" | "iconurl"]?: Received }>(
  member: Member,
): Member {
  const icon = member.icon_url || member.iconurl;
  const email = member.email || member.emailaddr;
  return { ...member, vid: member.vid || member.uin, email, icon_url: icon, iconurl: icon };
}

/** Nothing, "" and 0 all read as not given. */
export const asText = (value: Received, otherwise = ""): string => (value ? String(value) : otherwise);
