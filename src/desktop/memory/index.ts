/*
 * Assembles a desktop that runs inside the test's own process and hands back the pieces a test
 * needs to steer it. Each new window gets a page and a surface, both kept by window id, and each
 * load gives the page a fresh bridge into the shared channels and published objects. Page events
 * and bridge messages travel through one `Turns` queue, so a test awaits `settled()` before it
 * looks at their results. Errors given to `reportFault` gather in `faults` instead of being thrown
 * at the test.
 */
import { tmpdir } from "node:os";
import type { PageFacts } from "@/common/contract/pageBridge";
import { ownOrigin } from "@/common/ownOrigin";
import { DesktopChannels } from "@/desktop/desktopChannels";
import { DesktopWindows } from "@/desktop/desktopWindows";
import { HeldMessages } from "@/desktop/heldMessages";
import { MemoryBridge, MemoryPublished } from "@/desktop/memory/messages";
import { MemoryPage, type PageScript } from "@/desktop/memory/page";
import {
  MemoryCrashReporter,
  MemoryDialogs,
  MemoryDrag,
  MemoryRegistry,
  MemorySystemShell,
  MemoryUpdater,
} from "@/desktop/memory/services";
import { MemorySessions } from "@/desktop/memory/sessions";
import { Turns } from "@/desktop/memory/turns";
import { ModelSurface } from "@/desktop/modelSurface";
import { Application, type ApplicationOptions } from "@/desktop/system/application";
import { HeldClipboard } from "@/desktop/system/clipboard";
import { recoverCrashedPages } from "@/desktop/system/crashedPages";
import type { Machine } from "@/desktop/system/machine";
import { ApplicationMenus, ModelTrays, WindowHotkeys } from "@/desktop/system/menus";
import { PowerSignals } from "@/desktop/system/power";
import type { InstanceLock } from "@/desktop/system/profileLock";
import { WindowsStandIn } from "@/desktop/system/windowsStandIn";
import type { AppWindow, Desktop, Screens } from "@/desktop/types";

export type MemoryDesktopOptions = {
  /**
   * These replace the defaults field by field. The paths are left out because they are set from
   * `profile` and fixed values.
   */
  readonly app?: Partial<Omit<ApplicationOptions, "paths">>;
  /** Nothing is written there by the desktop itself. */
  readonly profile?: string;
  /**
   * Spread last over the computed facts, so any field given here wins, in every document of every
   * page.
   */
  readonly facts?: Partial<PageFacts>;
  readonly pages?: PageScript;
  /** The last message of these channels waits for a page's first listener. */
  readonly heldChannels?: readonly string[];
  /**
   * Also serves as the work area, which starts at 0,0 and loses nothing to panels. Without it the
   * screen is 1600 by 1000.
   */
  readonly screen?: { readonly width: number; readonly height: number };
  /** All there are when absent. */
  readonly hasPage?: (file: string) => boolean;
  /** Whether pages may hand their drags over. */
  readonly nativeDrag?: boolean;
};

/** Thrown by `exit`, where a real process ends. */
class ProcessEnd extends Error {
  constructor(readonly code: number) {
    super(`the process ended with code ${code}`);
  }
}

/** The process around the application, as far as it can be seen from outside. */
class MemoryMachine implements Machine {
  /**
   * Stays undefined until `exit` is called.
   */
  exitCode: number | undefined;
  readonly launched: Array<readonly string[]> = [];
  readonly schemes = new Map<string, readonly string[]>();

  registerScheme(word: string, command: readonly string[]): void {
    this.schemes.set(word, command);
  }

  launch(command: readonly string[]): void {
    this.launched.push(command);
  }

  exit(code: number): never {
    // The first code stays: after `exit(0)` and then `exit(1)` this still reads 0, because `??=`
    // replaces only null and undefined.
    this.exitCode ??= code;
    // Throwing keeps the promise of `never`: the caller's next statements do not run, just as
    // after a real exit. `reportFault` recognises this error and leaves it out of the faults.
    throw new ProcessEnd(code);
  }
}

