import { Call, change, lasting } from "@/common/contract/call";

/** Ids are decimal text. A member is named by the id inside the company. */
export type TreeMember = {
  readonly userId: string;
  /** As it is shown: "English(own)", or the own name alone. */
  readonly name: string;
  readonly leaf: true;
  readonly iconurl: string;
};

/** `rootPartyId`: the first listed root below which the member was found. */
export type RootedMember = TreeMember & { readonly rootPartyId?: string };

/** Both ids name the member's main department, or the first one when there is no main one. */
export type SearchedMember = TreeMember & { readonly departmentId?: string; readonly main_partyid?: string };

export type RecentContact = Pick<TreeMember, "userId" | "name" | "iconurl">;

export type PartyDepartment = { readonly name: string; readonly departmentId: string };
export type MemberDepartment = PartyDepartment & { readonly id: string };

export type ContactInfo = TreeMember & {
  readonly id: string;
  readonly vid: string;
  readonly en_name: string;
  readonly imageUrl: string;
  readonly isPersonalCorp: false;
  readonly circleId: "";
  readonly corpName: "";
};
export type DepartmentInfo = MemberDepartment & { readonly circleId: ""; readonly corpName: "" };

/** As stored, with more columns than these. */
export type DepartmentRow = {
  readonly corpid: string;
  readonly partyid: string;
  readonly parentid: string;
  readonly party_name: string;
};

/** As stored, with more columns than these. */
type MemberRow = {
  readonly corpid?: string;
  readonly uin?: string;
  readonly name: string;
  readonly english_name: string;
  readonly emailaddr: string;
  readonly mobile: string;
  readonly iconurl: string;
  readonly main_partyid: string;
  readonly phone: string;
  readonly address: string;
  /** The account's name in the company. */
  readonly acctid: string;
  /** Empty for 0. */
  readonly gender: string;
  /** Country calling code. */
  readonly internation_code: string;
};

/** With the member's place in one department written over it, when there is one. */
export type MemberDetail = Partial<MemberRow> & {
  readonly seq?: string;
  readonly partyid?: string;
  readonly job?: string;
  readonly position?: string;
  readonly secretary?: string;
};

/** Pages walk up the tree by `partyid`, which is the parent's id, until it is "0". */
export type DepartmentMap = {
  readonly partyIdToParentId: Readonly<
    Record<
      string,
      { readonly partyid: string; readonly partyname: string; readonly selfPartyid: string; readonly level?: unknown }
    >
  >;
  readonly parentIdToPartyId: Readonly<Record<string, readonly string[]>>;
};

/** From a root department to the departments of its subtree. */
export type PartyListMap = Readonly<Record<string, readonly string[]>>;

/** A place in the company's directory, with the version of it that the caller has. */
export type DirectoryNode = {
  readonly type: number;
  readonly vid?: string;
  readonly partyid?: string;
  readonly seq?: string;
  readonly corpid?: string;
};

/** What the server says of a member in one department; `is_delete`: no longer there. */
type MemberNodePatch = {
  readonly is_delete?: boolean | number;
  readonly member: {
    readonly name?: unknown;
    readonly english_name?: unknown;
    readonly iconurl?: unknown;
    /** Its picture comes before the member's own. */
    readonly quorvane_info?: { readonly work_card_image?: string };
  };
};

export type MemberForm = {
  readonly name: string;
  readonly english_name?: string;
  /** The account's name in the company. */
  readonly userid?: string;
  readonly gender?: number;
  readonly mobile?: string;
  readonly tel?: string;
  readonly addr?: string;
  readonly position?: string;
  readonly alias?: string;
  /** Country calling code. */
  readonly internation_code?: string;
  readonly partyids: readonly string[];
};

/** A row of the administrators' tree: `id` is "<department>_<member>". */
export type MemberPlace = { readonly userId: string; readonly id: string; readonly leaf: true; readonly partyid: string };
export type NewMemberPlace = MemberPlace & { readonly name: string; readonly iconurl?: string };

export type ManagerRole = {
  readonly is_manager: number;
  /** The directory is managed within the drive. */
  readonly is_diskcorp: boolean | number;
  readonly is_partner?: boolean;
  readonly is_sub_admin?: number;
};

