import { Logger } from "@/common/logsink";

const launchLog = new Logger("main/markLaunch");
/** Logs how long after the process's start a step of the launch was reached. */
export const markLaunch = (step: string): void => launchLog.info(`${Math.round(performance.now())} ms: ${step}`);
