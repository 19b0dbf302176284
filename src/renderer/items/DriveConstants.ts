import { OperationCodes as serverOperations, Vldiskfilecomm_AuthType } from "@/common/wire/spaces";

// The vocabulary that pages share. Numbers are the server's: they come in its records and go back in requests.
export { Vldiskfilecomm_EntryType as FileType } from "@/common/wire/files";
export { RoleCodes, SpaceType, Vorlix_SpaceMgrFunc as SpaceMgrFunc } from "@/common/wire/spaces";

/** The last two are never in a record of the server: they lead to the two settings pages of a space. */
export const OperationCodes = {
  ...serverOperations,
  client_kOperation_SpaceShowSecureSetting: 1001,
  client_kOperation_SpaceManager: 1002,
} as const;

export const AuthType = { ...Vldiskfilecomm_AuthType, kDefaultAuth: 4 } as const;

type ByLevel<Value> = Readonly<Partial<Record<number, Value>>>;

/** What a level is called. */
export const AuthLevelText: ByLevel<string> = {
  [AuthType.kUnknowAuth]: "未知权限",
  [AuthType.kDownload]: "可下载",
  [AuthType.kEdit]: "可编辑",
  [AuthType.kManage]: "管理员",
  [AuthType.kPreviewOnly]: "仅预览",
};
export const AuthText: ByLevel<string> = { ...AuthLevelText, [AuthType.kNoAuth]: "无权限" };

/** What a level allows, told beside the choice of one. */
export const AuthDescription: ByLevel<string> = {
  [AuthType.kDownload]: "可下载，不可上传文件",
  [AuthType.kEdit]: "可上传、下载、更新文件",
  [AuthType.kPreviewOnly]: "仅可预览，不可下载文件",
};

/** Compare levels by these: the numbers of the levels are in no order. */
export const AuthTypeWeights: ByLevel<number> = {
  [AuthType.kPreviewOnly]: 1,
  [AuthType.kDownload]: 10,
  [AuthType.kEdit]: 100,
  [AuthType.kManage]: 1000,
};

/** Spaces of the face for online documents. */
export const LettrioSpaceTypeMap: readonly number[] = [5, 6];

export const LettrioTplType = { word: 0, excel: 1, pollaro: 2, custom: 3, doc: 0, xls: 1, form: 2 } as const;

/** How long the file hub keeps a file, in seconds; 0 is for good. */
export const filHubExpireTime = { fifteen: 1_296_000, thirty: 2_592_000, ninety: 7_776_000, unlimit: 0 } as const;
export const filHubExpireTimeDesc = { fifteen: "15天", thirty: "30天", ninety: "90天", unlimit: "永久存储" } as const;

/** Entries of the left bar that are no spaces. */
export const navItemId = { lettrio: "lettrio", recent: "recent" } as const;

export const SupportedPreviewTypes = ["image", "video"] as const;
export const PreviewFooterAction = {
  zoomOut: "zoomOut",
  zoomIn: "zoomIn",
  fit: "fit",
  origin: "origin",
  rotate: "rotate",
} as const;
export const PreviewHeaderAction = {
  saveAs: "saveAs",
  fileAuth: "fileAuth",
  getLink: "getLink",
  fileHistory: "fileHistory",
  fileInfo: "fileInfo",
} as const;

/** Pages of the dialog for the members of a space. */
export const SpaceSecondPage = { no: "noSecondPage", manage: "managePage", setting: "settingPage" } as const;

const permission = "space_operate_permission";
const shareUrlDefault = `${permission}_shareUrlNoApproveDefaultAuth` as const;

/** Under which name a change of a space's settings is counted: by setting, then by its new value. */
export const SpacePermissionReportNames = {
  enable_watermark: { true: `${permission}_enable_watermark`, false: `${permission}_disable_watermark` },
  add_member_only_admin: { true: `${permission}_enable_addOnlyByAdmin`, false: `${permission}_disable_addOnlyByAdmin` },
  enable_share_url: { true: `${permission}_enable_shareUrl`, false: `${permission}_disable_shareUrl` },
  share_url_no_approve: {
    true: `${permission}_enable_shareUrlNoApprove`,
    false: `${permission}_disable_shareUrlNoApprove`,
  },
  share_url_no_approve_default_auth: {
    [AuthType.kEdit]: `${shareUrlDefault}_edit`,
    [AuthType.kDownload]: `${shareUrlDefault}_read`,
    [AuthType.kPreviewOnly]: `${shareUrlDefault}_preview`,
  },
  auth_list: {
    addMember: "space_operate_join",
    editAuth: "space_operate_modify_access",
    abdicate: "space_operate_transfer_admin",
    removeMember: "space_operate_delete_member",
  },
  space_invite: { copy: "space_invite_copy", forward: "space_invite_forward" },
} as const;
