import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";

/** Keeps a window of one kind from coming back within two days. */
export type FatalErrorThrottle = {
  checkNeedShowWindow(kind: string): Promise<boolean>;
  saveLastShowTime(kind: string, timeMs: number): Promise<void>;
};

const log = new Logger("MapperLogger");

/** Tells the user that a store is damaged, unless the program was started at login. It never fails. */
export const createMalformedErrorCheck =
  (invokeShell: InvokeShell, throttle: FatalErrorThrottle, kind: string) => async (): Promise<void> => {
    log.info("checkNeedShowMalformedError ");
    try {
      if (await invokeShell("mainService.getIsAutoRun", [], true)) {
        log.info("checkNeedShowMalformedError autoRun forget it");
        return;
      }
      if (!(await throttle.checkNeedShowWindow(kind))) return;
      await throttle.saveLastShowTime(kind, Date.now());
      await invokeShell("mainService.openFatalErrorWindow", [kind]);
    } catch (error) {
      log.warn("checkNeedShowMalformedError fail", error);
    }
  };
