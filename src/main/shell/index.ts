import { setTimeout as wait } from "node:timers/promises";
import { Dispatcher } from "@/common/dispatcher/Dispatcher";
import type { Action } from "@/common/dispatcher/DispatcherType";
import { createInvoke } from "@/common/invoke";
import { HttpRoad } from "@/common/node/HttpRoad";
import { postFromNode } from "@/common/node/postFromNode";
import type { Preference } from "@/common/node/Preference";
import { Proxy } from "@/common/node/Proxy";
import { readSignInService } from "@/common/signInService";
import { StandAlone } from "@/common/standAlone";
import type { Desktop } from "@/desktop/types";
import type { HalyxTransport } from "@/main/halyx/HalyxSocket";
import type { ServiceChild } from "@/main/service/ServiceSupervisor";
import { broadcast } from "@/main/windows/broadcast";
import { CodeSignIn } from "@/main/account/CodeSignIn";
import { LoginController } from "@/main/account/LoginController";
import { ModeController } from "@/main/account/ModeController";
import { SettingController } from "@/main/account/SettingController";
import { CommonWindowController } from "@/main/windows/CommonWindowController";
import { LoginWindowController } from "@/main/windows/LoginWindowController";
import { AppConnectionManager } from "@/main/halyx/AppConnectionManager";
import { HalyxSignIn } from "@/main/halyx/HalyxSignIn";
import { DBFatalErrorHelper } from "@/main/service/DBFatalErrorHelper";
import { DebugMode } from "@/main/menus/DebugMode";
import { MenuManager } from "@/main/menus/MenuManager";
import { NoticeHandlers } from "@/main/notices/NoticeHandlers";
import { HotScripts } from "@/main/updates/HotScripts";
import { LaunchProcessWatcher } from "@/main/start/LaunchProcessWatcher";
import { SessionProxy } from "@/main/account/SessionProxy";
import { getUserAgent } from "@/main/account/getUserAgent";
import { WebRequestInterceptController } from "@/main/account/WebRequestInterceptController";
import { BaseController, type ServiceStart } from "@/main/service/BaseController";
import { OfflineState } from "@/main/lib/OfflineState";
import { createEventCenter } from "@/main/lib/shellEvents";
import { NimbraWindowController } from "@/main/windows/NimbraWindowController";
import { SharedStore } from "@/main/lib/SharedStore";

/** What the process around the shell gives it. */
export type ShellHost = {
  readonly desktop: Desktop;
  readonly transport: HalyxTransport;
  readonly preference: Preference;
  readonly forkService: (start: ServiceStart) => ServiceChild;
  /** When the shell's own code began to run, in milliseconds since the epoch. */
  readonly shellStartTime: number;
  /** The first port of this start's own range; without it the usual ones. */
  readonly ports?: number;
  /** What this start was asked to do. */
  readonly args: readonly string[];
  /** Started by the system at login: windows wait until somebody asks for them. */
  readonly isHidden: boolean;
  /** Signs in without Halyx this time. */
  readonly isStandalone?: boolean;
  readonly onMainWindowShown: () => void;
};

/** The plug-in's ports are the last ones of a range of the start's own. */
const plugInOffset = 97;

export type Shell = ReturnType<typeof assembleShell>;

/** Requests go directly when the local service does not tell the proxy: they may report the very reason. */
async function failLate(): Promise<never> {
  await wait(10_000, undefined, { ref: false });
  throw new Error("the local service does not tell the proxy");
}

