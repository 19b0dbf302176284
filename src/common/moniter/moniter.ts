import { Logger } from "@/common/logsink";
import { AssertTime, type TimeMode } from "@/common/moniter/AssertTime";

const logger = new Logger("common~/lib/moniter");

/** Times and use of the shell and of the local service; pages have their own. */
export const moniter = {
  assertTime: (title: string, mode?: TimeMode): AssertTime => new AssertTime(logger, performance, title, mode),

  physical(tag = ""): void {
    logger.info(`[${tag}]physical.memory: `, process.memoryUsage());
    logger.info(`[${tag}]physical.cpu: `, process.cpuUsage());
  },
};
