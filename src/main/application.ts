/*
 * Assembles the shell around the desktop host, starts the local service through a supervisor, and
 * connects pages, faces, links and updates to both. The wiring is done first, without waiting;
 * then the service start, the restored account and the desktop are awaited together, and only
 * after that does the first window open. Service events and the main window's first showing drive
 * what comes later: certificate trust, launch times and the memory monitor. Several steps leave
 * values in `desktop.published`, such as the service's token and the server's path.
 */
import { Logger } from "@/common/logsink";
import { MemoryUsage } from "@/common/process/memoryUsage";
import { readOwnUse } from "@/common/process/ownUse";
import { previewPageFolders } from "@/common/node/previewPageFolders";
import { signInCookies } from "@/common/wire/session";
import { platformBranch } from "@/common/platformBranch";
import { followLinks } from "@/main/start/followLinks";
import { listenToApp } from "@/main/appEvent";
import { endLeftService } from "@/main/service/endLeftService";
import { markLaunch } from "@/main/markLaunch";
import { ServiceSupervisor } from "@/main/service/ServiceSupervisor";
import { broadcast } from "@/main/windows/broadcast";
import { callMainService, createMainService } from "@/main/calls/mainService";
import { showFatalError, showUnsteadyService } from "@/main/calls/showFatalError";
import { guardAutoRun } from "@/main/start/guardAutoRun";
import { startUpdates } from "@/main/updates/startUpdates";
import { reportLaunchTimes } from "@/main/start/reportLaunchTimes";
import { listenToHalyx } from "@/main/faces/halyxMessages";
import { addChalkraFace } from "@/main/faces/chalkra/addChalkraFace";
import { addLettrioFace } from "@/main/faces/lettrio/addLettrioFace";
import { addDriveFace } from "@/main/faces/nimbra/addDriveFace";
import { createShellModules, listenToPages, publishToPages } from "@/main/pageRoads";
import { startNotices } from "@/main/faces/startNotices";
import { startReports } from "@/main/shellReports";
import { assembleShell, type Shell, type ShellHost } from "@/main/shell/index";

const log = new Logger("main/application");
/** The member waits for the first files until then. */
const monitorAfterMs = 5_000;

/** Starts the local service beside the browser and opens the first window. */
export async function startApplication(host: ShellHost): Promise<void> {
  const { desktop, forkService } = host;
  const shell = assembleShell(host);
  const service = new ServiceSupervisor({
    fork(start) {
      // Set ahead of the fork and again at each fork, so the published token belongs to the start
      // that the service is given.
      desktop.published.set("httpIpcToken", start.httpIpcToken);
      return forkService(start);
    },
    base: shell.base,
    events: shell.events,
    // `mainService` is declared further down. That works because this arrow reads it only when a
    // request comes, and the service starts from a `then`, after this synchronous stretch has run.
    answer: (request) => callMainService(mainService, request),
    onGivenUp: (reason) => void showFatalError(desktop, reason),
    onUnsteady: () => void showUnsteadyService(desktop),
  });
  const mainService = createMainService(shell);
  // The new service starts only once `endLeftService` has fulfilled. Nothing waits here: the
  // wiring below goes on meanwhile, and a failure reaches the caller through `ready`.
  const serviceStart = endLeftService(desktop).then(() => service.start());
  startReports(shell, host.preference);
  const faces = { ...addDriveFace(shell), ...addLettrioFace(shell), ...addChalkraFace(shell) };
  // Later spreads win, so a face that shares a key with the shell's own modules would take its
  // place.
  publishToPages(shell, { ...createShellModules(shell, mainService), ...faces });
  listenToPages(shell);
  // Passed as a function, so that the account's root directory is read when asked for; while there
  // is none, the media list is empty.
  desktop.sessions.showFiles(() => ({
    media: shell.account.rootDirectory ? [shell.account.rootDirectory] : [],
    documents: previewPageFolders(),
  }));
  listenToHalyx(shell);
  listenToApp(shell, service);
  startNotices(shell);
  followService(shell);
  guardAutoRun({ ...shell, areWindowsClosed: () => shell.commonWindows.checkAllOtherAppCloseByAppId("") });
  startUpdates(shell);
  shell.events.on("uploadLogFile", ({ url, reportLogDay, isNeedReportDb }) => {
    shell.invoke("LoggerUploaderServer.upload", url, Number(reportLogDay), Boolean(isNeedReportDb)).catch(() => {}); // logged by the client
  });

  // The three run side by side. The first to fail rejects `ready`, and `startApplication` with it,
  // before a window opens.
  const ready = Promise.all([serviceStart, shell.account.restore(), desktop.app.whenReady()]);
  followLinks(shell, host.args, ready);
  await ready;
  markLaunch("desktop ready");
  // Has to come before the first window opens: the listener would miss a showing that had already
  // happened. The time taken here becomes `shellReady` in the launch times.
  followMainWindow(shell, host, Date.now());
  desktop.app.forceLightTheme();
  await openFirstWindow(shell);
  desktop.app.registerScheme("nimbra");
  // The setting is read once, at this point; a later change has no effect on this line.
  if (!shell.store.state.config.openDocWithExternal) desktop.app.registerScheme("lettrio");
  desktop.app.registerScheme("chalkra");
  const itemname = `open_halyx_application_click_${platformBranch()}`;
  shell.invoke("ReportManager.ossNoAuth", { itemname }, { biz: "desktop" }).catch(() => {}); // logged by the client
}