/** Builds the shell's controllers, each given what it needs. Nothing is started yet but the search for a port. */
export function assembleShell({ desktop, transport, preference, ports, isHidden, isStandalone = false }: ShellHost) {
  const { app, published } = desktop;
  const events = createEventCenter();
  /** Commands from links, from Halyx and from the tray, for whichever face they are meant. */
  const dispatcher = new Dispatcher<Action>();
  const store = new SharedStore(desktop.channels, published);
  const base = new BaseController(events, ports, ports && ports + plugInOffset);
  const invoke = createInvoke({
    getToken: async () => {
      await base.getNodeServerState();
      return base.httpIpcToken;
    },
    getPort: async () => {
      await base.getNodeServerState();
      return (await base.getConfig()).NODE_SVR_PORT;
    },
    onRestart: (listener) => events.on("NODE_SVR_RESTART", listener),
    post: postFromNode,
  });

  let isServiceRenewed = false;
  events.once("NODE_SVR_RESTART", () => void (isServiceRenewed = true));

  // A start at login counts as one only until somebody starts the program himself.
  let isStillHidden = isHidden;
  const endHiddenStart = (): void => void (isStillHidden = false);
  app.on("secondStart", endHiddenStart);
  const isAutoRun = (): boolean => isStillHidden;

  const modeController = new ModeController(preference, isStandalone);
  const mode = new StandAlone(() => modeController.checkIsStandalongLogin(), 5_000);
  const codeSignIn = new CodeSignIn(readSignInService(), desktop.sessions, () => mode.checkIsStandalongLogin());
  const settings = new SettingController(preference, () => app.locale());
  const account = new LoginController(
    preference,
    {
      fieldsChanged: () => published.refresh("mainProcessModule.loginAccount"),
      cookieChanged(cookies) {
        if (account.corpId && account.vid) events.emit("update_cookie", cookies);
        broadcast(desktop, "cookieChanged", cookies);
      },
      didLogin: ({ vid, corpId, vlSid, vlUin, vlSkey, nimbraUin }) =>
        broadcast(desktop, "didLogin", { vid, corpId, sid: vlSid, uin: vlUin, skey: vlSkey, nimbraUin }),
      loginIn: () => events.emit("loginIn"),
    },
    (address) => desktop.system.openExternal(address),
    desktop.sessions.default.cookies,
  );
  const debug = new DebugMode();
  const halyx = new AppConnectionManager(transport, {
    isDebugging: () => debug.isOpen(),
    appVersion: app.version,
    appPath: app.appPath,
    isStandalone: () => mode.checkIsStandalongLogin(),
    ownLanguage: () => settings.getLanguage(),
    ownDrive: () => codeSignIn.findDrive(),
    languageKnown: (language) => published.set("halyxLanguage", language),
    applyProxy(setting) {
      const applied = setting ? invoke("ProxySettingManager.update", setting) : invoke("ProxySettingManager.updateStandAlone");
      applied.catch(() => {}); // logged by the client
    },
  });
  const proxy = new Proxy(async () => (await Promise.race([invoke("ProxySettingManager.get"), failLate()])) ?? {});
  const sessionProxy = new SessionProxy(desktop.sessions, proxy);
  const readUserAgent = (): Promise<string> => getUserAgent(desktop.sessions.default, halyx, mode);
  new WebRequestInterceptController(desktop.sessions.default, events, readUserAgent);
  const driveWindows = new NimbraWindowController({
    desktop,
    preference,
    events,
    sessionProxy,
    isAutoRun,
    isStandalone: () => mode.checkIsStandalongLogin(),
    getUserAgent: readUserAgent,
  });
  const commonWindows = new CommonWindowController(desktop);
  const databases = new DBFatalErrorHelper(app);
  const loginWindow = new LoginWindowController({
    desktop,
    account,
    codeSignIn,
    halyxSignIn: new HalyxSignIn(halyx, invoke, () => base.getNodeServerState()),
    driveWindows,
    commonWindows,
    sessionProxy,
    events,
    invoke,
    isStandalone: () => mode.checkIsStandalongLogin(),
    isAutoRun,
    renewStores: () => databases.renewAllStores(),
  });
  const hotScripts = new HotScripts(app.path("userData"));
  const launchWatcher = new LaunchProcessWatcher(preference, account, () => hotScripts.confirm(app.appPath));
  const road = new HttpRoad(proxy);
  const menus = new MenuManager(desktop.menus, app, events, debug);
  const notices = new NoticeHandlers();
  const offlineState = new OfflineState();
  return {
    desktop,
    transport,
    preference,
    events,
    dispatcher,
    store,
    base,
    invoke,
    road,
    mode,
    settings,
    account,
    debug,
    halyx,
    sessionProxy,
    driveWindows,
    loginWindow,
    commonWindows,
    menus,
    notices,
    offlineState,
    databases,
    hotScripts,
    launchWatcher,
    codeSignIn,
    /** The program goes on, and so does whoever is at work in it. */
    hasServiceRestarted: (): boolean => isServiceRenewed,
    isAutoRun,
    endHiddenStart,
  };
}
