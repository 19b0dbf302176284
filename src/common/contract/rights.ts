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

/** By the kind of those who are in it. */
export type ExtraAuthLists = Readonly<
  Record<
    "vid_list" | "party_list" | "room_list" | "tk_list" | "inner_vid_list" | "external_vid_list",
    ReadonlyArray<Pick<MemberEntry, "id" | "auth" | "from_vid">>
  >
>;

/** What somebody may do who has the link to a file. */
export type LinkAuth = {
  readonly enable_corp_internal?: boolean;
  readonly internal_auth?: number;
  readonly enable_corp_external?: boolean;
  readonly external_auth?: number;
};

/** Who may open a file, folder or document beyond the members of its space. Lists of files bring only some of it. */
export type ShareAuth = LinkAuth & {
  /** Of the last change, in seconds. */
  readonly mtime?: number;
  readonly creater_vid?: string;
  readonly show_water_mark?: boolean;
  readonly enable_readonly_ability?: boolean;
  readonly approve_only_by_admin?: boolean;
  // What the company's administrator allows, or forces.
  readonly enable_corp_external_admin?: boolean;
  readonly external_expire_admin?: number;
  readonly show_water_mark_admin?: boolean;
  readonly in_share_external_white_list?: boolean;
  /** The rights that come from the space, or from the folder above. */
  readonly father_auth_info?: {
    readonly inherit?: boolean;
    readonly name?: string;
    readonly from_space?: boolean;
    readonly co_auth_list?: { readonly items?: readonly MemberEntry[]; readonly quit_vid?: readonly string[] };
  };
  readonly extra_auth_list?: Partial<ExtraAuthLists>;
};