class MemoryLock implements InstanceLock {
  /**
   * Set to true before the application takes the lock to play a second instance; `take` then
   * answers false and keeps no handler.
   */
  isTakenByOther = false;
  private onSecondStart: ((args: readonly string[]) => void) | undefined;
  private isListening = true;
  private readonly waiting: Array<readonly string[]> = [];

  async take(_args: readonly string[], onSecondStart: (args: readonly string[]) => void): Promise<boolean> {
    if (!this.isTakenByOther) this.onSecondStart = onSecondStart;
    return !this.isTakenByOther;
  }

  /** What the user does when he starts the program again. */
  startAgain(...args: string[]): void {
    // While listening, the arguments go straight to the handler, or nowhere if the lock was not
    // taken. Otherwise they wait for `listenAgain`.
    if (this.isListening) this.onSecondStart?.(args);
    else this.waiting.push(args);
  }

  stopListening(): void {
    this.isListening = false;
  }

  async listenAgain(): Promise<void> {
    this.isListening = true;
    // `splice(0)` empties the list before the first handler runs, so each waiting start is
    // delivered once, oldest first.
    for (const args of this.waiting.splice(0)) this.onSecondStart?.(args);
  }

  release(): void {
    this.stopListening();
  }
}

class MemorySurface extends ModelSurface {
  constructor(
    windows: () => DesktopWindows,
    private readonly onClose: () => void,
  ) {
    // The windows come as a function, so they are looked up when needed and not while the desktop
    // is still being put together.
    super(windows);
  }

  override close(): void {
    this.onClose();
  }
}

/**
 * The slash matters: an address that merely begins with the same text, such as the own origin
 * followed by `.example`, is not an own page.
 */
const isOwn = (url: string): boolean => url === ownOrigin || url.startsWith(`${ownOrigin}/`);

