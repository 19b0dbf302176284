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

/** The transfers of a sign-in. */
export type MissionManager = {
  /** Ends them all; their rows show them as failed. Called also at the beginning: a program that was killed has left some. */
  readonly tryToStopAllMissionsAndReset: () => Promise<void>;
};

/** Where the member's deleted files go first. */
export type PrivateTrash = {
  /** Removes what was thrown away long ago. */
  readonly autoClean: () => Promise<void>;
};

/** What the program does itself to these paths is no change of the member's. */
export type DriveWhiteList = {
  readonly addFileToWhiteList: (...paths: string[]) => void;
  readonly deleteWhiteList: (...paths: string[]) => void;
};

/** Serves others on this machine or network. No window waits for it. */
export type LateServer = { readonly start: () => Promise<void> };

/** They stand in for features that are still to be built. Whoever builds one hands it in where its line is used, and removes it here. */
export const unbuilt = {
  driveManager: { start: async () => {}, stop: async () => {} } satisfies DriveManager,
  missionManager: { tryToStopAllMissionsAndReset: async () => {} } satisfies MissionManager,
  privateTrash: { autoClean: async () => {} } satisfies PrivateTrash,
  driveWhiteList: { addFileToWhiteList: () => {}, deleteWhiteList: () => {} } satisfies DriveWhiteList,
  fileExplorerPluginServer: { start: async () => {} } satisfies LateServer,
  p2pServer: { start: async () => {} } satisfies LateServer,
};
