import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { Logger } from "@/common/logsink";

/** What nothing caught is logged and reported, and the process goes on. */
export function logUncaughtErrors(): void {
  const log = new Logger("common~/lib/badJS");
  process.on("uncaughtException", (error) => {
    log.error(`uncaughtException ${error}`, error?.stack);
    FaultlogHelper.captureException(error);
  });
  process.on("unhandledRejection", (reason) => {
    log.error(`unhandledRejection ${String(reason)}, stack: ${reason instanceof Error ? reason.stack : ""}`);
    FaultlogHelper.captureException(reason);
  });
}
