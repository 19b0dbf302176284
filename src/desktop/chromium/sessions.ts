import { join } from "node:path";
import type { Protocol } from "devtools-protocol";
import { BrowserProcess, type Preparer } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import type { AskSavePath } from "@/desktop/chromium/downloads";
import { nameEncoding } from "@/desktop/chromium/nameEncoding";
import { type BlockingCall, OwnPages } from "@/desktop/chromium/ownPages";
import { ownOrigin } from "@/common/ownOrigin";
import { profileNameOf } from "@/desktop/chromium/profileNameOf";
import { loginAddress, Relay } from "@/desktop/chromium/relay";
import { type HostResolver, Route } from "@/desktop/chromium/route";
import { ServerTrust } from "@/desktop/chromium/serverTrust";
import { ChromiumSession } from "@/desktop/chromium/session";
import type { Sessions, ShownFolders } from "@/desktop/types";

/** `onSpawned` is called before the process can open a window. */
export type StartProcess = (onSpawned: (pid: number) => void) => Promise<BrowserProcess>;

type SessionsOptions = {
  /** One profile folder a partition is kept below it. */
  readonly profilesFolder: string;
  readonly headless: boolean;
  readonly display: string | undefined;
  /** Chromium: a full path or a name on PATH. */
  readonly program: string;
  readonly debugPages: boolean;
  readonly windowClass: string;
  /** The built pages. */
  readonly pagesFolder: string;
  /** Leads a host to another address; for tests. */
  readonly resolveHost?: HostResolver;
  readonly askSavePath: AskSavePath;
  readonly reportFault: (error: unknown) => void;
  /** Puts the start of a process in line with the opening of windows. */
  readonly startProcess: (start: StartProcess, partition: string) => Promise<BrowserProcess>;
};

/** What own pages may do without asking the user; all else is refused. */
const ownPermissions: Protocol.Browser.PermissionType[] = ["clipboardSanitizedWrite", "notifications"];

/** No page needs them, and the question would come in the name of the program. */
const refusedToAll = ["geolocation", "camera", "microphone", "notifications", "clipboard-read"];

export const defaultPartition = "default";

/** One for all browsers. No partition's folder has a point in its name. */
export const dumpsFolderIn = (profilesFolder: string): string => join(profilesFolder, ".crashes");

type Running = { readonly session: ChromiumSession; readonly user: string; process: Promise<BrowserProcess> | undefined };

/** One browser process and profile for each partition, started when first needed. */
export class ChromiumSessions implements Sessions {
  private readonly partitions = new Map<string, Running>();
  private readonly preparers: Preparer[] = [];
  private readonly trust = new ServerTrust();
  private readonly relay = new Relay(this.trust);
  private readonly ownPages: OwnPages;
  /** Asked for at once: the first browser waits for it. */
  private readonly environment = nameEncoding(process.env);
  private readonly ports: Promise<readonly [ownPages: number, relay: number]>;
  private plainUserAgent: string | undefined;
  private isClosed = false;
  private readSignIn: () => Readonly<Record<string, string>> = () => ({});

  constructor(private readonly options: SessionsOptions) {
    this.ownPages = new OwnPages({ ...options, request: (request) => this.default.request(request, this.readSignIn()) });
    this.ports = Promise.all([this.ownPages.listen(), this.relay.listen()]);
  }

  get default(): ChromiumSession {
    return this.named(defaultPartition);
  }

  named(partition: string): ChromiumSession {
    return this.partition(partition).session;
  }

  trustCompany(server: { readonly base: string; readonly caFile: string } | null): void {
    this.trust.setCompany(server);
  }

  forwardTo(origins: readonly string[], readSignIn = this.readSignIn): void {
    this.readSignIn = readSignIn;
    this.ownPages.forwardedOrigins = new Map(origins.map((origin) => [new URL(origin).host, origin]));
  }

  showFiles(folders: () => ShownFolders): void {
    this.ownPages.shownFolders = folders;
  }

  /** Holds for every page, frame and worker that starts later, whatever its partition. */
  addPreparer(preparer: Preparer): void {
    this.preparers.push(preparer);
  }

  /** Answers what a page asks at "/_sync" while it blocks. */
  onBlockingCall(handler: BlockingCall): void {
    this.ownPages.blockingCall = handler;
  }

  /** Started at the first call; a process that has gone is started anew at the next one. */
  process(partition: string = defaultPartition): Promise<BrowserProcess> {
    const running = this.partition(partition);
    if (running.process) return running.process;
    if (this.isClosed) return Promise.reject(new Error("the sessions are closed")); // a late request starts no browser while the program ends
    const started = this.start(partition, running);
    const forget = (): void => {
      if (running.process === started) running.process = undefined;
    };
    started.then((process) => process.onGone(forget), forget);
    return (running.process = started);
  }

