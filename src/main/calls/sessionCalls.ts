/*
 * Answers the local service's calls about account, sign-in, settings and proxy. The entries read
 * the shell's objects when they are called, so an answer reflects that moment and not the time of
 * creation.
 */
import type { MainSessionCalls } from "@/common/contract/mainService";
import { readRoutingCookies, routeToTestServer } from "@/main/account/routeToTestServer";
import type { Shell } from "@/main/shell/index";

export const createSessionCalls = (shell: Shell): MainSessionCalls => {
  const { desktop, account, mode, settings, store } = shell;
  // `findSessionInUse` names a session only if the service has restarted, the account is logged in
  // and no login window exists; otherwise it answers undefined. Opening and closing the docker are
  // one store commit with true or false, and `getOldCookie` reads the default session's cookies,
  // not the account's.
  return {
    "mainService.getCookie": (query) => account.getCookie(query),
    "mainService.getAllCookie": () => account.getAllCookie(),
    "mainService.getOldCookie": () => readRoutingCookies(desktop.sessions.default.cookies),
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
    "mainService.findSessionInUse": () =>
      shell.hasServiceRestarted() && account.hasLogined && !shell.loginWindow.hasInstanceLoginWindow()
        ? { isOfCode: shell.codeSignIn.isInUse() }
        : undefined,
    "mainService.openDocker": () => store.commit("updateOpenDocker", true),
    "mainService.closeDocker": () => store.commit("updateOpenDocker", false),
    "mainService.toggleTollan": () => routeToTestServer(desktop.sessions.default.cookies, shell.preference),
    "mainService.updateProxy": () => shell.sessionProxy.update(),
  };
};
