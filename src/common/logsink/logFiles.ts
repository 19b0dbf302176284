import { existsSync } from "node:fs";
import { join } from "node:path";
import log4js from "log4js";
import type { LogSink } from "@/common/logsink";
import { DailyFiles } from "@/common/logsink/DailyFiles";

/** Where the host app keeps its logs, whether or not it is there. */
export const getHalyxLocalLogPath = (userData: string): string => join(userData, "..", "Quorvane", "HalyxLocal", "Log");

/** The shell's log: the lines of all processes, beside the host app's own logs when there are any. */
export function openLogFiles(userData: string): { readonly sink: LogSink; readonly flush: () => Promise<void> } {
  const hostLogs = getHalyxLocalLogPath(userData);
  const folder = join(existsSync(hostLogs) ? hostLogs : userData, "NimbraLocalLog");
  const files = new DailyFiles(folder, "vaultry", { sizeBytes: 20 * 1024 * 1024, days: 10 });

  process.once("exit", () => files.writeNow());

  // The library's own date appender counts files where days are to be kept, and is silent for good after one failed write.
  const appender: log4js.AppenderModule = {
    configure: (_config, layouts) => {
      const layout = layouts!.layout("pattern", { pattern: "%[[%d %p]%]%m", tokens: {} });
      return (event) => files.write(layout(event));
    },
  };
  log4js.configure({
    appenders: { files: { type: appender } },
    categories: { default: { appenders: ["files"], level: "all" } },
  });
  const logger = log4js.getLogger();

  // One text: of several, the first would be read for placeholders.
  return { sink: ({ level, msg }) => logger.log(level, msg.join(" ")), flush: () => files.flush() };
}
