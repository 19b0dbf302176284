/** Rights, links, a member's own lists, the file hub and the configuration. Names and numbers are the server's. */

export const Vorlix_FileAuthFunc = {
  kGetFileAuth: 1,
  kGetFileRoleInfo: 2,
  kGetFileAuthSetting: 3,
  kSetFileAuth: 4,
  kApproveFileAuth: 5,
} as const;

export const Vorlix_ShareFunc = {
  kGetDocInfo: 1,
  kAddToDrive: 2,
  kChangeLinkAuth: 3,
  kGetDownloadRecord: 4,
  kGetShareUrls: 5,
} as const;

export const Vorlix_MyFilesFunc = {
  kGetRecentFiles: 1,
  kDeleteRecentFiles: 2,
  kReportOperation: 3,
  kGetStarFiles: 4,
} as const;

export const Vorlix_ConfigFunc = { kGetConfig: 1, kGetPopUps: 2, kClosePopUps: 3, kGetSpaceIcons: 4 } as const;

export const Vorlix_FilehubFunc = { kGetExpiringFiles: 1, kSetExpireTime: 2 } as const;
