/** Account, company and settings requests. Names and numbers are the server's. */

/** On the drive server: the picture of accounts without an avatar of their own. */
export const defaultAvatarPath = "/disk/avatar/default.svg";

/** `acct_type` of a company that the account is invited to: its member has yet to confirm the card for colleagues. */
export const invitedAccount = 2;

export const Vorlix_HomeFunc = { kGetBriefInfo: 1, kGetDetailInfo: 2, kGetUinClientDBKey: 3 } as const;

/** The last two read and write the list of pinned files. */
export const Vorlix_UserSettingFunc = {
  kGetUserSetting: 1,
  kSetUserSetting: 2,
  kGetUserAttr: 3,
  kGetDocTopInfo: 4,
  kSetDocTopInfo: 5,
} as const;

export const Vldiskacctcomm_VlDiskCliType = { kCliTypeComm: 0, kCliTypeMac: 1, kCliTypeWin: 2 } as const;

export const Vldiskacctcomm_MsgType = {
  kInviteAndAuthMsg: 1,
  kUploadFileUpdateMsg: 2,
  kStarFileUpdateMsg: 3,
  kRoomMemberMsg: 4,
  kRoomFileMsg: 5,
} as const;

export const Vorlix_GetInfoFunc = { kGetIcon: 1, kGetProfile: 2, kGetVidKey: 3 } as const;

/** What the company's operation log records. */
export const Vorlix_AdminLogType = {
  kAdminLogWakeUp: 1,
  kAdminLogLogout: 2,
  kAdminLogLogin: 3,
  kAdminLogForward: 4,
  kAdminLogCopyLink: 5,
} as const;

export const Vorlix_PopUpType = { kBannerPopUp: 0, kSplashPopUp: 1, kMiddlePopUp: 2 } as const;

export const Vorlix_PopUpEffectTime = { kOnceExposure: 0, kOnceUse: 1, kNeverClose: 2 } as const;

export const Vorlix_PopUpEffectApp = { kBothDriveAndDoc: 0, kOnlyDrive: 1, kOnlyDoc: 2 } as const;

export const Vorlix_PopUpCloseType = { kCanNotClose: 0, kCloseButton: 1, kOtherSpace: 2, kButtonAndOtherSpace: 3 } as const;
