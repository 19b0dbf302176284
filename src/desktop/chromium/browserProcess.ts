import { spawn, type ChildProcess } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import { ownOrigin } from "@/common/ownOrigin";
import { portFileIn } from "@/desktop/chromium/debugAddress";
import { DevTools, type Target } from "@/desktop/chromium/devTools";
import { anchorAddress } from "@/desktop/chromium/ownPages";

type BrowserOptions = {
  /** Full path or a name on PATH. */
  readonly program: string;
  readonly profile: string;
  /** Where the browser leaves memory images of its crashed processes. */
  readonly dumpsFolder: string;
  readonly headless: boolean;
  readonly display: string | undefined;
  /** The port at which the shell serves its own pages. */
  readonly ownPagesPort: number;
  readonly relayPort: number;
  /** Hash of the relay's own key: the only certificate accepted without a known authority. */
  readonly relayKeyHash: string;
  /** Opens a debugging port beside the pipe; every local program can then read the pages. */
  readonly debugPages: boolean;
  readonly windowClass: string;
  /** Added to our own. */
  readonly environment: Promise<NodeJS.ProcessEnv>;
  /** Told before the process can open a window. */
  readonly onSpawned: (pid: number) => void;
};

/**
 * Sends, all in one go, what a target needs before it runs its first script. Awaiting in between would let the page wait
 * for each answer.
 */
export type Preparer = (target: Target) => ReadonlyArray<Promise<unknown>>;

const ownHost = new URL(ownOrigin).hostname;

const preparedTypes = new Set(["page", "iframe", "worker", "service_worker", "shared_worker"]);

/** Every target is held at its start until it has been prepared. */
const holdNewTargets: Protocol.Target.SetAutoAttachRequest = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };

/**
 * One Chromium with a profile of its own, driven over a pipe. It ends by itself when our process dies.
 * The `anchor` is a hidden first page: it keeps Chromium alive and opens its windows.
 */
export class BrowserProcess {
  private readonly pageHandlers = new Set<(page: Target) => void>();
  private lasting: Promise<Target>;

  private constructor(
    private readonly child: ChildProcess,
    private readonly devTools: DevTools,
    public anchor: Target,
    /** The browser knows what holds for all its pages, and nothing of a run that ended hard is left. No address is loaded before. */
    readonly prepared: Promise<unknown>,
  ) {
    this.lasting = Promise.resolve(anchor);
  }

  get browser(): Target {
    return this.devTools.browser;
  }

  static async start(
    options: BrowserOptions,
    preparers: readonly Preparer[],
    /** Tells the browser itself what holds for all its pages. */
    prepareBrowser: (browser: Target) => Promise<unknown>,
    reportFault: (error: unknown) => void,
  ): Promise<BrowserProcess> {
    const [environment] = await Promise.all([
      options.environment,
      writeFirstPreferences(options.profile),
      options.debugPages && rm(portFileIn(options.profile), { force: true }), // of the last run
    ]);
    const child = spawn(options.program, browserArguments(options), {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      env: {
        ...process.env,
        ...environment,
        ...(options.display === undefined ? {} : { DISPLAY: options.display }),
        BREAKPAD_DUMP_LOCATION: options.dumpsFolder, // the switch of that purpose has no effect
      },
      detached: true, // a process group of its own: Ctrl+C at the terminal reaches only the shell, which quits in order
    });
    if (child.pid !== undefined) options.onSpawned(child.pid);
    const started = new Promise<never>((_resolve, reject) => {
      child.once("error", reject);
      child.once("exit", (code) => reject(new Error(`Chromium ended at its start with code ${code}`)));
    });
    const devTools = new DevTools(child.stdio[4] as Readable, child.stdio[3] as Writable, reportFault);
    let process_: BrowserProcess | undefined;
    const anchor = new Promise<Target>((resolve) => {
      devTools.onAttached((target, isWaiting) => {
        const isLaterPage = target.info.type === "page" && process_ !== undefined;
        const { targetId } = target.info;
        const undo = target.once("Inspector.targetCrashed", () => {
          // It would never answer. Closed, it is handed on as gone.
          if (isLaterPage) devTools.browser.send("Target.closeTarget", { targetId }).catch(() => {});
        });
        prepare(target, isWaiting, preparers)
          .finally(undo)
          .then(() => {
            if (isLaterPage) for (const handler of process_?.pageHandlers ?? []) handler(target);
          }, reportFault);
        if (target.info.type === "page") resolve(target);
      });
    });
    const attached = devTools.browser.send("Target.setAutoAttach", {
      ...holdNewTargets,
      filter: [{ type: "browser", exclude: true }, { type: "tab", exclude: true }, {}],
    });
    const prepared = prepareBrowser(devTools.browser).catch((error: unknown) => {
      if (!devTools.isGone) reportFault(error);
    });
    const [firstPage] = await Promise.race([started, Promise.all([anchor, attached])]);
    process_ = new BrowserProcess(child, devTools, firstPage, prepared);
    return process_;
  }