/** A stored session needs no sign-in: its page waits for the local service by itself. */
async function openFirstWindow({ account, driveWindows, loginWindow }: Shell): Promise<void> {
  if (account.hasLogined) driveWindows.openMainWindow(await driveWindows.getMainWindowBounds());
  else await loginWindow.openLoginWindow();
}

function followService(shell: Shell): void {
  const { desktop, events, account } = shell;
  const trustCompany = (): void => {
    trustCompanyServer(shell).catch((error: unknown) => log.error("the company's certificate is not in use", error));
  };
  let canAsk = false; // what comes before the service is ready is told anew by then
  // Not limited to one time: whenever the event comes, login, proxy and certificate are gone
  // through again. `canAsk` stays true from the first time on.
  events.on("NODE_SERVER_READY", () => {
    canAsk = true;
    markLaunch("local service ready");
    account.announceLogin();
    void shell.sessionProxy.update();
    trustCompany();
  });
  events.on("loginIn", () => canAsk && trustCompany());
  shell.transport.onLink((isUp) => {
    if (isUp && canAsk) trustCompany();
  });
  events.on("NODE_SVR_RESTART", () => broadcast(desktop, "node_svr_restart"));
}

function followMainWindow(shell: Shell, { shellStartTime: shellStart, onMainWindowShown }: ShellHost, shellReady: number): void {
  // `once` keeps a window that is hidden and shown again from starting a second monitor or
  // reporting the times twice.
  shell.events.once("main_window_shown", () => {
    markLaunch("main window shown");
    const mainWindowShown = Date.now();
    shell.desktop.published.set("mainWindowShownTime", mainWindowShown);
    onMainWindowShown();
    shell.invoke("LifeCycler.onEnterMainWindow").catch(() => {}); // logged by the client
    // `unref` lets the process end without waiting for this timer.
    setTimeout(() => void new MemoryUsage(process.pid, readOwnUse).startMonitor(), monitorAfterMs).unref();
    const times = { processStart: performance.timeOrigin, shellStart, shellReady, mainWindowShown };
    reportLaunchTimes(times, shell.loginWindow.wasPageShown);
  });
}

/** Pages load pictures from the drive server, register files and send them there. Its certificate may come from the company's own authority. */
async function trustCompanyServer({ desktop, invoke, halyx, account }: Shell): Promise<void> {
  const base = await invoke("RestManager.getAdminServerConfigBashUrl");
  const config = await halyx.halyx_getHalyxAdminServerConfig(true);
  // Without a base or a certificate path `null` is passed, so this call names no authority of the
  // company.
  desktop.sessions.trustCompany(base && config && config.cacert_path ? { base, caFile: config.cacert_path } : null);
  // A base that is not a valid URL throws here; `followService` logs it, and the two steps below
  // are left out.
  const server = base ? new URL(base) : undefined;
  desktop.sessions.forwardTo(server ? [server.origin] : [], () => signInCookies(account));
  // Host and port are kept, the scheme and path dropped: host "box" with port 8443 gives
  // "/~/box:8443". Without a base it is empty.
  desktop.published.set("serverBase", server ? `/~/${server.host}` : "");
}
