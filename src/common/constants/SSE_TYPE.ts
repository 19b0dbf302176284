/** Types of what the local service sends to every page over the event stream. The odd spelling is what both sides use. */
export const SSE_TYPE = {
  /** The whole message, with no record around it. Pages ignore it. */
  HEARTBEAT: "💓",
  DRIVE_UPDATE: "DRIVE_UPDATE",
  CONTACT_SUCCESS: "CONTACT_SUCCESS",
  CONTACT_FAIL: "CONTACT_FAIL",
  MIGRATE_START: "migrate_start",
  MIGRATE_COMPLETE: "migrate_complete",
  REQUEST_WITH_NO_NETWORK: "request_with_no_network",
  FILE_DELETE_ERROR: "file_delete_error",
  FILE_COPY_ERROR: "file_copy_error",
  FILE_MOVE_ERROR: "file_move_error",
  /** From now on searches find the files of all spaces. */
  ALL_LISTED: "all_listed",
  /** The store has what colleagues have done there, or the member elsewhere. */
  FOLDERS_CHANGED: "folders_changed",

  /** What has happened to an item, inside the data of `DRIVE_UPDATE`. A move is an add, then a delete. */
  DRIVE_UPDATE_REANME: "DRIVE_UPDATE_REANME",
  DRIVE_UPDATE_ADD: "DRIVE_UPDATE_ADD",
  DRIVE_UPDATE_DELETE: "DRIVE_UPDATE_DELETE",
} as const;
