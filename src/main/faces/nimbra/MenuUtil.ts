/*
 * Turns a name from a menu or the tray into a window. The small pages are opened from a table, the
 * proxy and the settings have their own ways, and an unknown or empty name brings the program
 * forward. The class keeps no state: which window comes up depends on what the shell says at that
 * moment.
 */
import { DispatcherType } from "@/common/dispatcher/DispatcherType";
import { Logger } from "@/common/logsink";
import { broadcast } from "@/main/windows/broadcast";
import { isActive } from "@/main/windows/BaseWindowController";
import type { Shell } from "@/main/shell/index";

const log = new Logger("MenuUtil");

const pages = {
  leveldb: { url: "leveldb.html", width: 1440, height: 960, minWidth: 940, minHeight: 480 },
  about: { url: "about.html", width: 555, height: 370, minWidth: 555, minHeight: 370 },
  update: { url: "update.html", width: 460, height: 400, minWidth: 460, minHeight: 400 },
} as const;

/** What menus and the tray open, by name. */
export class MenuUtil {
  constructor(private readonly shell: Shell) {}

  async openCurWindow(name = "", productName = "nimbra"): Promise<void> {
    const { account, desktop, driveWindows } = this.shell;
    switch (name) {
      case "leveldb":
      case "about":
      case "update":
        // The product's name travels with the page's address and sizes. Only the update page also
        // starts a check, after its window has been asked for.
        driveWindows.getOrOpenWindow({ ...pages[name], productName });
        if (name === "update") await this.checkoutForUpdate();
        return;
      case "proxy":
        return driveWindows.openProxyWindow();
      case "setting":
        // The settings belong to a signed-in member; without a company or a vid nothing opens.
        if (account.corpId === "" || account.vid === "") return;
        // Awaited first, so that the main window is there when the message is broadcast.
        await driveWindows.getMainWindow(true);
        return broadcast(desktop, "MSG_MENU_SETTING", true);
      default:
        return this.openDefaultWindow();
    }
  }

  /** False when nobody can tell. */
  async checkoutForUpdate(): Promise<unknown> {
    try {
      // The await keeps a rejection inside this try; a bare return would hand it to the caller.
      return await this.shell.invoke("autoUpdateManager.checkoutForUpdateByMain");
    } catch (error) {
      log.error("no news of versions", error);
      return false;
    }
  }

  /** Brings the program forward, wherever the member stands in it. */
  private async openDefaultWindow(): Promise<void> {
    const { dispatcher, driveWindows, endHiddenStart, loginWindow } = this.shell;
    endHiddenStart(); // somebody asks for it
    const login = loginWindow.getInstanceLoginWindow();
    // A main window that exists but is not active comes first, then an inactive login window. If
    // neither exists, or the one that does is already active, the action is dispatched.
    if (driveWindows.getInstanceMainWindow() && !driveWindows.isMainWindowActive()) driveWindows.openMainWindow();
    else if (login && !isActive(login)) await loginWindow.focusLoginWindow();
    else dispatcher.dispatch({ action: DispatcherType.MAIN_NIMBRA_OPENMAIN, data: { from: "tray" } });
  }
}
