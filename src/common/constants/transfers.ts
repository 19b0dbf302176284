/** What windows hear of transfers. Each name is a channel of `WindowMessages`, but for those that stay inside the local service. */
export const MSG_MISSION = {
  ADD: "MissionManagerAdd",
  DELETE: "MissionManagerDelete",
  PEND: "MissionManagerPend",
  START: "MissionManagerStart",
  STOP: "MissionManagerStop",
  CANCEL: "MissionManagerCancel",
  SIGNING: "MissionManagerSigning",
  SYNCING: "MissionManagerSyncing",
  COMPLETE: "MissionManagerComplete",
  ERROR: "MissionManagerError",
  CONFLICT: "MissionManagerConflict",

  // Inside the local service.
  SYNCED: "MissionManagerSynced",
  FILE_MOVED: "MissionFileMoved",
  REFUSED: "MissionRefused",
} as const;

/** A long operation on files. */
export const OPERATE_TYPE = { UPLOAD: 1, COPY: 2, MOVE: 3, DELETE: 4, CUT: 5, DOWNLOAD: 6 } as const;
export const OPERATION_STATUS = { PENDING: 0, PREPARE: 1, ACTION: 2, UPDATE: 3, SUCCESS: 4, FAIL: 5 } as const;

/** Of one file in such an operation. */
export const FILE_OPERATE_RESULT = { ERROR_UNEXPECTED: 0, ERROR_NETWORK: 1, ERROR_NOT_AUTH: 2, SUCCESS: 4 } as const;
/** What its card names. */
export const FILE_TYPE = { FILE: 1, FOLDER: 2, DOC: 3 } as const;

/** Events on the stream to the pages. */
export const MSG_OPERATION = {
  ADD: "MSG_OPERATION_ADD",
  UPDATE: "MSG_OPERATION_UPDATE",
  DELETE: "MSG_OPERATION_DELETE",
} as const;

/** Limits of what a member sends up at once. */
export const UPLOAD_MAX_FILE_SIZE = 10_737_418_240;
export const UPLOAD_MAX_FILE_COUNT = 2000;
/** Of a file that becomes an online document. */
export const UPLOAD_MAX_DOCUMENT_SIZE = 20_971_520;
