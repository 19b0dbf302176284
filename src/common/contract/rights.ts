// Rights as the server's records hold them; its own names and numbers. Ids are decimal texts.

/** One entry of a member list: a member, a department or a group, with its right. */
export type MemberEntry = {
  readonly id: string;
  readonly type: number;
  readonly auth: number;
  /** Who gave the right. */
  readonly from_vid?: string;
  // Of members from outside the company.
  readonly circle_id?: string;
  readonly group_id?: string;
  readonly group_party_id?: string;
  readonly extern_corp_id?: string;
  readonly is_xid?: boolean;
  readonly corp_id?: string;
  readonly circle_corp_id?: string;
  readonly group_corp_id?: string;
  readonly corp_name?: string;
  readonly party_name?: string;
};

export type SecureSetting = {
  readonly enable_watermark: boolean;
  readonly enable_watermark_admin: boolean;
  readonly add_member_only_admin: boolean;
  readonly enable_share_url: boolean;
  readonly share_url_no_approve: boolean;
  readonly share_url_no_approve_default_auth: number;
};

/** The members of a space. */
export type MemberList = {
  readonly info: readonly MemberEntry[];
  /** Who has left, though a department may still hold them. */
  readonly quit_vid: readonly string[];
  readonly version: number;
  readonly secure_setting: SecureSetting;
};

/** What the signed-in member may do: pages offer only what `allow_operations` names. */
export type RoleInfo = {
  readonly role: { readonly type: number; readonly auth: number };
  readonly allow_operations: readonly number[];
};

/** What somebody may do who has the link to a file. */
export type LinkAuth = {
  readonly enable_corp_internal?: boolean;
  readonly internal_auth?: number;
  readonly enable_corp_external?: boolean;
  readonly external_auth?: number;
};
