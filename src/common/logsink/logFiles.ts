import log4js from "log4js";
import type { LogSink } from "@/common/logsink";
import { DailyFiles } from "@/common/logsink/DailyFiles";
import { getLogFolder } from "@/common/logsink/logFolder";

/** The shell's log: the lines of all processes. */
export function openLogFiles(userData: string): { readonly sink: LogSink; readonly flush: () => Promise<void> } {
  const files = new DailyFiles(getLogFolder(userData), "vaultry", { sizeBytes: 20 * 1024 * 1024, days: 10 });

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
