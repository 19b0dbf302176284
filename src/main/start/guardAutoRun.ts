import { nodePid } from "@/common/constants/nodePid";
import { Logger } from "@/common/logsink";
import { platformBranch } from "@/common/platformBranch";
import type { Preference } from "@/common/node/Preference";
import type { Desktop } from "@/desktop/types";
import type { EventCenter } from "@/main/lib/shellEvents";

/** Whether others may start the program by themselves. */
const AutoRun = { windowsOpen: 0, windowsClosed: 1, quitting: 2 } as const;
/** A window that opens in place of the closed one is there by then. */
const settleMs = 100;

type Needs = {
  readonly desktop: Pick<Desktop, "app" | "windowsApi">;
  readonly events: EventCenter;
  readonly preference: Preference;
  /** As the member sees it. */
  readonly areWindowsClosed: () => boolean;
};

/** Lets the installer and Halyx see, in preferences and registry, which shell runs and whether it is in use. */
export function guardAutoRun({ desktop, events, preference, areWindowsClosed }: Needs): void {
  if (platformBranch() !== "win") return;
  const log = new Logger("guardAutoRun");
  const write = async (state: number): Promise<void> => {
    await preference.set("forbidAutoRun", state);
    await preference.set("forbidAutoRunTime", Date.now());
  };
  let isQuitting = false;
  const update = (): void => {
    setTimeout(() => {
      if (isQuitting) return;
      void write(areWindowsClosed() ? AutoRun.windowsClosed : AutoRun.windowsOpen);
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
