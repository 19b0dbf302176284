import { ConsoleLogger } from "@/common/logsink/ConsoleLogger";
import type { Desktop } from "@/desktop/types";

/** The program can't go on. It needs neither the local service nor Halyx to say so. */
export async function showFatalError({ dialogs, app }: Desktop): Promise<void> {
  // for those without a display
  new ConsoleLogger("main/fatal").fatal(`Nimbra can't go on. The log under ${app.path("userData")} says why.`);
  await dialogs.messageBox(null, { type: "error", title: "运行异常", message: "Nimbra运行异常，请重新启动后再试" });
  app.quit();
}
