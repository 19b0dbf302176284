import { existsSync } from "node:fs";
import { join } from "node:path";

/** Where the host app keeps its logs, whether or not it is there. */
export const getHalyxLocalLogPath = (userData: string): string => join(userData, "..", "Quorvane", "HalyxLocal", "Log");

/** Where the shell writes the log of all processes: beside the host app's own logs when there are any. */
export function getLogFolder(userData: string): string {
  const hostLogs = getHalyxLocalLogPath(userData);
  return join(existsSync(hostLogs) ? hostLogs : userData, "NimbraLocalLog");
}
