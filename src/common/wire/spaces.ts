/** Spaces and the rights of their members. Names and numbers are the server's. */

export const Vorlix_SpaceMgrFunc = {
  kGetSpaceList: 1,
  kCreateSpace: 2,
  kExitSpace: 3,
  kDeleteSpace: 4,
  kRenameSpace: 5,
  kGetSpaceInfo: 6,
  kSpaceModifyAuth: 7,
  kSpaceAddMember: 8,
  kSpaceManagerAbdicate: 9,
  kSpaceDeleteMember: 10,
  kGetSpaceAuthInfo: 11,
  kSpaceGetMyAuth: 12,
  kStickySpace: 13,
  kModifyShieldMsgMember: 14,
  kModifySecureSetting: 15,
  kSpaceSort: 16,
  kSpaceBatchModifyAuth: 18,
} as const;

/** What an announcement belongs to. */
export const Vorlix_WhiteBoardFunc = { kFolderWhiteBoard: 1, kSpaceWhiteBoard: 2 } as const;

/** Personal spaces, the recycle bin and the two kinds for online documents belong to one member. */
export const SpaceType = {
  spaceUnknow: 0,
  spaceNormal: 1,
  spaceSelf: 2,
  spaceRecycle: 3,
  spaceDocCreate: 5,
  spaceDocOpen: 6,
} as const;

/** The numbers are not in order of strength: preview only is the weakest right. */
export const Vldiskfilecomm_AuthType = {
  kUnknowAuth: 0,
  kDownload: 1,
  kEdit: 2,
  kManage: 3,
  kPreviewOnly: 4,
  kNoAuth: 255,
} as const;

/** What an entry of a member list stands for (`type`), and in which role a member acts. */
export const RoleCodes = {
  kRoleNobody: 0,
  kSpaceInternalMember: 1,
  kSpaceInternalParty: 2,
  kSpaceCircleOrGroup: 4,
  kSpaceExternalMember: 5,
  kSpaceTkMember: 6,
  kSpaceOwner: 7,
  kSpaceRole: 99,
  kObjectOwner: 100,
  kObjectCoMember: 101,
  kObjectCoParty: 102,
  kObjectCoTkMember: 103,
  kObjectCoExternalMember: 104,
  kObjectInternalMember: 105,
  kObjectExternalMember: 106,
  kObjectShareWhiteList: 107,
  kObjectRole: 199,
  kRoleInternalMember: 500,
  kRoleExternalMember: 501,
  kRoleDebug: 999,
  kRoleAny: 1024,
} as const;

/** What a role may do: 1 to 15 to a space, 17 to 42 to entries in it, from 100 on to an entry's own member list. */
export const OperationCodes = {
  kOperation_SpaceRename: 1,
  kOperation_SpaceModifyAuth: 2,
  kOperation_SpaceAddMember: 3,
  kOperation_SpaceDeleteMember: 4,
  kOperation_SpaceAbdicateManager: 5,
  kOperation_SpaceDelete: 6,
  kOperation_SpaceAcceptManager: 7,
  kOperation_SpaceModifyWatermark: 8,
  kOperation_SpaceExit: 9,
  kOperation_SpaceTop: 10,
  kOperation_SpaceCreateObj: 12,
  kOperation_SpaceUploadObj: 13,
  kOperation_SpaceModifySecureSetting: 14,
  kOperation_SpaceShield: 15,
  kOperation_SpaceObjAnnouncement: 17,
  kOperation_SpaceObjCopy: 20,
  kOperation_SpaceObjInfo: 21,
  kOperation_SpaceObjMove: 22,
  kOperation_SpaceObjDelete: 23,
  kOperation_SpaceObjRestore: 24,
  kOperation_SpaceObjPerDelete: 25,
  kOperation_SpaceObjRename: 26,
  kOperation_SpaceObjShare: 27,
  kOperation_SpaceFileDownload: 28,
  kOperation_SpaceFilePreview: 29,
  kOperation_SpaceObjOpen: 30,
  kOperation_SpaceFileSaveAs: 31,
  kOperation_SpaceObjHistory: 32,
  kOperation_SpaceObjForward: 33,
  kOperation_SpaceObjPaste: 34,
  kOperation_SpaceObjPreview: 40,
  kOperation_SpaceObjReadOnly: 41,
  kOperation_SpaceObjReadWrite: 42,
  kOperation_ObjAuthInfo: 100,
  kOperation_ObjAddMember: 101,
  kOperation_ObjAddReadOnlyMember: 102,
  kOperation_ObjModifyMemberAuth: 103,
  kOperation_ObjModifyMemberAuthOnlyAddedByOper: 104,
  kOperation_ObjDeleteMember: 105,
  kOperation_ObjModifyInternalAuth: 106,
  kOperation_ObjModifyExternalAuth: 107,
  kOperation_ObjModifyWatermark: 108,
  kOperation_ObjModifyAddMemberOnlyManager: 109,
  kOperation_ObjModifyEnableReadOnlyAbility: 110,
  kOperation_ObjInfo: 111,
  kOperation_ObjPreview: 112,
  kOperation_ObjEdit: 113,
  kOperation_ObjShareUrl: 114,
  kOperation_ObjValidShareUrl: 115,
  kOperation_ObjCreaterModifyExternalAuth: 116,
  kOperation_ObjModifyInhert: 117,
  kOperation_ObjModifyInhertAuthList: 118,
  kOperation_ObjApprove: 119,
} as const;

export const Vorlix_ShareObjectType = { kShareJoinSpace: 1, kShareFile: 2, kShareSpace: 5 } as const;

export const Vorlix_ShareSpaceStatus = {
  kShareSpaceInSpace: 1,
  kShareSpaceNotInSameCorp: 2,
  kShareSpaceBanBySpaceAdmin: 3,
  kShareSpaceNotInSpace: 4,
} as const;