  /**
   * Lets the first page become a window, so that the program need not wait for a second one. It still serves as anchor until
   * the answer is called with the page that takes its place.
   */
  lendAnchor(): (replacement: Target) => void {
    let replace = (_replacement: Target): void => {};
    this.lasting = new Promise((resolve) => {
      replace = (replacement) => {
        this.anchor = replacement;
        resolve(replacement);
      };
    });
    return replace;
  }

  /** The anchor that nobody leads to another address. */
  lastingAnchor(): Promise<Target> {
    return this.lasting;
  }

  /**
   * Each page that appears after the anchor, prepared and running, or gone already. One that is led on before would not be
   * watched.
   */
  onPage(handler: (page: Target) => void): Undo {
    this.pageHandlers.add(handler);
    return () => this.pageHandlers.delete(handler);
  }

  onGone(handler: () => void): Undo {
    return this.devTools.onGone(handler);
  }

  get isGone(): boolean {
    return this.devTools.isGone;
  }

  get pid(): number {
    return this.child.pid ?? 0;
  }

  /** In order first, so that cookies reach the disk; by force when that takes too long. */
  async close(limitMs = 6_000): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    const ended = new Promise<void>((resolve) => this.child.once("exit", () => resolve()));
    this.browser.send("Browser.close").catch(() => {}); // the answer may be lost with the browser
    const force = setTimeout(() => {
      try {
        process.kill(-this.pid, "SIGKILL");
      } catch {} // gone meanwhile
    }, limitMs);
    await ended;
    clearTimeout(force);
  }
}

/** What has gone on or away by itself waits no more. The browser may say so before it tells of the end. */
function ignoreLeft(error: Error): void {
  if (!error.message.includes("navigated or closed")) throw error;
}

async function prepare(target: Target, isWaiting: boolean, preparers: readonly Preparer[]): Promise<void> {
  // A service worker also arrives through each of its pages, but what is set there ends with that page.
  const isRepeated = target.info.type === "service_worker" && target.parent?.info.type !== "browser";
  const isOurs = preparedTypes.has(target.info.type) && !isRepeated;
  const steps = isOurs ? preparers.flatMap((preparer) => preparer(target)) : [];
  if (target.info.type === "page" || target.info.type === "iframe")
    steps.push(target.send("Page.enable"), target.send("Target.setAutoAttach", holdNewTargets));
  if (isWaiting) steps.push(target.send("Runtime.runIfWaitingForDebugger").catch(ignoreLeft));
  const results = await Promise.allSettled(steps);
  const failed = results.find((result) => result.status === "rejected");
  if (failed && !target.isDetached()) throw failed.reason;
}

const wantedFeatures = [
  "NetworkServiceInProcess2", // one process less to start
  "BlockingFocusWithoutUserActivation", // a page in a frame can be kept from taking the focus
  "DisableProcessReuse", // one that hangs holds up no other
];

const unwantedFeatures = [
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "AutofillServerCommunication",
  // Documents that begin before their time or come back from the dead: the shell would take them for the one that it knows.
  "BackForwardCache",
  "Prerender2",
];

/** Read by Chromium once, at the first start of a profile; the web views' cookies depend on both values. */
async function writeFirstPreferences(profile: string): Promise<void> {
  const file = join(profile, "Default", "Preferences");
  if (existsSync(file)) return;
  await mkdir(join(profile, "Default"), { recursive: true, mode: 0o700 });
  const profileValues = { cookie_controls_mode: 0, default_content_setting_values: { legacy_cookie_access: 1 } };
  const values = { profile: profileValues, translate: { enabled: false } }; // else every Chinese page is offered in English
  await writeFile(file, JSON.stringify(values));
}

function browserArguments(options: BrowserOptions): string[] {
  return [
    "--remote-debugging-pipe",
    ...(options.debugPages ? ["--remote-debugging-port=0"] : []),
    `--user-data-dir=${options.profile}`,
    "--test-type", // else every window shows a warning bar
    `--app=${anchorAddress}`, // "about:blank" would open an ordinary window with tabs
    "--window-size=200,100",
    `--class=${options.windowClass}`,
    // Our own name leads to us at every port: cookies know no ports, and any program may listen at another one. All else at
    // loopback too: the browser would first try ::1, where a program of another user may listen.
    `--host-resolver-rules=MAP *${ownHost} 127.0.0.1:${options.ownPagesPort},MAP *.localhost 127.0.0.1`,
    `--proxy-server=http://127.0.0.1:${options.relayPort}`,
    // The relay judges certificates, those of loopback servers too; without TLS loopback needs no relay.
    "--proxy-bypass-list=<-loopback>;http://127.0.0.1;http://localhost;http://*.localhost",
    `--ignore-certificate-errors-spki-list=${options.relayKeyHash}`,
    "--disable-background-timer-throttling",
    "--disable-renderer-backgrounding",
    "--disable-backgrounding-occluded-windows",
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--gaia-url=http://127.0.0.1:9",
    `--enable-features=${wantedFeatures.join(",")}`,
    `--disable-features=${unwantedFeatures.join(",")}`, // only the last such switch counts
    ...(options.headless ? ["--headless=new", "--screen-info={1600x1000}"] : ["--ozone-platform=x11"]),
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []), // Chromium refuses to start as root without it
    ...(existsSync("/dev/dri") ? [] : ["--disable-gpu"]),
  ];
}