  async close(): Promise<void> {
    this.isClosed = true;
    const processes = [...this.partitions.values()].map(({ process }) => process);
    await Promise.allSettled(processes.map(async (process) => (await process)?.close()));
    this.ownPages.close();
    this.relay.close();
  }

  private partition(name: string): Running {
    const known = this.partitions.get(name);
    if (known) return known;
    const user = profileNameOf(name);
    const route = new Route(this.trust, this.options.resolveHost ?? ((host, port) => ({ host, port })));
    this.relay.addSession(user, route);
    const session = new ChromiumSession({
      ...this.options,
      route,
      browser: async () => {
        const process = await this.process(name);
        await process.prepared; // else a cookie set now could go with those of the last run
        return process;
      },
      plainUserAgent: () => this.readUserAgent(),
      profile: join(this.options.profilesFolder, user),
    });
    const running = { session, user, process: undefined };
    this.partitions.set(name, running);
    return running;
  }

  private async start(partition: string, { session, user }: Running): Promise<BrowserProcess> {
    const { profilesFolder, debugPages, reportFault } = this.options;
    const [ownPagesPort, relayPort] = await this.ports;
    const browserOptions = {
      ...this.options,
      profile: join(profilesFolder, user),
      dumpsFolder: dumpsFolderIn(profilesFolder),
      ownPagesPort,
      relayPort,
      environment: this.environment,
      relayKeyHash: this.relay.certificate.keyHash,
    };
    const prepare: Preparer = (target) => [
      ...session.prepare(target),
      ...this.preparers.flatMap((preparer) => preparer(target)),
      ...session.prepareViews(target),
    ];
    const prepareBrowser = async (browser: Target): Promise<void> => {
      const permissions = { origin: ownOrigin, permissions: ownPermissions };
      const guard = { ...this.ownPages.guard, url: ownOrigin, httpOnly: true, sameSite: "Strict" } as const;
      await Promise.all([
        ...refusedToAll.map((name) => browser.send("Browser.setPermission", { permission: { name }, setting: "denied" })),
        browser.send("Storage.setCookies", { cookies: [guard] }),
        session.follow(browser),
        browser.send("Browser.grantPermissions", permissions),
      ]);
    };
    const start: StartProcess = (onSpawned) =>
      BrowserProcess.start({ ...browserOptions, onSpawned }, [prepare], prepareBrowser, reportFault);
    const process = await this.options.startProcess(start, partition);
    const login = process.lastingAnchor().then(async (anchor) => {
      session.pausedRequests.forget(anchor);
      await logIn(anchor, user, this.relay.password);
    });
    login.catch((error: unknown) => process.anchor.isDetached() || reportFault(error));
    const isGone = new Promise<void>((resolve) => process.onGone(resolve));
    this.relay.expectLogin(Promise.race([login, isGone])); // own pages do not wait for it
    if (debugPages && partition !== defaultPartition) {
      // Debuggers wait for the first document of every page, and one that never becomes a window would have none. Between the two:
      // a page that has gone there can't log in, and what it is asked to open on its way is lost.
      await login.catch(() => {});
      await process.anchor.send("Page.navigate", { url: "about:blank" });
    }
    return process;
  }

  /** Without a display Chromium says so in its name; servers need not know. */
  private async readUserAgent(): Promise<string> {
    if (this.plainUserAgent !== undefined) return this.plainUserAgent;
    const { userAgent } = await (await this.process()).browser.send("Browser.getVersion");
    return (this.plainUserAgent = userAgent.replace("Headless", ""));
  }
}

/** Once for each browser process, which remembers it for all its pages, workers and web sockets. */
async function logIn(anchor: Target, username: string, password: string): Promise<void> {
  const undoLogin = anchor.on("Fetch.authRequired", ({ requestId }) => {
    const authChallengeResponse = { response: "ProvideCredentials", username, password } as const;
    anchor.send("Fetch.continueWithAuth", { requestId, authChallengeResponse }).catch(() => {}); // the call below fails then
  });
  const undoPause = anchor.on("Fetch.requestPaused", ({ requestId }) => {
    anchor.send("Fetch.continueRequest", { requestId }).catch(() => {});
  });
  await anchor.send("Fetch.enable", { patterns: [{ urlPattern: `${loginAddress}*` }], handleAuthRequests: true });
  await anchor.run(`fetch("${loginAddress}", { mode: "no-cors" }).then(() => {})`);
  await anchor.send("Fetch.disable");
  undoLogin();
  undoPause();
}
