/*
 * Lets the local service open and close windows, show dialogs, commit to the store and send
 * broadcasts to pages. Each entry hands over to the shell object in charge.
 */
import type { MainWindowCalls } from "@/common/contract/mainService";
import { broadcast } from "@/main/windows/broadcast";
import { openFatalErrorWindow } from "@/main/calls/showFatalError";
import type { Shell } from "@/main/shell/index";

/**
 * Some entries drop the result, by `void` or by a block without a return, so that no window object
 * goes back as the answer. `showMessageBox` ignores the owner it is given and passes null.
 */
export const createWindowCalls = ({
  commonWindows,
  desktop,
  driveWindows,
  events,
  loginWindow,
  store,
}: Shell): MainWindowCalls => ({
  "mainService.hasInstanceLoginWindow": () => loginWindow.hasInstanceLoginWindow(),
  "mainService.openLoginWindow": async (options) => {
    await loginWindow.openLoginWindow(options);
  },
  "mainService.closeAllWindows": () => void commonWindows.closeAllWindows(),
  "mainService.afterLoginOutFromNodeServer": (scene) => loginWindow.goBackToLoginWindowAfterloginOut(scene),
  "mainService.openFatalErrorWindow": (kind, reason) => openFatalErrorWindow({ desktop, driveWindows }, kind, reason),
  "mainService.showMessageBox": (_owner, box) => desktop.dialogs.messageBox(null, box),
  "dialog.showErrorBox": (title, text) => desktop.dialogs.errorBox(title, text),
  "mainService.checkUpdateMenu": () => events.emit("updateMenu"),
  "mainService.statesyncCommit": (type, ...payload) => store.commit(type, ...(payload as [never])),
  "mainService.broadcast": (...message) => broadcast(desktop, ...message),
});
