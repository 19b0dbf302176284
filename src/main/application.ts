import { createInvoke } from "@/common/invoke";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/Preference";
import type { Desktop } from "@/desktop/types";
import { listenToApp } from "@/main/appEvent";
import type { HalyxTransport } from "@/main/base/appConnect/HalyxSocket";
import { ServiceSupervisor, type SupervisorOptions } from "@/main/common/child/ServiceSupervisor";
import { LoginController, type LoginEvents } from "@/main/common/controller/LoginController";
import { broadcast, callMainService, createMainService } from "@/main/common/controller/mainService";
import { ModeController } from "@/main/common/controller/ModeController";
import { SettingController } from "@/main/common/controller/SettingController";
import { CommonWindowController } from "@/main/common/controller/WindowController/CommonWindowController";
import { LoginWindowController } from "@/main/common/controller/WindowController/LoginWindowController";
import { AppConnectionManager } from "@/main/common/module/AppConnectionManager";
import { listenToHalyx } from "@/main/common/module/halyxMessages";
import { BaseController } from "@/main/lib/BaseController";
import { createEventCenter } from "@/main/lib/shellEvents";
import { NimbraWindowController } from "@/main/nimbra/controller/NimbraWindowController";
import { listenToPages, publishToPages } from "@/main/pageRoads";

export type ApplicationParts = {
  readonly desktop: Desktop;
  readonly halyx: HalyxTransport;
  readonly preference: Preference;
  readonly forkService: SupervisorOptions["fork"];
  readonly httpIpcToken: number;
  /** The first port of this start's own range; without it the usual ones. */
  readonly ports?: number;
  /** Started by the system at login: windows wait until somebody asks for them. */
  readonly isAutoRun: boolean;
  readonly onMainWindowShown: () => void;
};

/** The plug-in's ports are the last ones of a range of the start's own. */
const plugInOffset = 97;

const launchLog = new Logger("main/launch");
/** Logs how long after the process's start a step of the launch was reached. */
export const markLaunch = (step: string): void => launchLog.info(`${Math.round(performance.now())} ms: ${step}`);

/** Puts the shell together, starts the local service beside the browser, and opens the first window. */
export async function startApplication(parts: ApplicationParts): Promise<void> {
  const { desktop, preference, httpIpcToken, ports } = parts;
  const { app, channels, published } = desktop;
  const events = createEventCenter();
  const base = new BaseController(events, ports, ports && ports + plugInOffset);
  const invoke = createInvoke({
    getToken: () => httpIpcToken,
    getPort: async () => {
      await base.getNodeServerState();
      return (await base.getConfig()).NODE_SVR_PORT;
    },
    onRestart: (listener) => events.on("NODE_SVR_RESTART", listener),
  });

  // A start at login counts as one only until somebody starts the program himself.
  let { isAutoRun } = parts;
  app.on("secondStart", () => void (isAutoRun = false));

  const mode = new ModeController(preference);
  const isStandalone = (): Promise<boolean> => mode.checkIsStandalongLogin();
  const settings = new SettingController(preference, () => app.locale());
  const account = new LoginController(
    preference,
    new Events<LoginEvents>(),
    {
      cookieChanged(cookies) {
        published.refresh("mainProcessModule.loginAccount"); // before the message: pages read it when they hear of it
        broadcast(desktop, "cookieChanged", cookies);
      },
      didLogin: ({ vid, corpId, vlSid, vlUin, vlSkey, nimbraUin }) =>
        broadcast(desktop, "didLogin", { vid, corpId, sid: vlSid, uin: vlUin, skey: vlSkey, nimbraUin }),
    },
    (address) => desktop.system.openExternal(address),
  );
  const halyx = new AppConnectionManager(parts.halyx, {
    appVersion: app.version,
    appPath: app.appPath,
    isStandalone,
    ownLanguage: () => settings.getLanguage(),
  });
  const driveWindows = new NimbraWindowController({
    desktop,
    session: account,
    preference,
    events,
    isAutoRun: () => isAutoRun,
  });
  const loginWindow = new LoginWindowController({
    desktop,
    account,
    invoke,
    halyx,
    driveWindows,
    isStandalone,
    serviceReady: () => base.getNodeServerState(),
    isAutoRun: () => isAutoRun,
    onSignedIn: (wasAsked) => published.set("launchAfterLoginPage", wasAsked),
  });

  const showFatalError = async (): Promise<void> => {
    await desktop.dialogs.messageBox(null, { type: "error", title: "运行异常", message: "Nimbra运行异常，请重新启动后再试" });
    app.quit();
  };
  const service = new ServiceSupervisor({
    fork: parts.forkService,
    base,
    events,
    answer: (request) => callMainService(mainService, request),
    onGivenUp: () => void showFatalError(),
  });
  // Loading the store takes as long as half the service's start: the service goes first.
  const store = service.start().then(async () => {
    const { SharedStore } = await import("@/main/sharedStore");
    return new SharedStore(channels, published);
  });
  const mainService = createMainService({
    desktop,
    account,
    settings,
    halyx,
    driveWindows,
    loginWindow,
    store,
    isStandalone,
    isAutoRun: () => isAutoRun,
    showFatalError,
  });

  publishToPages(published, base, httpIpcToken, {
    windowManager: driveWindows,
    LoginWindowController: loginWindow,
    CommonWindowController: new CommonWindowController(desktop.windows, [driveWindows]),
    appConnectionManager: halyx,
    loginAccount: account,
    settingController: settings,
    CommonController: { getPath: (name) => app.path(name as never) ?? "" },
    mainService: { broadcast: (channel, ...args) => broadcast(desktop, channel, ...args) },
  });
  listenToPages(channels, isStandalone);
  listenToHalyx({ transport: parts.halyx, halyx, account, driveWindows, loginWindow, invoke, app });
  listenToApp({ app, driveWindows, loginWindow, service, invoke });
  events.on("NODE_SERVER_READY", () => {
    markLaunch("local service ready");
    account.announceLogin();
  });
  events.on("NODE_SVR_RESTART", () => broadcast(desktop, "node_svr_restart"));
  events.once("main_window_shown", () => {
    markLaunch("main window shown");
    published.set("mainWindowShownTime", Date.now());
    parts.onMainWindowShown();
  });

  await Promise.all([store, account.restore(), app.whenReady()]);
  markLaunch("desktop ready");
  app.forceLightTheme();
  if (account.hasLogined) driveWindows.openMainWindow(await driveWindows.getMainWindowBounds());
  else await loginWindow.openLoginWindow();
}
