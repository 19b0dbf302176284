import { registerHotkeys } from "@/main/menus/DebugMode";
import { DebugMenu } from "@/main/faces/nimbra/DebugMenu";
import { MenuManager } from "@/main/menus/MenuManager";
import { MenuUtil } from "@/main/faces/nimbra/MenuUtil";
import { createNimbraMenu } from "@/main/faces/nimbra/NimbraMenu";
import { NimbraTrayController } from "@/main/faces/nimbra/NimbraTrayController";
import type { Shell } from "@/main/shell/index";

/** The drive's menu, the keys of every window, and the icon in the tray. */
export function addDriveMenus(shell: Shell): void {
  const { debug, desktop, events, store } = shell;
  const util = new MenuUtil(shell);
  const tray = new NimbraTrayController(shell, util, () => menu);
  const menu = createNimbraMenu(shell, util, new DebugMenu(shell), () => tray.destroy());
  new MenuManager(desktop.menus, desktop.app, events, debug).registerMenu(menu);
  registerHotkeys(desktop, debug);
  debug.on("change", (isOpen) => store.commit("modifyEnableModel", isOpen));
  void tray.rebuild();
}
