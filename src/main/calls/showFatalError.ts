import { StartupError, type StartupErrorType } from "@/common/contract/startupErrors";
import { FatalErrorMsgType } from "@/common/error/FatalErrorHelper";
import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";
import { getLogFolder } from "@/common/node/logFolder";
import type { Desktop } from "@/desktop/types";
import type { Shell } from "@/main/shell/index";

const box = { type: "error", title: "运行异常", message: "Nimbra运行异常，请重新启动后再试" } as const;
const shown = new WeakSet<Desktop>();

/** The program can't go on. It needs neither the local service nor Halyx to say so, and says it once. */
export async function showFatalError(desktop: Desktop, reason = ""): Promise<void> {
  if (shown.has(desktop)) return;
  shown.add(desktop);
  const { dialogs, app } = desktop;
  const logFolder = getLogFolder(app.path("userData"));
  // for those without a display
  new ConsoleLogger("main/fatal").fatal(`Nimbra can't go on${reason && `: ${reason}`}. The log in ${logFolder} says more.`);
  await dialogs.messageBox(null, { ...box, detail: reason });
  app.quit();
}

const types: ReadonlyMap<string, StartupErrorType> = new Map([
  [FatalErrorMsgType.SQLITE_DB_IMAGE_DAMAGE, StartupError.damagedStore],
  [FatalErrorMsgType.LOCAL_HTTP_ERROR_TIME_OUT, StartupError.busyPort],
]);

/** What the local service finds wrong. A store that is damaged is replaced at the next start, which its window brings about. */
export async function openFatalErrorWindow(
  { desktop, driveWindows }: Pick<Shell, "desktop" | "driveWindows">,
  kind: string,
  reason?: string,
): Promise<void> {
  const type = types.get(kind);
  if (type === undefined) return showFatalError(desktop, reason);
  const size = { width: 440, height: 240, resizable: false, minimizable: false, maximizable: false };
  const window = driveWindows.getOrOpenWindow({ url: "errorTips.html", type, ...size });
  if (type !== StartupError.damagedStore) return;
  window?.on("closed", () => {
    desktop.app.relaunch();
    desktop.app.quit();
  });
}

/** The local service is started again by itself, each time a bit later; the program stays open. */
export async function showUnsteadyService({ dialogs }: Desktop): Promise<void> {
  await dialogs.messageBox(null, box);
}
