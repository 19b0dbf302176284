import { FatalErrorMsgType, type FatalErrorHelper } from "@/common/error/FatalErrorHelper";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";

const log = new Logger("MapperLogger");
const kind = FatalErrorMsgType.SQLITE_DB_IMAGE_DAMAGE;

/** Tells the user that a store is damaged, unless the program was started at login. It never fails. */
export const createMalformedErrorCheck =
  (invokeShell: InvokeShell, windows: Pick<FatalErrorHelper, "claimWindow">) => async (): Promise<void> => {
    log.info("checkNeedShowMalformedError ");
    try {
      if (await invokeShell("mainService.getIsAutoRun", [], true)) {
        log.info("checkNeedShowMalformedError autoRun forget it");
        return;
      }
      if (await windows.claimWindow(kind)) await invokeShell("mainService.openFatalErrorWindow", [kind]);
    } catch (error) {
      log.warn("checkNeedShowMalformedError fail", error);
    }
  };
