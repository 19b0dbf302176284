import type { WindowMessage } from "@/common/constants/windowMessages";
import { pageChannels } from "@/common/constants/pageChannels";
import type { PageBridge } from "@/common/contract/pageBridge";
import type { PageWindowOptions, ShellModules, WindowPlace } from "@/common/contract/shellModules";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";

type Documents = ShellModules["LettrioWindowController"];

const logger = new Logger("renderer/platform/shell/Logic");

/** The own window and others. What belongs to boards does nothing in a build without them. */
export function createWindowLogic(bridge: PageBridge, getGlobal: GetGlobal) {
  const shell = () => getGlobal("mainProcessModule");
  const windows = () => shell().windowManager;
  const documents = () => shell().LettrioWindowController;
  const isWindows = (): boolean => bridge.facts.platformBranch === "win";
  const isCurrentWindowMax = (): boolean => (isWindows() ? bridge.ownWindow.isMaximized : bridge.ownWindow.isFullScreen);
  const ownWindow = () => bridge.windowById(bridge.facts.pageId);

  function focusMainWindow() {
    logger.info("focusMainWindow");
    return windows().getOrOpenMainWindow(true);
  }
  const fixed = { resizable: false, minimizable: false, maximizable: false };
  const openWindow = (url: string, options: PageWindowOptions = {}) => windows().getOrOpenWindow({ url, ...options });

  return {
    isWindows,
    isWindows32: (): boolean => {
      const agent = navigator.userAgent.toLowerCase();
      return !agent.includes("win64") && !agent.includes("x64");
    },

    closeWindow: () => shell().CommonWindowController.invoke("closeWindow"),
    holdOwnWindow: (isHeld: boolean) => windows().holdOwnWindow(isHeld),
    maxWindow: () => shell().CommonWindowController.invoke("maxWindow"),
    minWindow: () => shell().CommonWindowController.invoke("minWindow"),
    restoreWindow: () => windows().minWindow(),
    isCurrentWindowMax,
    /** False also while a window of another page has the focus. */
    isFocusWindowMax: (): boolean => bridge.ownWindow.isFocused && isCurrentWindowMax(),
    getCurWindow: ownWindow,
    /** What the window of that page file was opened with. */
    getCurWindowOption: (name: string): PageWindowOptions | undefined => getGlobal(`${name}option`),
    updateBrowserWindowSize: (size: { readonly width: number; readonly height: number }): void =>
      bridge.send(pageChannels.updateBrowserWindowSize, size),

    openWindow,
    openWindowWithoutFrame: (url: string, options: PageWindowOptions = { frame: true, show: true, height: 600, width: 900 }) =>
      windows().openWindow(url, options),
    openInnerBrowser: (url: string, options: PageWindowOptions = {}) => windows().getOrOpenInnerBrowser({ url, ...options }),
    openAboutWindow: () => openWindow("about.html", { height: 370, width: 555, minHeight: 370, minWidth: 555, ...fixed }),
    openUpdateWindow: () => openWindow("update.html", { height: 320, width: 460, minHeight: 320, minWidth: 460, ...fixed }),
    openRecycleWindow: (options: PageWindowOptions = {}) =>
      openWindow("recycle.html", { height: 600, width: 835, minHeight: 580, minWidth: 600, ...options }),
    openNotifyCenterWindow: (options: PageWindowOptions = {}) =>
      openWindow("notifyCenter.html", { height: 584, width: 510, minHeight: 584, minWidth: 510, ...options }),
    openUnpackWindow: () => windows().openUnpackWindow(),
    closeUnpackAndOpenMainWindow: () => windows().closeUnpackAndOpenMainWindow(),

    focusMainWindow,
    /** Twice, since the desktop may raise another window when this one closes. */
    closeCurrentWindowAndOpenMainWindow: async (): Promise<void> => {
      await focusMainWindow();
      await new Promise((resolve) => setTimeout(resolve, 500));
      await focusMainWindow();
      await ownWindow()?.close();
    },
    closePreviewFile: async (): Promise<void> => {
      await (await windows().getInstanceMainWindow())?.focus();
    },
    /** Opens or raises it first. */
    sendMessageToMainWindow: async (...[channel, ...args]: WindowMessage): Promise<void> => {
      await (await windows().getMainWindow(true))?.send(channel, ...args);
    },
    sendMessageToMainWindowAndNotNeedFocus: async (...[channel, ...args]: WindowMessage): Promise<void> => {
      await (await windows().getMainWindow())?.send(channel, ...args);
    },
    /** `name` is a global that holds the id of a window. */
    renderSendEvent: async (name: string, ...[channel, ...args]: WindowMessage): Promise<void> => {
      const window = bridge.windowById(Number(bridge.getGlobal(name)));
      await window?.focus();
      await window?.send(channel, ...args);
    },

    openLettrioAppWindow: (url: string, options: PageWindowOptions = {}) => documents().getOrOpenWindow({ url, ...options }),
    openLettrioWindow: (...args: Parameters<Documents["openLettrioWindow"]>) => documents().openLettrioWindow(...args),
    openLettrioMainWindow: () => documents().openMainWindow(),
    getLettrioMainWindow: () => documents().getInstanceMainWindow(),
    hideLettrioMainWindow: () => documents().hideMainWindow(),
    showLettrioMainWindow: (...args: Parameters<Documents["insureMainWinowMoveTop"]>) =>
      documents().insureMainWinowMoveTop(...args),
    showLettrioMainFormWindow: () => documents().openMainFormWindow(false),
    getLettrioFocusWindowPosition: () => documents().getFocusWindowPosition(),
    destroyAndReInitCacheLettrioFrameworkWindowByType: (kind: "WORD" | "EXCEL") =>
      documents().destroyAndReInitCacheLettrioFrameworkWindowByType(kind),
    getDocWindowId: () => documents().getDocWindowId(),
    closeDocWindow: (documentId: string) => documents().closeDocWindow(documentId),
    foucsDocWindow: (documentId: string) => documents().foucsDocWindow(documentId),
    getFocusWindowHandle: () => documents().getFocusWindowHandle(),
    doclogin: () => documents().setDocCookies(),
    /** Beside all windows: answers whether it was clicked, once it has gone. */
    notify: (...args: Parameters<ShellModules["systemShell"]["notify"]>) => shell().systemShell.notify(...args),
    openBoard: (place?: WindowPlace) => shell().ChalkraWindowController.insureMainWinowMoveTop(place),
  };
}
