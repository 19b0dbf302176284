import type { Invoke } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { App } from "@/desktop/types";
import type { ServiceSupervisor } from "@/main/common/child/ServiceSupervisor";
import type { LoginWindowController } from "@/main/common/controller/WindowController/LoginWindowController";
import type { NimbraWindowController } from "@/main/nimbra/controller/NimbraWindowController";

export type AppEventParts = {
  readonly app: App;
  readonly driveWindows: NimbraWindowController;
  readonly loginWindow: LoginWindowController;
  readonly service: ServiceSupervisor;
  readonly invoke: Invoke;
};

/** What the shell does when the system or the user asks something of the application as a whole. */
export function listenToApp({ app, driveWindows, loginWindow, service, invoke }: AppEventParts): void {
  const log = new Logger("main/appEvent");

  /** The user has started the program again, or clicked on its icon: he wants to see it. */
  const show = (): void => {
    if (!driveWindows.getInstanceMainWindow() && loginWindow.hasInstanceLoginWindow()) loginWindow.focusLoginWindow();
    else if (driveWindows.getInstanceMainWindow()) driveWindows.openMainWindow();
    else void loginWindow.openLoginWindow();
  };
  app.on("secondStart", show);
  app.on("activate", show);

  app.on("beforeQuit", async () => {
    driveWindows.setAllWindowForceClose();
    // A sign-in that never reached the main window is forgotten.
    if (!loginWindow.hasInstanceLoginWindow() || driveWindows.getInstanceMainWindow()) return;
    await invoke("LoginManager.clearLoginInfoBeforeAppQuit").catch((error: unknown) => log.error("before-quit err:", error));
  });
  app.on("beforeQuit", () => service.stop());
}
