/** Why the program can't go on as it is, as its window knows it. */
export const StartupError = {
  damagedStore: 0,
  blockedNetwork: 1,
  busyPort: 2,
  wrongClock: 3,
  needsNewVersion: 4,
} as const;
export type StartupErrorType = (typeof StartupError)[keyof typeof StartupError];
