/*
 * Hooks the drive into a running shell: its windows are added as a face, then its commands,
 * notices, menus and file dragging are connected. The objects built here live on through the
 * callbacks they hand to the shell. The table it returns puts one ContentDownloads under two
 * names, so callers of either share the state that object keeps.
 */
import { pageChannels } from "@/common/constants/pageChannels";
import { Logger } from "@/common/logsink";
import { ContentDownloads } from "@/main/faces/nimbra/ContentDownloads";
import { DebugMenu } from "@/main/faces/nimbra/DebugMenu";
import { DragOut } from "@/main/faces/nimbra/DragOut";
import { followDriveCommands } from "@/main/faces/nimbra/followDriveCommands";
import { MenuUtil } from "@/main/faces/nimbra/MenuUtil";
import { createNimbraMenu } from "@/main/faces/nimbra/NimbraMenu";
import { NimbraNotices } from "@/main/faces/nimbra/NimbraNotices";
import { NimbraTrayController } from "@/main/faces/nimbra/NimbraTrayController";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import type { Shell } from "@/main/shell/index";
import { faceId } from "@/main/windows/BaseWindowController";
import { tellFace } from "@/main/windows/broadcast";

/** Gives the drive its windows, commands, notices and menus. Answers what pages may call of it by name. */
export function addDriveFace(shell: Shell) {
  const { account, commonWindows, desktop, driveWindows, events, invoke, notices } = shell;
  commonWindows.addFace(driveWindows);
  followDriveCommands(shell);
  const { handle } = new NimbraNotices({
    // A function, so that a change of company is seen at the next call without building the
    // notices anew.
    corpId: () => account.corpId,
    invoke,
    events,
    tellWindows: (...message) => tellFace(desktop, faceId.drive, ...message),
  });
  notices.noticeHandlerRegister(faceId.drive, handle);
  addMenus(shell);
  letFilesOut(shell);
  const downloads = new ContentDownloads(shell);
  return {
    windowManager: driveWindows,
    HistoryFileDownloader: downloads,
    PreviewImageDownloader: downloads,
  } satisfies Partial<ShellModuleTable>;
}

/** In the menu bar, and at the icon in the tray. */
function addMenus(shell: Shell): void {
  const util = new MenuUtil(shell);
  const debugMenu = new DebugMenu(shell);
  shell.debug.addItems(() => debugMenu.items);
  // Tray and menu need each other, so the tray gets a function that reads `menu` later. Calling it
  // inside the tray's constructor would throw, because the const on the next line has no value
  // yet.
  const tray = new NimbraTrayController(shell, util, () => menu);
  const menu = createNimbraMenu(shell, util, () => tray.destroy());
  shell.menus.registerMenu(menu);
  void shell.desktop.app.whenReady().then(() => tray.rebuild());
}

function letFilesOut(shell: Shell): void {
  const log = new Logger("addDriveFace");
  const dragOut = new DragOut(shell);
  shell.desktop.channels.on(pageChannels.ondragstart, (_from, fileIds: string | readonly string[]) => {
    // A single id or a list may arrive: "7" becomes ["7"], and ["7", "8"] keeps its two entries.
    // The listener doesn't wait for the drag, so a failure has to be caught here.
    dragOut.dragFiles([fileIds].flat()).catch((error: unknown) => log.error("the drag has ended early", error));
  });
}
