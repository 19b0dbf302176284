import { Logger } from "@/common/logsink";

/** What nothing caught is logged, and the process goes on. */
export function logUncaughtErrors(): void {
  const log = new Logger("common~/lib/badJS");
  process.on("uncaughtException", (error) => log.error(`uncaughtException ${error}`, error.stack));
  process.on("unhandledRejection", (reason) => {
    log.error(`unhandledRejection ${String(reason)}, stack: ${reason instanceof Error ? reason.stack : ""}`);
  });
}
