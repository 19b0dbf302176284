/** Tells the lists of a page that files have changed. */
export const FILE_CHANGE = "filechange";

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