/** The company's directory, kept in the account's own store. */
export const PartyManager = {
  /** Begins to bring the store in step. Every window is told the end: "GETPARTY_SUCCESS" or "GETPARTY_ERROR". */
  syncAddressBook: new Call<() => void>(lasting),
  /** Downloads everything anew, and completes when that is done. */
  forceInitDownloadAddressBookV3: new Call<() => Promise<void>>(),
  /** Empty until the company's directory has been downloaded once. */
  getCliVersion: new Call<() => Promise<string>>(),
  /** Asks the server for members as they are now. */
  updateUserInfo: new Call<(nodes: readonly DirectoryNode[]) => Promise<readonly MemberNodePatch[]>>(),

  /** Those right below the given one; below 0 the company's own, topmost one. */
  getDepartments: new Call<(parentId: string | number) => Promise<readonly PartyDepartment[]>>(lasting),
  getUsers: new Call<(partyIds: readonly string[]) => Promise<readonly TreeMember[]>>({ ...lasting, hasRows: true }),
  getUsersMap: new Call<(parties: PartyListMap) => Promise<readonly RootedMember[] | undefined>>(),
  searchUsersMap: new Call<
    (key: string, parties: PartyListMap) => Promise<ReadonlyArray<PartyDepartment | RootedMember> | undefined>
  >(),
  /** A member of several of them counts once. */
  getUsersCount: new Call<(partyIds: readonly string[]) => Promise<number>>(lasting),
  getUsersCountAndUserInfoList: new Call<
    (
      partyIds: readonly string[],
      options?: { readonly needLastPersonCount?: number },
    ) => Promise<{ readonly userUinCount: number; readonly memberInfoList: readonly TreeMember[] }>
  >(),
  /** In the member's main department when none is given. */
  getUserDetail: new Call<(vid: string, partyId?: string) => Promise<MemberDetail>>(),
  getCurrentLoginUserDetail: new Call<() => Promise<MemberDetail>>(),
  getUserProfile: new Call<(vid: string) => Promise<MemberRow | undefined>>(),
  getPartyIdParentIdList: new Call<() => Promise<DepartmentMap>>(lasting),
  getPartyListByUin: new Call<(vid: string) => Promise<readonly MemberDepartment[]>>(),
  getPartyIdListByUin: new Call<(vid: string) => Promise<readonly string[]>>(),
  /** The departments that stand for the member's own in the partner's view of the company. */
  getPartyDaulIdListByUin: new Call<(vid: string) => Promise<readonly string[]>>(),
  getPartyIdMapByUinList: new Call<(vids: readonly string[]) => Promise<Readonly<Record<string, readonly string[]>>>>(),
  /** Those whom the member was last in touch with first. */
  searchUsers: new Call<(key: string, isPartner?: boolean) => Promise<ReadonlyArray<RecentContact | SearchedMember>>>(),
  searchUserDepartment: new Call<(key: string, isPartner?: boolean) => Promise<ReadonlyArray<SearchedMember | DepartmentRow>>>(
    lasting,
  ),
  searchDepartment: new Call<(key: string) => Promise<readonly DepartmentRow[]>>(lasting),
  searchUserDepartmentByPartyId: new Call<
    (
      partyId: string,
      key: string,
      departments: Pick<DepartmentMap, "parentIdToPartyId">,
    ) => Promise<ReadonlyArray<TreeMember | PartyDepartment>>
  >(),
  /** `type` 1: members, 2: departments, anything else: nothing. */
  getMemberInfoList: new Call<
    (query: {
      readonly type: number;
      readonly memberList: readonly string[];
    }) => Promise<ReadonlyArray<TreeMember | PartyDepartment> | undefined>
  >(),
  getContactsInfo: new Call<
    (query: {
      readonly contacts?: readonly string[];
      readonly departments?: readonly string[];
    }) => Promise<{ readonly contacts: readonly ContactInfo[]; readonly departments: readonly DepartmentInfo[] }>
  >(),
  getRecentContacts: new Call<() => Promise<readonly RecentContact[]>>(),
  /** From the server, for members who are not in the store. */
  getProfileDetailInfoFromCGI: new Call<(query: { readonly vid: string }) => Promise<object | undefined>>(),

  /** What the member may administer. It never fails: in doubt that is nothing. */
  checkManagerAuth: new Call<(who: { readonly vid: string }) => Promise<ManagerRole>>(),
  insertGroup: new Call<(group: { readonly party_name: string; readonly parent_party_id: string }) => Promise<MemberDepartment>>({
    isOnce: true,
  }),
  updateGroup: new Call<(group: { readonly party_name: string; readonly partyid: string }) => Promise<string>>(change),
  deleteGroup: new Call<(groups: { readonly partyids: readonly string[] }) => Promise<void>>(change),
  insertUser: new Call<(form: MemberForm) => Promise<readonly NewMemberPlace[]>>({ isOnce: true }),
  updateUser: new Call<
    (
      form: MemberForm & { readonly updateUserId: string; readonly delPartyIdList?: readonly string[] },
    ) => Promise<ReadonlyArray<NewMemberPlace & { readonly english_name?: string }>>
  >(change),
  /** Takes the members out of those departments; who is in no other one is no member any more. */
  deleteUser: new Call<
    (members: { readonly vids: readonly string[]; readonly partyids: readonly string[] }) => Promise<readonly MemberPlace[]>
  >(change),
  /** As `updateUserInfo`, with what only administrators see. `party_ids` is one department. */
  updateUserInfoAsAdminMember: new Call<
    (member: { readonly userId: string; readonly party_ids: string }) => Promise<readonly MemberNodePatch[]>
  >(),

  // The member's friends, who need not belong to the company.
  getTkFriend: new Call<() => Promise<readonly TreeMember[]>>(),
  searchTkFriend: new Call<(key: string) => Promise<readonly TreeMember[]>>(),
  inviteTkFriend: new Call<(friendIds?: readonly string[]) => Promise<object>>(),
  inviteScanCode: new Call<
    (query?: object) => Promise<{
      /** A picture. */
      readonly invite_qrcode_url: string;
      readonly invite_url: string;
    }>
  >(),
};
