/** What a file row says of its copy on this machine. The numbers stand in the stores and reach pages as they are. */

/** The direction of the current or last transfer. */
export const TransformState = { Idle: 1, Downloading: 2, Uploading: 3 } as const;

/** The step of that transfer. */
export const TransformSubState = {
  Idle: 1,
  DownloadPending: 2,
  Downloading: 3,
  DownloadPause: 4,
  DownloadFail: 5,
  DownloadSuccess: 6,
  DownloadCancel: 7,
  UploadPending: 8,
  UploadSigning: 9,
  Uploading: 10,
  UploadPause: 11,
  UploadFail: 12,
  UploadSuccess: 13,
  UploadCancel: 14,
} as const;

/** How the local copy stands against the server's. */
export const VersionState = {
  /** Never a row's state: an action that starts from it may start from any. */
  MayBeAnyState: 0,
  Not_Synced_Download: 1,
  Not_Synced_Upload: 2,
  /** Of a folder: nothing below it is out of step. */
  Synced_UpToDate: 3,
  Synced_OutOfDate: 4,
  Synced_LocalChanged: 5,
} as const;

export type VersionAction = { readonly prewState: number; readonly nextState: number };

const { MayBeAnyState, Not_Synced_Download, Not_Synced_Upload, Synced_UpToDate, Synced_OutOfDate, Synced_LocalChanged } =
  VersionState;

/** The only ways from one version state to another. */
export const VersionAction = {
  NotSyncDownload_trigger_UpToDate: { prewState: Not_Synced_Download, nextState: Synced_UpToDate },
  NotSyncUpload_trigger_UpToDate: { prewState: Not_Synced_Upload, nextState: Synced_UpToDate },
  UpToDate_trigger_OutOfDate: { prewState: Synced_UpToDate, nextState: Synced_OutOfDate },
  OutOfDate_trigger_UpToDate: { prewState: Synced_OutOfDate, nextState: Synced_UpToDate },
  UpToDate_trigger_LocalChange: { prewState: Synced_UpToDate, nextState: Synced_LocalChanged },
  LocalChange_trigger_UpToDate: { prewState: Synced_LocalChanged, nextState: Synced_UpToDate },
  OutOfDate_trigger_LocalChange: { prewState: Synced_OutOfDate, nextState: Synced_LocalChanged },
  UpToDate_trigger_NotSyncDownload: { prewState: Synced_UpToDate, nextState: Not_Synced_Download },
  LocalChange_trigger_NotSyncDownload: { prewState: Synced_LocalChanged, nextState: Not_Synced_Download },
  OutOfDate_trigger_NotSyncDownload: { prewState: Synced_OutOfDate, nextState: Not_Synced_Download },
  MayBeAnyState_trigger_NotSyncDownload: { prewState: MayBeAnyState, nextState: Not_Synced_Download },
} as const;

/** Between the ids of a row's `relativeIds`. */
export const relativeIdSeparator = "!";

/** A member's choice for a folder tree. 0 stands for none. */
export const SyncFlag = { Sync: 1, NotSync: 2 } as const;

/** The orders of a file list. */
export const FILELIST_SORTTYPE = { NAME: 1, SIZE: 2, MTIME: 3, UPDATER: 4, OPENTIME: 5, CREATETIME: 6 } as const;

/** Events on the stream to the pages. */
export const MSG_FILE = {
  FILE_ADD: "MSG_FILE_FILE_ADD",
  FILE_UPDATE: "MSG_FILE_FILE_UPDATE",
  FILE_DELETE: "MSG_FILE_FILE_DELETE",
  DIRECTORY_ADD: "MSG_FILE_DIRECTORY_ADD",
  DIRECTORY_UPDATE: "MSG_FILE_DIRECTORY_UPDATE",
} as const;

/** The same for the preview window, which steps through a folder's files. */
export const PREVIEW_FILE = {
  FILE_ADD: "PREVIEW_FILE_FILE_ADD",
  FILE_UPDATE: "PREVIEW_FILE_FILE_UPDATE",
  FILE_DELETE: "PREVIEW_FILE_FILE_DELETE",
} as const;
