import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { RoleInfo } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { SpaceType } from "@/common/wire/spaces";
import * as entryTypes from "@/renderer/items/entryTypes";
import { findFailureReason } from "@/renderer/items/failureReason";
import { mayDownload } from "@/renderer/items/mayDownload";

type Typed = Pick<UIFileItem, "type">;
type Synced = Typed &
  Pick<UIFileItem, "versionState" | "transformState" | "transformSubState"> &
  Partial<Pick<UIFileItem, "roleInfo">>;

const byType =
  (fits: (type: number) => boolean) =>
  ({ type }: Typed): boolean =>
    fits(type);

// What an entry is. Collection forms are no documents.
export const isDir = byType(entryTypes.isDirType);
export const isNormalFile = byType(entryTypes.isFileType);
export const isLettrio = byType(entryTypes.isDocType);
export const isOldLettrio = byType(entryTypes.isOldDocType);
export const isNewLettrio = byType(entryTypes.isNewDocType);
export const isLettrioLink = byType(entryTypes.isDocLinkType);
export const isAllLettrioDoc = byType(entryTypes.isWordDocType);
export const isAllLettrioExcel = byType(entryTypes.isExcelDocType);
export const isPollaro = byType(entryTypes.isCollectTableType);
/** It leads to a document that lies elsewhere, and goes without it. */
export const isShortcut = byType((type) => entryTypes.isDocLinkType(type) || entryTypes.isFormLinkType(type));
/** It has no content on this machine: neither picture nor size nor state. */
export const isOnline = (file: Typed): boolean => isLettrio(file) || isPollaro(file);

const {
  DownloadPending,
  Downloading,
  DownloadFail,
  DownloadSuccess,
  UploadPending,
  UploadSigning,
  Uploading,
  UploadFail,
  UploadSuccess,
} = TransformSubState;
const { Not_Synced_Download, Not_Synced_Upload, Synced_UpToDate, Synced_OutOfDate, Synced_LocalChanged } = VersionState;

const isInStep =
  (...steps: readonly number[]) =>
  ({ transformSubState }: Pick<UIFileItem, "transformSubState">): boolean =>
    steps.includes(transformSubState);
const isInVersion =
  (version: number) =>
  ({ versionState }: Pick<UIFileItem, "versionState">): boolean =>
    versionState === version;

// How its copy on this machine stands.
export const isLocalUpload = isInVersion(Not_Synced_Upload);
export const isUpToDate = isInVersion(Synced_UpToDate);
export const isOutOfDate = isInVersion(Synced_OutOfDate);
export const isLocalChange = isInVersion(Synced_LocalChanged);
export const isSigning = isInStep(UploadSigning);
export const isSyncing = isInStep(DownloadPending, Downloading, UploadPending, UploadSigning, Uploading);
export const isSyncingShowDesc = isInStep(DownloadPending, Downloading, UploadPending, Uploading);
export const isTransformFail = isInStep(DownloadFail, UploadFail);
const isDownloading = isInStep(DownloadPending, Downloading);
export const isUploading = ({ transformState, transformSubState }: Synced): boolean =>
  transformState === TransformState.Uploading && transformSubState === Uploading;
export const isCancelable = (file: Synced): boolean =>
  !isDir(file) && file.versionState === Not_Synced_Download && isDownloading(file);

const isDone = isInStep(DownloadSuccess, UploadSuccess);
/** From elsewhere on this machine, where it has changed meanwhile: then there is no copy of what went up. */
const isOnlySent = (file: Synced): boolean =>
  file.transformSubState === UploadSuccess && file.versionState === Not_Synced_Download;

const isKnown = (role: UIFileItem["roleInfo"]): role is RoleInfo => role?.allow_operations !== undefined;

/** Its newer version can't come here: the member may only look at it. */
const isLeftBehind = (file: Synced): boolean =>
  !isDir(file) && isOutOfDate(file) && !isSyncing(file) && isKnown(file.roleInfo) && !mayDownload(file.roleInfo);

