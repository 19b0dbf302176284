import { existsSync } from "node:fs";
import { hostname, release } from "node:os";
import { join } from "node:path";
import { Cleanup } from "@/common/cleanup";
import type { PageFacts } from "@/common/contract/pageBridge";
import { SignedPackages } from "@/common/node/SignedPackages";
import type { UpdateService } from "@/common/updateService";
import { Registry } from "@/common/node/registry";
import { DeviceIdUtils } from "@/common/DeviceIdUtils";
import { platformBranch } from "@/common/platformBranch";
import { readDebugAddress } from "@/desktop/chromium/debugAddress";
import { FileDrag } from "@/desktop/chromium/fileDrag";
import { IconPixels } from "@/desktop/chromium/iconPixels";
import { ownOrigin } from "@/common/ownOrigin";
import { findPageFile } from "@/desktop/chromium/ownPages";
import { preparePage } from "@/desktop/chromium/page";
import { PageOpener } from "@/desktop/chromium/pageOpener";
import type { HostResolver } from "@/desktop/chromium/route";
import { ChromiumSessions, defaultPartition, dumpsFolderIn } from "@/desktop/chromium/sessions";
import { DisplayTrays } from "@/desktop/chromium/trays";
import { ChromiumWindows } from "@/desktop/chromium/windows";
import type { XDisplay } from "@/desktop/chromium/x11";
import { DesktopChannels } from "@/desktop/desktopChannels";
import { DesktopPublished } from "@/desktop/desktopPublished";
import { Application, type ApplicationOptions } from "@/desktop/system/application";
import { DisplayClipboard, HeldClipboard } from "@/desktop/system/clipboard";
import { CrashDumps } from "@/desktop/system/crashDumps";
import { recoverCrashedPages } from "@/desktop/system/crashedPages";
import { FeedUpdater } from "@/desktop/system/feedUpdater";
import { LinuxShell } from "@/desktop/system/linuxShell";
import { thisMachine } from "@/desktop/system/machine";
import { ApplicationMenus, ModelTrays, WindowHotkeys } from "@/desktop/system/menus";
import { PageDialogs } from "@/desktop/system/pageDialogs";
import { PowerSignals } from "@/desktop/system/power";
import { type InstanceLock, ProfileLock } from "@/desktop/system/profileLock";
import { WindowsStandIn } from "@/desktop/system/windowsStandIn";
import type { XSelection } from "@/desktop/system/xSelection";
import type { Desktop, Drag, Screens, Session } from "@/desktop/types";

type DesktopOptions = {
  readonly app: ApplicationOptions;
  readonly versionCode: string;
  /** Such as ":0". Nothing: no window is seen, and pages work all the same. */
  readonly display: string | undefined;
  /** The browser: a full path or a name on PATH. */
  readonly program?: string;
  /** Opens a debugging port in each browser process, for tests and for looking inside; every local program can then read the pages. */
  readonly debugPages: boolean;
  /** Of all windows that have no other: an SVG or PNG file. */
  readonly icon: string;
  /** The built pages. */
  readonly pagesFolder: string;
  /** With their colon: what may be opened outside the program. */
  readonly outsideSchemes: ReadonlySet<string>;
  /** The last message of these channels waits for a page's first listener. */
  readonly heldChannels: readonly string[];
  /** Whether the program may enter itself into the user's desktop, as the one that opens certain addresses. */
  readonly mayChangeDesktop: boolean;
  readonly updates: Pick<UpdateService, "publicKey" | "installCommand">;
  /** Leads a host to another address; for tests. */
  readonly resolveHost?: HostResolver;
  readonly reportFault: (error: unknown) => void;
};

export interface ChromiumDesktop extends Desktop {
  /** Where a debugger finds the pages, when they may be debugged. */
  debugAddress(): Promise<string>;
  /** Ends everything but this process: for tests. `app.quit` does more. */
  end(): Promise<void>;
}

/** Without a display a page keeps its drags. */
const noDrag = { native: false, start: async () => {}, close: async () => {} } satisfies Drag & { close(): Promise<void> };
const powerAfterMs = 3_000;
const headlessSize = { width: 1600, height: 1000 };

