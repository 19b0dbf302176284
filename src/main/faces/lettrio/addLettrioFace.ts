/*
 * Sets up online documents for one shell: a session on their own browser partition, the window
 * controller that uses it, and the helpers that act on those windows. Events of the machine, the
 * member's leaving, notices and debug items are tied to them here, and the returned table holds
 * the two modules that pages may call by name. The order follows the needs: session before
 * windows, windows before the rest, and the offline cache before the notices that can empty it.
 */
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import { Logger } from "@/common/logsink";
import { getUserAgent } from "@/main/account/getUserAgent";
import { onMemberLeft } from "@/main/account/onMemberLeft";
import { addOfflineCache } from "@/main/faces/lettrio/addOfflineCache";
import { DocumentSession } from "@/main/faces/lettrio/DocumentSession";
import { followDocumentCommands } from "@/main/faces/lettrio/followDocumentCommands";
import { HotRunHelper } from "@/main/faces/lettrio/HotRunHelper";
import { LettrioNotices } from "@/main/faces/lettrio/LettrioNotices";
import { LettrioSchemaProtocolController } from "@/main/faces/lettrio/LettrioSchemaProtocolController";
import { LettrioTrayController } from "@/main/faces/lettrio/LettrioTrayController";
import { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { ShellModuleTable } from "@/main/lib/ShellModule";
import { faceId } from "@/main/windows/BaseWindowController";
import { tellFace } from "@/main/windows/broadcast";
import type { Shell } from "@/main/shell/index";

const warmUpAfterMs = 10_000;

/** Gives online documents their windows. Answers what pages may call of them by name. */
export function addLettrioFace(shell: Shell) {
  const { desktop, halyx, invoke, mode, preference } = shell;
  const browser = desktop.sessions.named(LETTRIO_TYPE.SESSION_PARTITION);
  const session = new DocumentSession(browser.cookies, invoke);
  let userAgent: Promise<string> | undefined; // a Halyx that doesn't answer holds up one document at most
  const readUserAgent = (): Promise<string> =>
    getUserAgent(desktop.sessions.default, halyx, mode).catch((error: unknown) => {
      // A rejected promise left in `userAgent` would fail the documents after this one too.
      // Emptied, it lets the next document ask again, while the rethrown error still reaches the
      // one that waits now.
      userAgent = undefined;
      throw error;
    });
  // The user agent carries the language. The next document reads it anew.
  shell.events.on("language_changed", () => (userAgent = undefined));
  const windows = new LettrioWindowController({
    desktop,
    events: shell.events,
    invoke,
    preference,
    session,
    // Read at the time of the call, since the member may change while this controller lives on.
    corpId: () => shell.account.corpId,
    // Documents that open together share one request, because the promise is kept and not just its
    // result.
    getUserAgent: () => (userAgent ??= readUserAgent()),
  });
  shell.commonWindows.addFace(windows);
  browser.onDownload((download) => download.setSaveFilters(savedKinds));
  followMachine(shell, windows);
  endWithMember(shell, windows, session);
  // The callback lets the cache renew the framework window when templates are gone; what comes
  // back empties the cache and goes on to the notices.
  const clearOfflineCache = addOfflineCache(shell, () => windows.destroyAndReInitCacheLettrioFrameworkWindow());
  addNotices(shell, windows, clearOfflineCache);
  const commands = new LettrioSchemaProtocolController(shell, windows);
  const hotRun = new HotRunHelper(preference);
  followDocumentCommands(shell, { windows, commands, hotRun });
  makeReady(shell, windows, hotRun);
  // Nobody needs to hold the object: where the tray is enabled, its listener on `shell.debug`
  // does.
  new LettrioTrayController(shell, windows);
  return {
    LettrioWindowController: windows,
    LettrioSchemaProtocolController: commands,
  } satisfies Partial<ShellModuleTable>;
}

function addNotices(shell: Shell, windows: LettrioWindowController, clearOfflineCache: () => void): void {
  const { account, driveWindows, events, invoke, notices, offlineState } = shell;
  // `handle` is taken off the instance and registered as a bare function, so it can't count on its
  // caller for `this`.
  const { handle } = new LettrioNotices({
    corpId: () => account.corpId,
    events,
    invoke,
    offlineState,
    clearOfflineCache,
    // Looked up for every message, because the main window may have been closed or opened again
    // since. Without one the message is dropped.
    tellMainWindow: (...[channel, ...args]) => windows.getInstanceMainWindow()?.page.send(channel, ...args),
    tellDrive: (...[channel, ...args]) => driveWindows.getInstanceMainWindow()?.page.send(channel, ...args),
  });
  notices.noticeHandlerRegister(faceId.docs, handle);
}

/** Whoever often comes from Halyx finds documents ready. The drive's own window comes first. */
function makeReady({ events, store }: Shell, windows: LettrioWindowController, hotRun: HotRunHelper): void {
  const log = new Logger("addLettrioFace");
  const start = async (): Promise<void> => {
    // The check stands first, so it runs even where `openDocWithExternal` then rules out the
    // warm-up.
    if ((await hotRun.checkAndUpdateWarmUpLettrio()) && !store.state.config.openDocWithExternal) windows.warmUp();
  };
  events.once("main_window_shown", () => {
    // Ten seconds after the main window is first shown. `unref` keeps the timer from holding up
    // the end of the process.
    setTimeout(
      () => void start().catch((error: unknown) => log.error("documents are not made ready", error)),
      warmUpAfterMs,
    ).unref();
  });
}

/** What documents are saved as. */
const savedKinds = [
  { name: "所有文件", extensions: ["*"] },
  { name: "Microsoft Excel 工作表", extensions: ["xlsx"] },
  { name: "Microsoft Word 文档", extensions: ["docx"] },
];

function followMachine({ desktop, store }: Shell, windows: LettrioWindowController): void {
  // An unlocked screen only has the framework window checked, while waking from sleep has it made
  // anew.
  desktop.power.on("unlock", () => windows.checkLettrioFrameworkWindow());
  desktop.power.on("resume", () => windows.destroyAndReInitCacheLettrioFrameworkWindow());
  store.watch(
    ({ status }) => status.onLine,
    (isOnline) => tellFace(desktop, faceId.docs, LETTRIO_TYPE.NETWORK_CHANGE, isOnline),
  );
}

/** The next member finds neither documents nor cookies of the last one. */
function endWithMember(shell: Shell, windows: LettrioWindowController, session: DocumentSession): void {
  const log = new Logger("addLettrioFace");
  onMemberLeft(shell, () => {
    // Both start at once, and a failure of one doesn't stop the other. The member's leaving
    // doesn't wait for them; the log shows the first failure.
    const ended = Promise.all([windows.closeAllWindows(), session.end()]);
    ended.catch((error: unknown) => log.error("documents' cookies are left", error));
  });
}
