import { SyncFlag, TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_ObjectStatus } from "@/common/wire/files";
import type { FileItemLocalFields } from "@/node/model/db_model/user_domain_model/FileItem";

const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;
const { kObjectDeleted, kObjectLive } = Vldiskfilecomm_ObjectStatus;
const { Downloading, DownloadPending, UploadFail, Uploading, UploadPending, UploadSigning } = TransformSubState;

/** The `file_type` of a file that is being uploaded and has no id on the server yet. */
export const uploadPlaceholderType = -100;

/** What is said of a row of `File`: in a statement it is a condition for the store, and `holds` asks a row that has been read. */
class FileRule<Column extends keyof FileItemLocalFields> {
  constructor(
    private readonly condition: string,
    readonly holds: (row: Pick<FileItemLocalFields, Column>) => boolean,
  ) {}

  toString(): string {
    return this.condition;
  }
}

type NumberColumn = "file_status" | "file_type" | "isSaveAs" | "syncFlag" | "transformSubState" | "versionState";

const isOneOf = <Column extends NumberColumn>(column: Column, ...values: readonly number[]): FileRule<Column> =>
  new FileRule<Column>(values.length === 1 ? `${column}=${values[0]}` : `${column} in (${values.join()})`, (row) =>
    values.includes(row[column]),
  );

// The partial indexes hold only the rows that meet one of these. SQLite uses such an index when a query has the very same words, and
// stores keep the indexes that they have: other words for a rule need an index of another name.

export const isLive = isOneOf("file_status", kObjectLive);
/** On the server. */
export const isDeleted = isOneOf("file_status", kObjectDeleted);
/**
 * To this member: it looks deleted to them, but nobody has done it. Also where that can't be told. What the program notes as deleted by itself
 * therefore names somebody.
 */
export const isClosed = new FileRule<"file_status" | "recycle_del_vid">(
  `${isDeleted} and recycle_del_vid in ('', '0')`,
  (row) => isDeleted.holds(row) && ["", "0"].includes(row.recycle_del_vid),
);
export const isShown = `${isLive} and isSaveAs=0`;
/** Not everybody may have it who sees its folder: it is open to some of them alone, or closed to this member. */
export const isRestricted = new FileRule<"file_status" | "recycle_del_vid" | "share_auth_raw_json">(
  `(instr(share_auth_raw_json, '"inherit":false')>0 or ${isClosed})`,
  (row) => row.share_auth_raw_json.includes('"inherit":false') || isClosed.holds(row),
);
/** Upload placeholders count as files. */
export const isFileRow = isOneOf("file_type", kEntryFile, uploadPlaceholderType);
export const isInTransfer = isOneOf("transformSubState", DownloadPending, Downloading, UploadPending, UploadSigning, Uploading);
export const isComingDown = isOneOf("transformSubState", DownloadPending, Downloading);
export const isGoingUp = isOneOf("transformSubState", UploadPending, UploadSigning, Uploading);
export const isOutOfStep = `${isShown} and ${isFileRow} and versionState<>${VersionState.Synced_UpToDate}`;
/** The copy here and the server's file are of different versions, or may be. */
export const isOtherVersion = `(versionState=${VersionState.Synced_OutOfDate} or versionState=${VersionState.Synced_LocalChanged})`;
export const isNeverListed = `${isLive} and file_type=${kEntryDir} and listChildEver=0`;
/** The copy has to follow the server to another place. */
export const isMisplaced = "diskPath<>'' and relativePath<>'' and diskPath<>relativePath";
/** It was given a number here, because another entry had its name. */
export const isNumbered = "relativePath glob '*([0-9]*)*' and substr(relativePath, -length(name))<>name";
/** Running, finished or failed. */
export const hasTransfer = `transformState<>${TransformState.Idle}`;
export const isStarred = "star=1";
/** It has not got to the server, or nobody has noted that. */
export const isNewFile = isOneOf("file_type", uploadPlaceholderType);
/** A new file that has not got to the server. */
export const isUnsent = `${isNewFile} and transformSubState=${UploadFail}`;
/** The member has chosen to have it on this machine. */
export const isKept = isOneOf("syncFlag", SyncFlag.Sync);

/** Its present version was sent from here, and the end of that upload is not noted yet. */
export const hasArrived = new FileRule<"uploadFileId" | "store_id">(
  "uploadFileId<>'' and uploadFileId=store_id",
  ({ uploadFileId, store_id }) => uploadFileId !== "" && uploadFileId === store_id,
);
/** All of it: when that upload has failed, nobody knows whether the server has made something of it. */
export const wasSent = new FileRule<"uploadFileId" | "syncByteCount" | "uploadSize">(
  "uploadFileId<>'' and syncByteCount>=cast(uploadSize as integer)",
  ({ uploadFileId, syncByteCount, uploadSize }) => uploadFileId !== "" && syncByteCount >= Number(uploadSize),
);
/** A copy that the member has saved elsewhere, and that is there. */
export const isFinishedCopy = new FileRule<"isSaveAs" | "versionState">(
  `isSaveAs=1 and versionState=${VersionState.Synced_UpToDate}`,
  ({ isSaveAs, versionState }) => isSaveAs === 1 && versionState === VersionState.Synced_UpToDate,
);
/** Its copy had got to its place, whatever the member has done to it since. */
export const hasWholeVersion = isOneOf("versionState", VersionState.Synced_UpToDate, VersionState.Synced_LocalChanged);
