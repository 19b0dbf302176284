import { Logger } from "@/common/logsink";
import { registerHotkeys } from "@/main/menus/DebugMode";
import type { ServiceSupervisor } from "@/main/service/ServiceSupervisor";
import { findLink } from "@/main/start/findLink";
import type { Shell } from "@/main/shell/index";

/** With less on the drive folder's disk the main window warns. */
const fullDiskBytes = 50 * 2 ** 20;

/** What the shell does when the system or the user asks something of the application as a whole. */
export function listenToApp(shell: Shell, service: ServiceSupervisor): void {
  const { account, commonWindows, debug, driveWindows, loginWindow, invoke, store } = shell;
  const { app, system } = shell.desktop;
  const log = new Logger("main/appEvent");

  /** The user has started the program again, or clicked on its icon: he wants to see it. */
  const show = (): void => {
    if (!driveWindows.getInstanceMainWindow() && loginWindow.hasInstanceLoginWindow()) void loginWindow.focusLoginWindow();
    else if (driveWindows.getInstanceMainWindow()) driveWindows.openMainWindow();
    else void loginWindow.openLoginWindow();
  };
  app.on("secondStart", (args) => {
    if (findLink(args) === undefined) show(); // a link is a command of its own
  });
  app.on("activate", show);

  registerHotkeys(shell.desktop, debug);
  debug.on("change", (isOpen) => store.commit("modifyEnableModel", isOpen));

  app.on("windowFocus", () => {
    system.freeDiskBytes(account.rootDirectory ?? app.path("userData")).then(
      (freeBytes) => {
        if (freeBytes > 0 && freeBytes < fullDiskBytes) driveWindows.getInstanceMainWindow()?.page.send("insufficientDiskSpace");
      },
      (error: unknown) => log.error("the free space is unknown", error),
    );
  });

  app.on("beforeQuit", async () => {
    // A sign-in that never reached the main window is forgotten.
    if (!loginWindow.hasInstanceLoginWindow() || driveWindows.getInstanceMainWindow()) return;
    await invoke("LoginManager.clearLoginInfoBeforeAppQuit").catch((error: unknown) => log.error("before-quit err:", error));
  });
  // Pages go first: without the service they would show failures, and what they still have to save would be lost.
  app.on("beforeQuit", () => commonWindows.closeAllWindows());
  app.on("beforeQuit", () => loginWindow.closeAllWindows());
  app.on("beforeQuit", () => service.stop());
}
