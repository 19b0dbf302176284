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
export type MemberRow = {
  readonly corpid?: string;
  readonly uin?: string;
  readonly name: string;
  readonly english_name: string;
  readonly emailaddr: string;
  readonly mobile: string;
  readonly iconurl: string;
  readonly main_partyid: string;
};

/** With the member's place in one department written over it, when there is one. */
export type MemberDetail = Partial<MemberRow> & {
  readonly seq?: string;
  readonly partyid?: string;
  readonly job?: string;
  readonly position?: string;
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
export type MemberNodePatch = {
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
export type PartyManagerCalls = {
  /** Begins to bring the store in step. Every window is told the end: "GETPARTY_SUCCESS" or "GETPARTY_ERROR". */
  "PartyManager.syncAddressBook": () => void;
  /** Downloads everything anew, and completes when that is done. */
  "PartyManager.forceInitDownloadAddressBookV3": () => Promise<void>;
  /** Empty until the company's directory has been downloaded once. */
  "PartyManager.getCliVersion": () => Promise<string>;
  /** Asks the server for members as they are now. */
  "PartyManager.updateUserInfo": (nodes: readonly DirectoryNode[]) => Promise<readonly MemberNodePatch[]>;

  /** Those right below the given one; below 0 the company's own, topmost one. */
  "PartyManager.getDepartments": (parentId: string | number) => Promise<readonly PartyDepartment[]>;
  "PartyManager.getUsers": (partyIds: readonly string[]) => Promise<readonly TreeMember[]>;
  "PartyManager.getUsersMap": (parties: PartyListMap) => Promise<readonly RootedMember[] | undefined>;
  "PartyManager.searchUsersMap": (
    key: string,
    parties: PartyListMap,
  ) => Promise<ReadonlyArray<PartyDepartment | RootedMember> | undefined>;
  /** A member of several of them counts once. */
  "PartyManager.getUsersCount": (partyIds: readonly string[]) => Promise<number>;
  "PartyManager.getUsersCountAndUserInfoList": (
    partyIds: readonly string[],
    options?: { readonly needLastPersonCount?: number },
  ) => Promise<{ readonly userUinCount: number; readonly memberInfoList: readonly TreeMember[] }>;
  /** In the member's main department when none is given. */
  "PartyManager.getUserDetail": (vid: string, partyId?: string) => Promise<MemberDetail>;
  "PartyManager.getCurrentLoginUserDetail": () => Promise<MemberDetail>;
  "PartyManager.getUserProfile": (vid: string) => Promise<MemberRow | undefined>;
  "PartyManager.getPartyIdParentIdList": () => Promise<DepartmentMap>;
  "PartyManager.getPartyListByUin": (vid: string) => Promise<readonly MemberDepartment[]>;
  "PartyManager.getPartyIdListByUin": (vid: string) => Promise<readonly string[]>;
  /** The departments that stand for the member's own in the partner's view of the company. */
  "PartyManager.getPartyDaulIdListByUin": (vid: string) => Promise<readonly string[]>;
  "PartyManager.getPartyIdMapByUinList": (vids: readonly string[]) => Promise<Readonly<Record<string, readonly string[]>>>;
  /** Those whom the member was last in touch with first. */
  "PartyManager.searchUsers": (key: string, isPartner?: boolean) => Promise<ReadonlyArray<RecentContact | SearchedMember>>;
  "PartyManager.searchUserDepartment": (
    key: string,
    isPartner?: boolean,
  ) => Promise<ReadonlyArray<SearchedMember | DepartmentRow>>;
  "PartyManager.searchDepartment": (key: string) => Promise<readonly DepartmentRow[]>;
  "PartyManager.searchUserDepartmentByPartyId": (
    partyId: string,
    key: string,
    departments: Pick<DepartmentMap, "parentIdToPartyId">,
  ) => Promise<ReadonlyArray<TreeMember | PartyDepartment>>;
  /** `type` 1: members, 2: departments, anything else: nothing. */
  "PartyManager.getMemberInfoList": (query: {
    readonly type: number;
    readonly memberList: readonly string[];
  }) => Promise<ReadonlyArray<TreeMember | PartyDepartment> | undefined>;
  "PartyManager.getContactsInfo": (query: {
    readonly contacts?: readonly string[];
    readonly departments?: readonly string[];
  }) => Promise<{ readonly contacts: readonly ContactInfo[]; readonly departments: readonly DepartmentInfo[] }>;
  "PartyManager.getRecentContacts": () => Promise<readonly RecentContact[]>;
  /** From the server, for members who are not in the store. */
  "PartyManager.getProfileDetailInfoFromCGI": (query: { readonly vid: string }) => Promise<object | undefined>;

  /** What the member may administer. It never fails: in doubt that is nothing. */
  "PartyManager.checkManagerAuth": (who: { readonly vid: string }) => Promise<ManagerRole>;
  "PartyManager.insertGroup": (group: {
    readonly party_name: string;
    readonly parent_party_id: string;
  }) => Promise<MemberDepartment>;
  "PartyManager.updateGroup": (group: { readonly party_name: string; readonly partyid: string }) => Promise<string>;
  "PartyManager.deleteGroup": (groups: { readonly partyids: readonly string[] }) => Promise<void>;
  "PartyManager.insertUser": (form: MemberForm) => Promise<readonly NewMemberPlace[]>;
  "PartyManager.updateUser": (
    form: MemberForm & { readonly updateUserId: string; readonly delPartyIdList?: readonly string[] },
  ) => Promise<ReadonlyArray<NewMemberPlace & { readonly english_name?: string }>>;
  /** Takes the members out of that department. */
  "PartyManager.deleteUser": (members: { readonly vids: readonly string[]; readonly partyid: string }) => Promise<MemberPlace>;
  /** As `updateUserInfo`, with what only administrators see. `party_ids` is one department. */
  "PartyManager.updateUserInfoAsAdminMember": (member: {
    readonly userId: string;
    readonly party_ids: string;
  }) => Promise<readonly MemberNodePatch[]>;

  // The member's friends on the consumer messenger.
  "PartyManager.getTkFriend": () => Promise<readonly TreeMember[]>;
  "PartyManager.searchTkFriend": (key: string) => Promise<readonly TreeMember[]>;
  "PartyManager.inviteTkFriend": (friendIds?: readonly string[]) => Promise<object>;
  "PartyManager.inviteScanCode": (query?: object) => Promise<{
    /** A picture. */
    readonly invite_qrcode_url: string;
    readonly invite_url: string;
  }>;
};

export const partyManagerCallable: Readonly<Record<keyof PartyManagerCalls, true>> = {
  "PartyManager.syncAddressBook": true,
  "PartyManager.forceInitDownloadAddressBookV3": true,
  "PartyManager.getCliVersion": true,
  "PartyManager.updateUserInfo": true,
  "PartyManager.getDepartments": true,
  "PartyManager.getUsers": true,
  "PartyManager.getUsersMap": true,
  "PartyManager.searchUsersMap": true,
  "PartyManager.getUsersCount": true,
  "PartyManager.getUsersCountAndUserInfoList": true,
  "PartyManager.getUserDetail": true,
  "PartyManager.getCurrentLoginUserDetail": true,
  "PartyManager.getUserProfile": true,
  "PartyManager.getPartyIdParentIdList": true,
  "PartyManager.getPartyListByUin": true,
  "PartyManager.getPartyIdListByUin": true,
  "PartyManager.getPartyDaulIdListByUin": true,
  "PartyManager.getPartyIdMapByUinList": true,
  "PartyManager.searchUsers": true,
  "PartyManager.searchUserDepartment": true,
  "PartyManager.searchDepartment": true,
  "PartyManager.searchUserDepartmentByPartyId": true,
  "PartyManager.getMemberInfoList": true,
  "PartyManager.getContactsInfo": true,
  "PartyManager.getRecentContacts": true,
  "PartyManager.getProfileDetailInfoFromCGI": true,
  "PartyManager.checkManagerAuth": true,
  "PartyManager.insertGroup": true,
  "PartyManager.updateGroup": true,
  "PartyManager.deleteGroup": true,
  "PartyManager.insertUser": true,
  "PartyManager.updateUser": true,
  "PartyManager.deleteUser": true,
  "PartyManager.updateUserInfoAsAdminMember": true,
  "PartyManager.getTkFriend": true,
  "PartyManager.searchTkFriend": true,
  "PartyManager.inviteTkFriend": true,
  "PartyManager.inviteScanCode": true,
};
