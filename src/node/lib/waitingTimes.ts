/** How long the sync drive and the lists wait, in milliseconds. Tests hand in shorter ones. */
export const waitingTimes = {
  /** After a listing, until the states of what was listed are looked at. */
  stateRefreshMs: 1_000,
  /** One folder at a time is listed before anybody opens it, after so long without a listing. */
  preloadEveryMs: 5_000,
  preloadAfterMs: 10_000,
  /** Spaces that are not on view wait until the start is over, with all that the sync drive has to compare. */
  otherSpacesAfterMs: 180_000,

  // After the last notice of a path in the drive folder, until it is taken for what it is
  /** What is gone may turn up elsewhere. */
  pairingMs: 1_000,
  changeMs: 1_000,
  createFileMs: 1_000,
  /** A new folder, with all that is in it. */
  folderSettleMs: 1_000,
  /** A file that is never quiet goes up after so long. */
  longestNoiseMs: 60_000,
  /** New files and folders are handed over to the server for so long, then what was saved meanwhile has its turn. */
  mostHandOverMs: 2_000,
  /** After the last notice of the program's own change. */
  whiteListMs: 2_000,

  /** What could not be done is tried again after so long at first: see `pauseAfter`. */
  retryMs: 60_000,
  /** Another start of the program may hold the drive folder. */
  claimRetryMs: 60_000,
  /** A first sign-in may have failed to learn of its company: then a window asks for it. */
  companyRetryMs: 1_000,
  /** Is the drive folder still there, and what has happened where the system has no more watches? */
  watchCheckMs: 60_000,
  /** Everything is compared, for notices get lost. */
  compareAllMs: 600_000,
  relistMs: 3_600_000,
  /** After a break of the notices all spaces are listed within this time. */
  catchUpMs: 60_000,
  /** Each change of copies counts, and during transfers there are many. */
  countEveryMs: 5_000,
  /** A backup that is being copied over the drive folder is complete when nothing has changed there for so long. */
  restoreQuietMs: 10_000,
};

export type WaitingTimes = typeof waitingTimes;

/** Until the next try, after so many that have failed since the first one. */
export const pauseAfter = (failures: number, { retryMs }: Pick<WaitingTimes, "retryMs">): number =>
  Math.min(2 ** failures, 60) * retryMs;
