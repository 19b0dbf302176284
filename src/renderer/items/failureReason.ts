/*
 * Turns an error code of an upload, a download, a drive request or the program itself into a text
 * for the user. A code that isn't listed gives undefined, which lets the caller choose its own
 * general text, as getSyncDesc does.
 */
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { DownloadError, UploadError, UploaderFileNotExistErrors } from "@/common/constants/MissionErrorCode";
import { DriveResult } from "@/common/wire/results";

/**
 * All sources share one map, so their numbers must not overlap: of two equal codes the later entry
 * wins. The key type admits undefined so that an item without a code can be looked up unchecked.
 */
const reasons: ReadonlyMap<number | undefined, string> = new Map([
  ...UploaderFileNotExistErrors.map((code) => [code, "文件不存在"] as const),
  [UploadError.LOCAL_FILE_CLOSED, "没有权限读取"],
  [UploadError.FILE_CHANGE_SIGNING, "文件正在被修改"],
  [UploadError.FILE_NAME_REFUSED, "名称不受支持，重命名后才能上传"],
  [UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION, "当前权限无法上传"],
  [UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON, "管理员已限制你的最大可用容量"],
  [UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP, "操作失败，企业容量已满"],
  [UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY, "磁盘空间不足"],
  [DownloadError.FILE_FORBIDDEN, "当前权限无法下载"],
  [DownloadError.FILE_GONE, "文件不存在"],
  [DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL, "磁盘空间不足"],
  [DownloadError.SAVE_PLACE_GONE, "所选保存位置不存在"],
  [DownloadError.SAVE_PLACE_CLOSED, "没有权限写入所选保存位置"],
  [DriveResult.notAllowed, "当前权限无法进行该操作"],
  [DriveResult.noSuchFile, "文件不存在"],
  [ErrorCode.OutcomeUnknown, "连接中断，操作可能已完成，请确认后再重试"],
  [ErrorCode.HalyxGone, "请先打开并登录Halyx"],
]);

/** Why a transfer, a change of files, or what Halyx was to do has failed, where trying again won't help; to be translated. */
export const findFailureReason = (transmitErrorCode: number | undefined): string | undefined => reasons.get(transmitErrorCode);
