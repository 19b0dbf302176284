/*
 * Puts together the close, quit, edit and open entries and hands them to a BaseMenu as four lists,
 * by system and by sign-in. The entries are built once per call and shared between the lists, so a
 * change to one shows in each list that holds it.
 */
import { faceId } from "@/main/windows/BaseWindowController";
import { BaseMenu } from "@/main/menus/BaseMenu";
import type { MenuUtil } from "@/main/faces/nimbra/MenuUtil";
import { platformBranch } from "@/common/platformBranch";
import type { MenuItem } from "@/desktop/types";
import type { Shell } from "@/main/shell/index";

/** The drive's menu, in the menu bar where there is one and at the tray's icon. On the other systems its keys act alone. */
export function createNimbraMenu(
  { commonWindows, debug }: Pick<Shell, "commonWindows" | "debug">,
  util: MenuUtil,
  onQuit: () => void,
): BaseMenu {
  const isMac = platformBranch() === "mac";
  const openMain: MenuItem = { label: "打开主窗口", click: () => void util.openCurWindow() };
  // Outside macOS the entry is hidden but stays in the lists, because it carries the key Alt+F4.
  const close: MenuItem = {
    label: "关闭窗口",
    accelerator: isMac ? "Cmd+W" : "Alt+F4",
    visible: isMac,
    click: () => commonWindows.invoke("closeWindow"),
  };
  // Only macOS gets a key for quitting; elsewhere the property is absent, not undefined.
  const quit: MenuItem = {
    label: "退出Nimbra",
    ...(isMac ? { accelerator: "Cmd+Q" } : {}),
    click() {
      // The caller's own work runs before the quit is asked for. If it throws, the quit is not
      // reached.
      onQuit();
      commonWindows.quit(faceId.drive);
    },
  };
  // The entries have roles and no click of their own, so the platform carries them out on whatever
  // has the focus. Only the macOS lists include them.
  const edit: MenuItem = {
    label: "编辑",
    submenu: [
      { label: "撤销", role: "undo" },
      { label: "重做", role: "redo" },
      { type: "separator" },
      { label: "剪切", role: "cut" },
      { label: "复制", role: "copy" },
      { label: "粘贴", role: "paste" },
      { label: "删除", role: "delete" },
      { label: "全选", role: "selectAll" },
    ],
  };
  const menu = new BaseMenu(faceId.drive, debug);
  menu.initMenu({
    isNotLoginWinMenu: [close, quit],
    isLoginWinMenu: [openMain, close, quit],
    isNotLoginMacMenu: [{ label: "Nimbra", submenu: [close, quit] }, edit, close, quit],
    isLoginNotNeedUpdateMacMenu: [{ label: "Nimbra", submenu: [{ type: "separator" }, close, quit] }, edit],
  });
  return menu;
}
