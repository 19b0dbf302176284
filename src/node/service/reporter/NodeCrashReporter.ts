import { Logger } from "@/common/logsink";

const log = new Logger("NodeCrashReporter");

/** Node writes no memory image of itself: a crash of this process shows in the shell's log alone. */
export const NodeCrashReporter = {
  start: (): void => log.info("crash report is disabled"),
};
