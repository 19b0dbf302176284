/*
 * Builds the table of functions that the local service can call in the shell, and runs the one
 * that a request names. The entries hand their arguments to parts of the shell. The shared store
 * comes as a promise: the two entries that commit to it wait for it, while the others work before
 * it is ready. callMainService finds the method in the table and hands back what its entry
 * returns, be it a promise or a plain value.
 */
import type { MainServiceCalls } from "@/common/contract/mainService";
import type { InvokeRequest } from "@/common/ipc/MsgType";
import type { Desktop } from "@/desktop/types";
import { broadcast } from "@/main/common/controller/broadcast";
import { routeToTestServer } from "@/main/common/module/routeToTestServer";
import { showFatalError } from "@/main/common/controller/showFatalError";
import type { SharedStore } from "@/main/sharedStore";
import type { Shell } from "@/main/shell";

/** What the shell does for the local service. Its own keys are all that can be called. */
export function createMainService(shell: Shell, store: Promise<SharedStore>): MainServiceCalls {
  // These parts are taken once, when the table is built; preference, sessionProxy and isAutoRun
  // are looked up on shell at each call.
  const { desktop, account, settings, halyx, driveWindows, loginWindow, mode } = shell;
  return {
    "mainService.getCookie": (query) => account.getCookie(query),
    "mainService.getAllCookie": () => account.getAllCookie(),
    "mainService.getOldCookie": () => readRoutingCookies(desktop),
    "mainService.setCookie": (values) => account.setCookie(values),
    "mainService.appIpcRequest": (path, fields) => halyx.appIpcRequest(path, fields),
    "mainService.halyx_getVid": (options) => halyx.halyx_getVid(options),
    "mainService.halyx_getHalyxAdminServerConfig": (wantsResult) => halyx.halyx_getHalyxAdminServerConfig(wantsResult),
    "mainService.halyx_getHalyxProxyConfig": (wantsResult) => halyx.halyx_getHalyxProxyConfig(wantsResult),
    "mainService.halyx_getHalyxLangConfig": () => halyx.halyx_getHalyxLangConfig(),
    "mainService.checkIsStandalongLogin": () => mode.checkIsStandalongLogin(),
    "mainService.getAutoLogin": () => settings.getAutoLogin(),
    "mainService.getIsAutoRun": () => shell.isAutoRun(),
    "mainService.getTempPath": () => desktop.app.path("temp"),
    "mainService.getUserDataPath": () => desktop.app.path("userData"),
    "mainService.hasInstanceLoginWindow": () => loginWindow.hasInstanceLoginWindow(),
    "mainService.openLoginWindow": async (options) => {
      // Waits for the login window but drops the result, so the service gets undefined; a failure
      // still rejects.
      await loginWindow.openLoginWindow(options);
    },
    "mainService.openDocker": async () => (await store).commit("updateOpenDocker", true),
    "mainService.toggleTollan": () => routeToTestServer(desktop.sessions.default.cookies, shell.preference),
    "mainService.updateProxy": () => shell.sessionProxy.update(),
    "mainService.closeAllWindows": () => driveWindows.closeAllWindows(),
    "mainService.afterLoginOutFromNodeServer": (scene) => loginWindow.goBackToLoginWindowAfterloginOut(scene),
    "mainService.statesyncCommit": async (mutation, payload) => (await store).commit(mutation, payload),
    "mainService.broadcast": (channel, ...args) => broadcast(desktop, channel, ...args),
    "mainService.deleteAllShotcutInDesktop": (face) => desktop.windowsApi.deleteAllShotcutInDesktop(face),
    "mainService.openFatalErrorWindow": () => showFatalError(desktop),
  };
}

/** Developers' cookies, which lead requests to a test server. */
async function readRoutingCookies(desktop: Desktop): Promise<ReadonlyArray<{ name: string; value: string }>> {
  const cookies = await desktop.sessions.default.cookies.get({});
  // The pattern has no anchors, so the mark may stand anywhere in a name: "x_tollan_a" passes,
  // "tollan" without its underscore does not. Other attributes of the cookie are left behind.
  return cookies.filter(({ name }) => /tol_lan_|tollan_/.test(name)).map(({ name, value }) => ({ name, value }));
}

/** Runs the function that the local service names. */
export function callMainService(calls: MainServiceCalls, { method, params = [] }: InvokeRequest): unknown {
  // Only own keys count: a plain "in" would also find inherited names such as "toString" and call
  // them.
  if (!Object.hasOwn(calls, method)) throw new Error(`the shell has no function "${method}"`);
  // The name is known to exist by now, but not which one it is, hence the loose signature. A
  // request without params calls the entry with no arguments.
  const call = calls[method as keyof MainServiceCalls] as (...args: readonly unknown[]) => unknown;
  return call(...params);
}