/** New files that were to go into the folder have not got there. */
const lacksFiles = (file: Typed & Partial<Pick<UIFileItem, "transmitErrorCode">>): boolean =>
  isDir(file) && Boolean(file.transmitErrorCode);

type Badge = "cloud" | "good" | "sync" | "warn";

function badgeOf(file: Synced): Badge {
  if (isLeftBehind(file)) return "warn";
  // A finished transfer is not the end: the version is set after it.
  if (isSyncing(file) || (isDone(file) && !isUpToDate(file) && !isOnlySent(file))) return "sync";
  if ((!isDir(file) && isTransformFail(file)) || lacksFiles(file)) return "warn";
  if (isLocalChange(file) || isOutOfDate(file)) return "sync";
  return isUpToDate(file) ? "good" : "cloud";
}

export const getSyncClass = (file: Synced, { isGridView = false } = {}): string =>
  `nb_file nb_file_${badgeOf(file)}${isGridView ? 16 : 14}`;

/** What the badge means; to be translated. */
export function getSyncDesc(file: Synced & Pick<UIFileItem, "transmitErrorCode">): string {
  if (isLeftBehind(file)) return "当前权限无法下载";
  if (isSyncing(file)) return "同步中";
  if (!isDir(file) && isTransformFail(file)) return findFailureReason(file.transmitErrorCode) ?? "文件同步异常";
  if (lacksFiles(file)) return "文件同步异常";
  return isUpToDate(file) ? "文件已同步到最新版本" : "点击同步文件到本地";
}

/** A ring stands in place of the badge while a file's bytes are under way, or have to be. */
export const hasProgress = (file: Synced): boolean =>
  !isDir(file) &&
  !isLeftBehind(file) &&
  (isSyncing(file) || ((isLocalChange(file) || isOutOfDate(file)) && !isTransformFail(file)));

/** Why people from outside the company reach it; to be translated. */
export function getFileOutSideTooltipContent(file: Typed): string {
  if (isDir(file)) return "企业外人员通过链接可访问该文件夹";
  return isOnline(file) ? "企业外人员可访问该文档" : "企业外人员通过链接可下载该文件";
}

// prettier-ignore
const operationVerbs = [
  "上传", "上传", "访问", "复制", "移动", "链接", "更新权限", "重命名", "删除", "下载",
  "星标", "共享", "复制", "更新", "打开", "取消星标", "修改分享", "创建", "彻底删除", "找回",
];

/** What makes a file, among the operations. */
const isMaking = (operation: number): boolean => [0, 1, 3, 12, 17].includes(operation);

/** How it came to be, to be translated. A file names the last thing that was done with it, which may be another colleague's doing. */
export function getCreationDesc(file: Typed & Pick<UIFileItem, "operateType">): string {
  if (isLettrio(file) || (isDir(file) && !isMaking(file.operateType))) return "创建";
  return isMaking(file.operateType) ? getOperationDesc(file.operateType) : "上传";
}

/** By the server's number of the operation; to be translated. */
const getOperationDesc = (operation: number): string => operationVerbs[operation] ?? "";

/** Of a transfer in the list of transfers; "" while nothing has begun. */
export function getTransimtterSyncClass(file: Synced): string {
  const { UploadPause, DownloadPause } = TransformSubState;
  if (file.transformSubState === Downloading) return "nb_file nb_file_download";
  if (isInStep(UploadSigning, Uploading)(file)) return "nb_file nb_file_upload";
  if (isInStep(UploadPause, DownloadPause)(file)) return "nb_file nb_file_pause";
  if (isDone(file)) return isOutOfDate(file) || isLocalChange(file) ? "nb_file nb_file_warn14" : "nb_file nb_file_complete";
  return "";
}

/** To be translated. */
export function getTransmitterDesc({ transformSubState }: Pick<UIFileItem, "transformSubState">): string {
  if (transformSubState === Downloading) return "下载";
  return transformSubState === Uploading ? "上传" : "";
}

export const getSpaceIconClass = ({ type }: { readonly type: number }): string =>
  `nb_other nb_other_${type === SpaceType.spaceSelf ? "personalSpace" : "normalSpace"}`;
