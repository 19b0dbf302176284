import { nodePid } from "@/common/constants/nodePid";
import { Logger } from "@/common/logsink";
import { platformBranch } from "@/common/platformBranch";
import type { Shell } from "@/main/shell/index";

/** Whether others may start the program by themselves. */
const AutoRun = { windowsOpen: 0, windowsClosed: 1, quitting: 2 } as const;
/** A window that opens in place of the closed one is there by then. */
const settleMs = 100;

/** Lets the installer and Halyx see, in preferences and registry, which shell runs and whether it is in use. */
export function guardAutoRun({ commonWindows, desktop, events, preference }: Shell): void {
  if (platformBranch() !== "win") return;
  const log = new Logger("main/common/controller/CommonController");
  const write = async (state: number): Promise<void> => {
    await preference.set("forbidAutoRun", state);
    await preference.set("forbidAutoRunTime", Date.now());
  };
  let isQuitting = false;
  const update = (): void => {
    setTimeout(() => {
      if (isQuitting) return;
      void write(commonWindows.checkAllOtherAppCloseByAppId("") ? AutoRun.windowsClosed : AutoRun.windowsOpen);
    }, settleMs).unref();
  };
  events.on("windows_changed", update);
  desktop.app.on("beforeQuit", () => {
    isQuitting = true;
    return write(AutoRun.quitting);
  });
  desktop.windowsApi
    .addRegAttribute(nodePid.key, "mainPid", String(process.pid))
    .catch((error: unknown) => log.error("windowsPlatformApi.addRegAttribute mainPid fail ", error));
}
