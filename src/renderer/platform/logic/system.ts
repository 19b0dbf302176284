import { routingPage } from "@/common/constants/driveHost";
import type { WindowRef } from "@/common/contract/pageBridge";
import type { ShellModules } from "@/common/contract/shellModules";
import type { InvokeClient } from "@/common/invoke";
import { DebugHost } from "@/common/DebugHost";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";

type Common = ShellModules["CommonController"];

const logger = new Logger("renderer/platform/shell/Logic");

/** The system around the program, and the program as a whole. */
export function createSystemLogic(getGlobal: GetGlobal, invoke: InvokeClient) {
  const shell = () => getGlobal("mainProcessModule");

  /** After each step in the window where developers choose a test server. */
  async function takeTollanChoice(): Promise<void> {
    if (!DebugHost.getDebugConfigFlag()) return;
    const { loginAccount, windowManager } = shell();
    const name = await loginAccount.getOldCookie({ name: "tol_lan_proxy" });
    const tag = await loginAccount.getOldCookie({ name: "tol_lan_tag" });
    await loginAccount.setTollaan(name || "clearTollan", name ? tag : "");
    const mainWindow: WindowRef | undefined = await windowManager.getMainWindow();
    await mainWindow?.send("updateTollan");
  }

  return {
    openExternalBrowser: (url: string) => shell().windowManager.openExternalBrowser(url),
    openUnseen: (url: string, otherwise: string) => shell().windowManager.openUnseen(url, otherwise),
    openSchemaUrl: (url: string) => shell().mainService.openSchemeUrl(url),
    /** By its share link, whose code the program itself looks up: a browser would only say where to open it. */
    openSharedDocument: (url: string) =>
      shell().mainService.openSchemeUrl(`lettrio://public.action/openlettriobyauthpage?url=${encodeURIComponent(url)}`),
    openUrlInBrowser: (url: string) => shell().mainService.openSchemeUrl(url),
    /** Halyx lets the member choose; the choice comes by another way. */
    openContact: async (data: Readonly<Record<string, unknown>>): Promise<void> => {
      await shell().mainService.appIpcRequest("halyx/selectContactsForNimbra", data);
    },
    openHalyxChatRoom: (roomId: string) => invoke("AdminManger.openHalyxChatRoom", roomId),
    getPath: (name: Parameters<Common["getPath"]>[0]) => shell().CommonController.getPath(name),
    setCookie: (...cookies: Parameters<Common["setCookie"]>) => shell().CommonController.setCookie(...cookies),
    getWinApi: () => shell().windowsPlatformApi,
    checkUpdateMenu: () => shell().mainService.checkUpdateMenu(),
    closeDocker: () => shell().mainService.closeDocker(),
    relaunchApp: () => shell().mainService.relaunchApp(),
    setLaunchSuccessFlag: () => shell().LaunchProcessWatcher.setLaunchResult(1),
    removeDbFileAndQuit: async (): Promise<void> => {
      await shell().DBFatalErrorHelper.removeDBFile();
      await shell().DBFatalErrorHelper.quitApp();
    },
    nimbraShortcutDialogShouldShow: async (): Promise<boolean> =>
      (await invoke("ShortcutManager.shouldNimbraShowDialog")) === true,
    lettrioShortcutDialogShouldShow: async (): Promise<boolean> =>
      (await invoke("ShortcutManager.shouldLettrioShowDialog")) === true,

    openTollan: async (): Promise<void> => {
      const options = { frame: true, show: true, height: 600, width: 900 };
      const window = await shell().LettrioWindowController.openWindow(routingPage, options);
      await window?.onNavigated(() => {
        takeTollanChoice().catch((error: unknown) => logger.error("getTollanContent error =", error));
      });
    },
  };
}