/** The whole desktop in memory: the shell's logic runs on it, and a test sees and does what user, pages and system would. */
export function createMemoryDesktop(options: MemoryDesktopOptions = {}) {
  const faults: unknown[] = [];
  const reportFault = (error: unknown): void => {
    // The end of the process is an expected outcome, to be read from `machine.exitCode`, and not a
    // fault.
    if (!(error instanceof ProcessEnd)) faults.push(error);
  };
  const turns = new Turns(reportFault);
  const { width, height } = options.screen ?? { width: 1600, height: 1000 };
  const workArea = { x: 0, y: 0, width, height };
  const profile = options.profile ?? "/home/user/.config/memory-desktop";
  const sessions = new MemorySessions();
  const channels = new DesktopChannels();
  // `pages` is declared further down, so nothing may be published until it exists. Pages showing
  // an outside document ignore the entry in their bridge.
  const published = new MemoryPublished((entry) => {
    for (const page of pages.values()) page.tellPublished(entry);
  });
  const heldChannels = new Set(options.heldChannels);
  const machine = new MemoryMachine();
  const lock = new MemoryLock();

  // `options.app` is spread over the defaults but before `paths`, so the paths built here stand.
  // The callback for closing windows reads `windows` only when called, since that constant is
  // assigned later.
  const app = new Application(
    {
      name: "Nimbra",
      version: "1.0.0",
      appPath: "/opt/app",
      isPackaged: true,
      isDevRun: false,
      locale: "zh-CN",
      args: [],
      command: ["/opt/app/start"],
      ...options.app,
      paths: {
        userData: profile,
        temp: tmpdir(),
        exe: "/opt/app/start",
        documents: "/home/user/Documents",
        downloads: "/home/user/Downloads",
        desktop: "/home/user/Desktop",
      },
    },
    lock,
    { closeWindows: async () => windows.closeAll(), forceLightTheme() {}, end: async () => {} },
    machine,
    reportFault,
  );
  // Computed anew for each document, so a bridge opened later sees the locale the application has
  // by then.
  const facts = (pageId: number): PageFacts => ({
    pageId,
    processId: process.pid,
    platform: "linux",
    release: "6.1.0",
    hostName: "test",
    hardwareHash: "0123456789abcdef",
    platformBranch: "win",
    locale: app.locale(),
    appName: app.name,
    version: app.version,
    versionCode: "1",
    isDragNative: options.nativeDrag ?? false,
    paths: {},
    ...options.facts,
  });

  // Entries are not removed when a window closes, so a test can still inspect the page and surface
  // of a closed window.
  const pages = new Map<number, MemoryPage>();
  const surfaces = new Map<number, ModelSurface>();
  const windows: DesktopWindows = new DesktopWindows(
    (id, { partition, webViewPartition }) => {
      // Windows that name the same partition share one session, and with it cookies and downloads;
      // those without a partition share the default one.
      const session = partition === undefined ? sessions.default : sessions.named(partition);
      // One store for the life of the page, handed to each of its bridges, so a message sent
      // before the first load can still reach a later document.
      const held = new HeldMessages(heldChannels);
      const page: MemoryPage = new MemoryPage(id, webViewPartition !== undefined, {
        turns,
        held,
        script: options.pages ?? {},
        openBridge: (url) => {
          // Looked up at load time, because the window does not exist yet while this factory is
          // making its page.
          const window = windows.byId(id);
          if (!window) throw new Error("the window is gone");
          // The sender is fixed per document. When a page moves from an own address to an outside
          // one, the new bridge carries the new `isOwnPage`, and the channels judge by that.
          const from = { page, window, frameUrl: url, isOwnPage: isOwn(url) };
          return new MemoryBridge(facts(id), from, { channels, published, windows, turns, held });
        },
        download: (url) => void session.startDownload(url),
        cookies: (url) => session.cookies.get({ url }),
        // The window may be closed by the time the first paint is told, and then nothing is
        // emitted.
        onFirstPaint: () => windows.byId(id)?.emit("readyToShow"),
      });
      // Closing the surface ends the page, which in turn ends its document and emits `destroyed`.
      const surface = new MemorySurface(
        () => windows,
        () => page.end(),
      );
      pages.set(id, page);
      surfaces.set(id, surface);
      return { page, surface };
    },
    () => workArea,
    (file) => options.hasPage?.(file) ?? true,
  );
  recoverCrashedPages(windows, channels);
  // The application learns of focus and of the last closed window only through these two lines.
  windows.on("focus", (window) => app.emit("windowFocus", window));
  windows.on("allClosed", () => app.emit("allWindowsClosed"));

  const clipboard = new HeldClipboard();
  const system = new MemorySystemShell();
  const screens: Screens = { primary: () => ({ size: { width, height }, workArea }) };
  // `satisfies` checks the shape without widening it, so tests keep the extra members of the
  // memory classes. `system` and `clipboard` are also given to `windowsApi`, so what goes through
  // either way shows up in the same objects.
  const desktop = {
    app,
    windows,
    sessions,
    channels,
    published,
    dialogs: new MemoryDialogs(),
    system,
    clipboard,
    menus: new ApplicationMenus(),
    trays: new ModelTrays(),
    hotkeys: new WindowHotkeys(),
    drag: new MemoryDrag(options.nativeDrag ?? false),
    screens,
    power: new PowerSignals(),
    updater: new MemoryUpdater(),
    crash: new MemoryCrashReporter(),
    windowsApi: new WindowsStandIn(profile, new MemoryRegistry(), clipboard, system),
  } satisfies Desktop;

  // Throws instead of returning undefined, so a test given a wrong window fails at the lookup.
  const known = <T>(table: ReadonlyMap<number, T>, window: AppWindow): T => {
    const found = table.get(window.id);
    if (!found) throw new Error("the window is not of this desktop");
    return found;
  };
  return {
    ...desktop,
    machine,
    lock,
    /** What went wrong in handlers, and would be in the log. */
    faults,
    pageOf: (window: AppWindow) => known(pages, window),
    /** What the window looks like where no getter tells: title, icon, limits, on top. */
    surfaceOf: (window: AppWindow) => known(surfaces, window),
    /** Resolves when every event on its way has been heard. */
    settled: () => turns.settled(),
  };
}

export type MemoryDesktop = ReturnType<typeof createMemoryDesktop>;
