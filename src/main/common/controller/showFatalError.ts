import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";
import { getLogFolder } from "@/common/node/logFolder";
import type { Desktop } from "@/desktop/types";

const shown = new WeakSet<Desktop>();

/** The program can't go on. It needs neither the local service nor Halyx to say so, and says it once. */
export async function showFatalError(desktop: Desktop, reason = ""): Promise<void> {
  if (shown.has(desktop)) return;
  shown.add(desktop);
  const { dialogs, app } = desktop;
  const logFolder = getLogFolder(app.path("userData"));
  // for those without a display
  new ConsoleLogger("main/fatal").fatal(`Nimbra can't go on${reason && `: ${reason}`}. The log in ${logFolder} says more.`);
  await dialogs.messageBox(null, {
    type: "error",
    title: "运行异常",
    message: "Nimbra运行异常，请重新启动后再试",
    detail: reason,
  });
  app.quit();
}
