/** How long the sync drive and the lists wait, in milliseconds. Tests hand in shorter ones. */
export const waitingTimes = {
  /** After a listing, until the states of what was listed are looked at. */
  stateRefreshMs: 1_000,
  /** One folder at a time is listed before anybody opens it, after so long without a listing. */
  preloadEveryMs: 5_000,
  preloadAfterMs: 10_000,
};

export type WaitingTimes = typeof waitingTimes;
