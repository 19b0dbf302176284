/** Watches the member's drive folder. It belongs to a sign-in, and stops before the store closes. */
export type DriveManager = {
  /**
   * What is missing in the folder was deleted by the member only if it is the folder that the rows tell of: the one whose mark, as
   * `PathDamon.openDriveRoot` answers it, was kept when they were written. With another mark, or when there is no folder, its disk
   * may be away: then the rows' states of local copies begin anew, and nothing is deleted on the server.
   */
  readonly start: () => Promise<void>;
  /** Leaves it alone until the next start: the folder is being moved, or the member has signed out. */
  readonly stop: () => Promise<void>;
};

/** Tells the server which files colleagues can get from this machine. */
export type PeerAddresses = {
  readonly reportAddr: (report: { readonly func: number; readonly fileId: readonly string[] }) => Promise<void>;
};

/**
 * Lets the drive folder follow the server. It works from the rows, as after a restart; the ids only tell where to look. Nobody waits
 * for it, so it puts its work in order itself, marks the space for the watcher while it writes, and never fails.
 */
export type DownStreamSynchronizer = {
  /**
   * The server's records of these entries have been stored. Rows with `file_status` 2 are left for those that still have something on
   * the disk: it removes them with that.
   */
  readonly syncRoom: (spaceId: string, fileIds: readonly string[]) => Promise<void>;
  readonly syncByRoomIdAndDirId: (spaceId: string, folderId: string) => Promise<void>;
};

/** Finds out what has become of these paths in the drive folder, without waiting until they are quiet. */
export type DriveComparison = { readonly compareSoon: (paths: readonly string[]) => void };

/** What the program does itself to these paths is no change of the member's. */
export type DriveWhiteList = {
  readonly addFileToWhiteList: (...paths: string[]) => void;
  readonly deleteWhiteList: (...paths: string[]) => void;
  /** A folder that is about to be made, with those above it that are missing, too. */
  readonly addFileToWhiteListRecursively: (path: string) => void;
};

/** Serves others on this machine or network. No window waits for it. */
export type LateServer = { readonly start: () => Promise<void> };

/** They stand in for features that are still to be built. Whoever builds one hands it in where its line is used, and removes it here. */
export const unbuilt = {
  driveManager: { start: async () => {}, stop: async () => {} } satisfies DriveManager,
  downStreamSynchronizer: { syncRoom: async () => {}, syncByRoomIdAndDirId: async () => {} } satisfies DownStreamSynchronizer,
  peerAddresses: { reportAddr: async () => {} } satisfies PeerAddresses,
  driveComparison: { compareSoon: () => {} } satisfies DriveComparison,
  driveWhiteList: {
    addFileToWhiteList: () => {},
    deleteWhiteList: () => {},
    addFileToWhiteListRecursively: () => {},
  } satisfies DriveWhiteList,
  fileExplorerPluginServer: { start: async () => {} } satisfies LateServer,
  p2pServer: { start: async () => {} } satisfies LateServer,
};
