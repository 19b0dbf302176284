import { styleText } from "node:util";
import { localTime } from "@/common/localTime";
import type { LogSink } from "@/common/logsink";
import { DailyFiles } from "@/common/node/DailyFiles";
import { getLogFolder } from "@/common/node/logFolder";

/** What stands out in a terminal; all other levels are grey. */
const colours = new Map<string, Parameters<typeof styleText>[0]>([
  ["info", "green"],
  ["warn", "yellow"],
  ["error", "red"],
  ["fatal", "magenta"],
]);

/** The shell's log: the lines of all processes. */
export function openLogFiles(userData: string): { readonly sink: LogSink; readonly flush: () => Promise<void> } {
  const files = new DailyFiles(getLogFolder(userData), "vaultry", { sizeBytes: 20 * 1024 * 1024, fullFiles: 5, days: 10 });
  process.once("exit", () => files.writeNow());
  return {
    sink({ level, msg }) {
      const head = `[${localTime(new Date())} ${level.toUpperCase()}]`;
      files.write(styleText(colours.get(level) ?? "gray", head) + msg.join(" "));
    },
    flush: () => files.flush(),
  };
}
