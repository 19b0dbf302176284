import { styleText } from "node:util";
import { localTime } from "@/common/localTime";
import type { LogSink } from "@/common/logsink";
import { escapeCharacters } from "@/common/logsink/substrLog";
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
      files.write(styleText(colours.get(level) ?? "gray", head) + asOneEntry(msg.join(" ")));
    },
    flush: () => files.flush(),
  };
}

/** Titles, file names and answers of servers are in the log too: none of them may look like an entry, or steer a terminal. */
const asOneEntry = (text: string): string =>
  text.replace(/[^\P{Cc}\t]+/gu, (signs) => (/^[\r\n]+$/.test(signs) ? "\n    " : escapeCharacters(signs)));
