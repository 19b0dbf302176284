import type { MainSessionCalls } from "@/common/contract/mainService";
import type { Desktop } from "@/desktop/types";
import { routeToTestServer } from "@/main/account/routeToTestServer";
import type { Shell } from "@/main/shell/index";

export const createSessionCalls = (shell: Shell): MainSessionCalls => {
  const { desktop, account, mode, settings, store } = shell;
  return {
    "mainService.getCookie": (query) => account.getCookie(query),
    "mainService.getAllCookie": () => account.getAllCookie(),
    "mainService.getOldCookie": () => readRoutingCookies(desktop),
    "mainService.setCookie": (values) => account.setCookie(values),
    "mainService.updateUser": (user) => account.updateUser(user),
    "mainService.checkIsStandalongLogin": () => mode.checkIsStandalongLogin(),
    "mainService.getPreviewConfig": () => ({
      isSupportPreviewFromCGI: store.getters.isSupportPreviewFromCGI,
      isVip: store.state.account.isVip,
      supportPreviewTypeMap: store.getters.supportDbclickPreviewTypeSuffix,
    }),
    "mainService.getDocOfflineSwitch": () => shell.offlineState.docOfflineSwitchON,
    "mainService.getAutoLogin": () => settings.getAutoLogin(),
    "mainService.openDocker": () => store.commit("updateOpenDocker", true),
    "mainService.closeDocker": () => store.commit("updateOpenDocker", false),
    "mainService.toggleTollan": () => routeToTestServer(desktop.sessions.default.cookies, shell.preference),
    "mainService.updateProxy": () => shell.sessionProxy.update(),
  };
};

/** Developers' cookies, which lead requests to a test server. */
async function readRoutingCookies(desktop: Desktop): Promise<ReadonlyArray<{ name: string; value: string }>> {
  const cookies = await desktop.sessions.default.cookies.get({});
  return cookies.filter(({ name }) => /tol_lan_|tollan_/.test(name)).map(({ name, value }) => ({ name, value }));
}
