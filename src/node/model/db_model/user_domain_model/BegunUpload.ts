/** A path that has no row yet. The ids name where it is to go. */
export type UnsentPath = {
  readonly filePath: string;
  readonly roomId: string;
  readonly fatherId: string;
  /** One of `MissionErrorCode`. */
  readonly errorCode?: number;
  /** A folder that the server has already, as this one: only what is in it is still to go. */
  readonly madeId?: string;
};

/** What a member has sent up together, until all of it is there or they have given up the rest. After a sudden end nothing else tells of it. */
export class BegunUpload {
  id?: number = undefined;
  corpId = "";
  /** Keys of the rows that it has, as JSON. */
  fileItemIds = "[]";
  /** A list of `UnsentPath`, as JSON. */
  unsent = "[]";
  /** While it runs, folders don't lack what is still to come. */
  isRunning = true;
  /** The key of the `FolderReplacement` that waits for it, or 0. */
  replacementId = 0;
}
