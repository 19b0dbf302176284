import { Call, change, lasting, making, removal } from "@/common/contract/call";
import { DriveResult } from "@/common/wire/results";
import type { MemberList, RoleInfo, SecureSetting } from "@/common/contract/rights";

/** A space as pages see it. Names of the fields are the server's. */
export type SpaceInfo = {
  readonly space_id: string;
  readonly name: string;
  /** 0 unset, 1 normal, 2 personal, 3 trash, 5 and 6 document spaces. */
  readonly type: number;
  readonly mtime: number;
  readonly create_corp_id: string;
  readonly icon_url: string;
  readonly sticky_time: number;
  readonly shield: boolean;
  /** Place in the normal group from 1 on, 0 when the space is not in it. */
  readonly pos: number;
  /** Place in the quick-access group from 1 on, 0 when the space is not in it. */
  readonly top_pos: number;
  /** The member's right: 0 unknown, 1 download, 2 edit, 3 manage, 4 preview only, 255 none. */
  readonly operatorAuth: number;
  readonly viewType: string;
  /** "FileSize|down" */
  readonly sortType: string;
  readonly shareUrl: string;
  readonly auth_list?: MemberList;
  readonly role_info?: RoleInfo;
  /** The same two, by the names that some pages know. */
  readonly auth_list_simple_json?: MemberList;
  readonly role_info_simple_json?: RoleInfo;
  /** After a change of members: false when too many are reached for each to be told. */
  readonly isNoticeAddMember?: boolean;
};

/** Empty fields stand for the session's own. The answer holds personal and document spaces whatever the other two say. */
export type SpaceListQuery = {
  readonly corpid?: string | number;
  readonly vid?: string;
  readonly individual_room?: boolean;
  readonly getDocSpaceFlag?: boolean;
};

export type SpaceValidity = {
  readonly isValid: boolean;
  readonly message: string;
  /** `message` is for the member. */
  readonly showMessage: boolean;
};

/** A member, department or group as pages choose it. */
export type ChosenMember = {
  readonly id: string;
  readonly type?: number;
  readonly auth?: number;
  readonly circleId?: string;
  readonly groupId?: string;
  readonly groupPartyId?: string;
};

/** A change of a space's members or of its safety settings. Empty fields are not sent. */
export type MemberListChange = {
  readonly corpid: string;
  readonly room_id: string;
  readonly vid: string;
  /** A `Vorlix_SpaceMgrFunc`. */
  readonly func: number;
  // The one whom the change is about.
  readonly oper_vid?: string;
  readonly oper_vid_type?: number;
  readonly auth_type?: number | "";
  readonly oper_circle_id?: string;
  readonly oper_group_id?: string;
  readonly oper_group_party_id?: string;
  readonly auth_list?: readonly ChosenMember[];
  /** All of them: what is missing would be set back. */
  readonly setting?: SecureSetting;
};

export type SpacePosition = Pick<SpaceInfo, "pos" | "top_pos">;

export const RoomManager = {
  /** `isLocal`: what is stored already; else the server's list. */
  getRoomListExceptTrashRoomForAuthResult: new Call<(query: SpaceListQuery, isLocal: boolean) => Promise<readonly SpaceInfo[]>>(
    lasting,
  ),
  /** The same. The server's list is always a whole one, with `forceFull` or without. */
  getRoomListExceptTrashRoom: new Call<
    (query: SpaceListQuery, isLocal: boolean, forceFull?: boolean) => Promise<readonly SpaceInfo[]>
  >(),
  checkCorpIdAndRoomIdIsValid: new Call<(corpId: string, spaceId: string) => Promise<SpaceValidity>>(),
  checkRoomIdIsValid: new Call<(spaceId: string) => Promise<SpaceValidity>>(),
  /** `members`: the JSON text of a `ChosenMember` each. */
  createRoomForAuthResult: new Call<
    (
      corpId: string,
      vid: string,
      name: string,
      iconIndex: number,
      members: readonly string[],
    ) => Promise<SpaceInfo & { readonly ret: 0 }>
  >(making),
  /** "exit" leaves the space, anything else disbands it. Its folder goes too. */
  deleteRoom: new Call<(kind: string, spaceId: string) => Promise<true>>(removal(true, DriveResult.noSuchSpace)),
  /** False when it failed. */
  renameRoom: new Call<(corpId: string, spaceId: string, newName: string) => Promise<boolean>>(change),
  updateAuthList: new Call<(change: MemberListChange) => Promise<SpaceInfo>>(change),
  updateRoomInfoByRoomIdForAuthResult: new Call<(spaceId: string) => Promise<SpaceInfo>>(lasting),
  updateRoomInfoByRoomIdForAuthResultWithPos: new Call<(spaceId: string, position: SpacePosition) => Promise<SpaceInfo>>(),
  /** With the link to join the space. */
  getRoomAuthInfoByRoomId: new Call<(spaceId: string) => Promise<SpaceInfo>>(lasting),
  /** Nothing when the server does not tell. */
  getOperatorAuthBySpaceId: new Call<(spaceId: string) => Promise<number | undefined>>(),
  /** Puts the space into quick access or takes it out; all spaces with their new places, or false when it failed. */
  stickRoomByRoomId: new Call<(spaceId: string, isSticky: boolean) => Promise<readonly SpaceInfo[] | false>>(change),
  /** Space ids in their new order. Answers as above, and nothing when there are none. */
  sortRoomByRoomIds: new Call<
    (order: {
      readonly top?: readonly string[];
      readonly normal?: readonly string[];
    }) => Promise<readonly SpaceInfo[] | false | undefined>
  >({ cancelPrevious: true }),
  shieldRoomByRoomId: new Call<(spaceId: string, isShield: boolean) => Promise<SpaceInfo>>(change),
  /** Whether the files of the space have been listed. */
  isFetchedRoom: new Call<(spaceId: string, isLocal?: boolean) => Promise<boolean>>(),
  // How the member looks at the space on this machine.
  updateCurRoomViewType: new Call<(spaceId: string, viewType: string) => Promise<void>>(change),
  updateCurRoomSortType: new Call<(spaceId: string, sortType: string) => Promise<void>>(change),
  /** `type` "add" hides the announcement of a folder, any other shows it again. */
  updateCurRoomHiddenAnnounceDirectoryIds: new Call<
    (spaceId: string, change: { readonly id: string; readonly type: string }) => Promise<void>
  >(),
  /** The ids of all such folders of the space. */
  getCurRoomHiddenAnnounceDirectoryIds: new Call<(spaceId: string, folderId?: string) => Promise<readonly string[]>>(),
  /** What a new space can have; `index` goes into `createRoomForAuthResult`. */
  getRoomIconList: new Call<() => Promise<ReadonlyArray<{ readonly index: number; readonly icon_url: string }>>>(),
};
