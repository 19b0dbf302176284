/** Tells the lists of a page that files have changed. */
export const FILE_CHANGE = "filechange";

/** What the member has done themselves, in this window or at another machine: the server tells no difference. */
export const OWN_FILE_CHANGE = "ownfilechange";

/** Who has told it: the server, or the drive folder on this machine. */
export const FILE_CHANGE_CHANNEL = { NOTICE: "notice", DRIVE: "drive" } as const;

export const FILE_CHANGE_TYPE = {
  UPDATE: "update",
  DELETE: "delete",
  RENAME: "rename",
  MOVE: "move",
  RECOVERY: "Recovery",
  UPLOAD: "Upload",
  COPY: "copy",
  CREATE: "create",
} as const;
