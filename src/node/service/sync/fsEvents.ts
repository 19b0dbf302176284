/** What a change in the drive folder has touched. Only items are the member's to change. */
export const FsWatchEventLevel = { DriveRoot: 1, Corp: 2, Room: 3, Item: 4 } as const;
export type FsWatchEventLevel = (typeof FsWatchEventLevel)[keyof typeof FsWatchEventLevel];

/** What the member has done in the drive folder. */
export type FsEvent = {
  readonly kind: "Create" | "CreateDir" | "Change" | "Delete" | "Rename" | "Move";
  readonly path: string;
  /** Where it was, if it is elsewhere now; else empty. */
  readonly oldPath: string;
  /** Of a vanished file: the known one that it was renamed over. */
  readonly movedTo?: string;
  /** Of a changed file that is older than the known one: nobody has written it just now. */
  readonly isOlder?: boolean;
  /** Of a new or changed file, by the clock of its disk. */
  readonly writtenAtMs?: number;
  readonly level: FsWatchEventLevel;
  readonly spaceType: number;
};