/** The desktop over Chromium. Its browser starts as soon as `app.takeSingleInstanceLock` has found the profile free. */
export async function createDesktop(options: DesktopOptions): Promise<ChromiumDesktop> {
  const { display: displayName, reportFault, debugPages } = options;
  const profile = options.app.paths.userData;
  const profilesFolder = join(profile, "sessions");
  const [display, selection] = displayName ? await connectDisplay(displayName) : [];
  const screens: Screens = {
    primary: () => ({
      size: display?.size ?? headlessSize,
      workArea: display?.workArea ?? { x: 0, y: 0, ...headlessSize },
    }),
  };

  const sessions: ChromiumSessions = new ChromiumSessions({
    ...options,
    profilesFolder,
    headless: !display,
    program: options.program ?? "chromium",
    windowClass: options.app.name,
    askSavePath: (name, filters) => dialogs.askSavePath(name, filters),
    startProcess: (start, partition) => opener.startProcess(start, partition),
  });
  const opener = new PageOpener(display, (partition) => sessions.process(partition), reportFault);
  const channels = new DesktopChannels();
  const published = new DesktopPublished((entry) => windows.tellPublished(entry));
  const menus = new ApplicationMenus();
  const hotkeys = new WindowHotkeys();
  const power = new PowerSignals();

  const profileLock = new ProfileLock(profile, reportFault);
  const lock: InstanceLock = {
    async take(args, onSecondStart) {
      const isTaken = await profileLock.take(args, onSecondStart);
      if (!isTaken) return false;
      void startBrowser();
      app.markReady(); // windows can be asked for: they wait for the browser, and the shell need not
      return true;
    },
    stopListening: () => profileLock.stopListening(),
    listenAgain: () => profileLock.listenAgain(),
    release: () => profileLock.release(),
  };
  const cleanup = new Cleanup();
  let isEnding = false;
  const host = {
    closeWindows: async (): Promise<void> => windows.list.closeAll(),
    forceLightTheme(): void {}, // every page has light colours from its start
    async end(): Promise<void> {
      isEnding = true;
      cleanup.run();
      opener.close();
      await sessions.close();
      selection?.close();
      await drag.close();
      display?.close();
    },
  };
  const app = new Application(
    options.app,
    lock,
    host,
    thisMachine(options.app.name, options.mayChangeDesktop, reportFault),
    reportFault,
  );
  display?.on("gone", () => app.quit()); // left behind, it would hold the profile against the next start
  const request: Session["request"] = (asked) => sessions.default.request(asked);
  const crash = new CrashDumps(app, dumpsFolderIn(profilesFolder), request, reportFault);
  cleanup.add(crash.stop);
  const icons = new IconPixels(reportFault);
  const windows = new ChromiumWindows({
    opener,
    display,
    icon: options.icon,
    icons,
    workArea: () => screens.primary().workArea,
    hasPage: (file) => existsSync(findPageFile(options.pagesFolder, file) ?? ""),
    services: {
      channels,
      published,
      heldChannels: new Set(options.heldChannels),
      press: (keys) => menus.press(keys) || hotkeys.press(keys),
      chooseFiles: (...question) => dialogs.open(...question),
      reportFault,
    },
    facts: pageFacts(options),
    download: (partition, url) => sessions.named(partition ?? defaultPartition).download(url),
    webViewsIn: (partition, ...view) => sessions.named(partition).webViewsIn(...view),
  });
  const drag = displayName ? new FileDrag(displayName, icons, options.icon, (xWindow) => windows.owns(xWindow)) : noDrag;
  sessions.addPreparer(preparePage);
  sessions.addPreparer(windows.prepareHearing);
  sessions.addPreparer(windows.prepareFrame);
  sessions.onBlockingCall((body) => windows.answerBlocked(body));
  windows.list.on("focus", (window) => app.emit("windowFocus", window));
  windows.list.on("allClosed", () => app.emit("allWindowsClosed"));

  const startBrowser = async (): Promise<void> => {
    try {
      await sessions.process();
      setTimeout(() => cleanup.add(power.watch()), powerAfterMs).unref(); // the start has better things to do
    } catch (error) {
      if (isEnding) return; // the user was quicker
      reportFault(error);
      app.exit(1);
    }
  };

  recoverCrashedPages(windows.list, channels);
  const address = `${ownOrigin}/systemDialog.html`;
  const dialogs = new PageDialogs(
    app,
    windows.list,
    screens,
    channels,
    { pageAddress: address, takesPreparedAnswers: debugPages },
    reportFault,
  );
  const trays = displayName
    ? new DisplayTrays({
        display: displayName,
        programIcon: options.icon,
        draw: async (file, size) => icons.draw(file, await sessions.process(), [size]),
        openMenu: (menu, x, y) => void dialogs.menu(menu, x / (display?.scale ?? 1), y / (display?.scale ?? 1)),
        reportFault,
      })
    : new ModelTrays();
  const system = new LinuxShell(options.outsideSchemes, app.locale());
  cleanup.add(() => system.close());
  const clipboard = selection && displayName ? new DisplayClipboard(selection, displayName) : new HeldClipboard();
  return {
    app,
    windows: windows.list,
    sessions,
    channels,
    published,
    dialogs,
    system,
    clipboard,
    menus,
    trays,
    hotkeys,
    drag,
    screens,
    power,
    updater: new FeedUpdater(
      app,
      new SignedPackages(request, options.updates.publicKey, join(profile, "updates")),
      options.updates.installCommand,
      reportFault,
    ),
    crash,
    windowsApi: new WindowsStandIn(profile, new Registry(profile), clipboard, system),
    debugAddress: () => readDebugAddress(join(profilesFolder, defaultPartition)),
    async end() {
      windows.list.closeAll();
      await host.end();
      lock.release();
    },
  };
}

const pageFacts = ({ app, display, versionCode }: DesktopOptions): Omit<PageFacts, "pageId"> => ({
  processId: process.pid,
  platform: process.platform,
  release: release(),
  hostName: hostname(),
  hardwareHash: DeviceIdUtils.getMAC(),
  platformBranch: platformBranch(),
  locale: app.locale,
  appName: app.name,
  version: app.version,
  versionCode,
  isDragNative: Boolean(display),
  paths: app.paths,
});

/** Loaded only where there is a display: a headless start does not wait for it. */
async function connectDisplay(name: string): Promise<[XDisplay, XSelection]> {
  const modules = [import("@/desktop/chromium/x11"), import("@/desktop/system/xSelection")] as const;
  const [{ XDisplay }, { XSelection }] = await Promise.all(modules);
  return Promise.all([XDisplay.connect(name), XSelection.connect(name)]);
}
