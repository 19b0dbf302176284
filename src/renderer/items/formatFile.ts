/*
 * Turns a stored row into the item that pages work with. Most fields are only renamed; the
 * progress, the speed as text, the rights and the place are worked out here. Rights are stored as
 * JSON text and go through parseRights, which answers unreadable text with an empty object, so one
 * bad row can't break a whole list.
 */
import type { FileRow } from "@/common/contract/fileRow";
import type { RoleInfo, ShareAuth } from "@/common/contract/rights";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { quoteLongValues } from "@/common/exactIntegers";
import { Logger } from "@/common/logsink";
import { formatFileSize } from "@/renderer/items/formatFileSize";
import { getRelativeDirPath } from "@/renderer/items/fileNames";

/** What a row gets from elsewhere: the speed of its transfer, and marks of the page. */
type KnownByPages = Partial<Pick<UIFileItem, "speed" | "notShowInDynamicList" | "isAdd2ListByManual">>;

/**
 * Both may be left out: the place is then worked out, and the corporation is the row's.
 */
export type FormatOptions = {
  /** `Logic.getCorpInfo().corpid`; without it the row's own counts. */
  readonly corpId?: string | number;
  /** Spares the work where nothing shows where the file lies. */
  readonly disableRelativePath?: boolean;
};

/** What is transferred of a file, both in bytes. */
export const formatProgress = (syncedBytes: number, sizeBytes: number): UIFileItem["progress"] =>
  syncedBytes && sizeBytes ? ((syncedBytes / sizeBytes) * 99.9).toFixed(0) : 0;

/** The stored row as pages hold it. */
export function formatFile(row: FileRow & KnownByPages, { corpId, disableRelativePath }: FormatOptions = {}): UIFileItem {
  // Parsed ahead of the item because two fields need it: shareAuth itself and isHerit.
  const shareAuth = parseRights<ShareAuth>(row.share_auth_raw_json);
  const { speed = 0 } = row;
  // A corpId of "" or 0 also falls back to the row's. Inheritance ends only at an explicit false,
  // so empty or unreadable rights still count as inherited. With disableRelativePath the key is
  // absent rather than undefined, so spreading the item over an older one keeps the known place.
  return {
    id: row.file_id,
    fileItemId: row.local_id,
    fileId: row.store_id,
    corpid: corpId || row.corpId,
    parentId: row.father_id,
    rootId: row.space_id,
    topId: row.space_id,
    roomName: row.roomName,
    name: row.name,
    type: row.file_type,
    status: row.file_status,
    flag: row.flag,
    size: row.size,
    totalSize: row.total_size,
    syncSize: row.syncByteCount,
    historyCount: row.history_cnt,
    createTime: row.ctime,
    lastUpdateTime: row.mtime,
    openTime: row.open_time,
    open_time: row.open_time,
    creatorVid: row.creater_vid,
    creatorName: row.creater_name,
    updateVid: row.update_vid,
    updateName: row.update_name,
    operateType: row.oper_type,
    operateTime: row.oper_time,
    thumbFileId: row.thumb,
    thumbBig: row.thumb_big,
    thumbWidth: row.width,
    thumbHeight: row.height,
    orientation: row.orientation,
    imageResolution: row.imageResolution,
    versionState: row.versionState,
    transformState: row.transformState,
    transformSubState: row.transformSubState,
    transmitErrorCode: row.transmitErrorCode,
    progress: formatProgress(row.syncByteCount, Number(row.size)),
    speed,
    formatSpeed: formatFileSize(speed),
    star: row.star,
    share: row.share,
    share_code: row.share_code,
    shareAuth,
    roleInfo: row.role_info_raw_json ? parseRights<RoleInfo>(row.role_info_raw_json) : undefined,
    isHerit: shareAuth.father_auth_info?.inherit !== false,
    isOutSide: row.use_by_external,
    doc_id: row.doc_id,
    doc_url: row.doc_url,
    docPathList: row.doc_path_list_raw_json,
    drivePosition: [],
    relativeIds: row.relativeIds,
    ...(!disableRelativePath && { relativePath: getRelativeDirPath(row.relativePath, row.roomName) }),
    isSaveAs: row.isSaveAs,
    isRecentFile: row.isRecentFile,
    recentOperateType: row.recentOperateType,
    recentOperateTime: row.recentOperateTime,
    notShowInDynamicList: row.notShowInDynamicList,
    isAdd2ListByManual: row.isAdd2ListByManual,
  };
}

/** Old rows have the text in quotation marks. One that can't be read grants nothing. */
function parseRights<Rights extends object>(json: string): Rights | Record<string, never> {
  // No stored rights is an ordinary case and isn't logged.
  if (!json) return {};
  try {
    // The outer quotation marks must go first, since "{"internal_auth":1}" with them is no valid
    // JSON. Long numbers are quoted before parsing because JSON.parse would round an id such as
    // 9223372036854775807, which is beyond 2^53; they arrive as strings.
    return JSON.parse(quoteLongValues(json.replace(/^"|"$/g, ""))) as Rights;
  } catch (error) {
    new Logger("formatFile").warn("unreadable rights of a file", error);
    // For a role this means allow_operations is undefined, which fileItemRules takes as rights not
    // known, not as a ban on downloading.
    return {};
  }
}
