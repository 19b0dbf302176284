import { existsSync } from "node:fs";
import { join } from "node:path";

/** Where the host app keeps its logs, whether or not it is there. */
const getHalyxLocalLogPath = (userData: string): string => join(userData, "..", "Quorvane", "HalyxLocal", "Log");

/** For whatever the program records of itself: beside the host app's own logs when there are any. */
export function getLogRoot(userData: string): string {
  const hostLogs = getHalyxLocalLogPath(userData);
  return existsSync(`${hostLogs}/`) ? hostLogs : userData; // with the stroke only folders exist
}

const ownFolder = "NimbraLocalLog";

/** Where the shell writes the log of all processes. */
export const getLogFolder = (userData: string): string => join(getLogRoot(userData), ownFolder);

/** Where logs of the last days may lie: the host app can have come since. */
export const getLogFolders = (userData: string): readonly string[] =>
  [getHalyxLocalLogPath(userData), userData].map((root) => join(root, ownFolder));
