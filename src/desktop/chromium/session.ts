/*
 * Ties together what belongs to one partition: cookies, downloads, rules for requests, web views
 * and the route to the network. The browser's side comes in through `follow` and `prepare`, which
 * give each target its rules before it runs. The shell's own requests go through `request`, which
 * borrows the browser's cookies and leaves by the `Route`. The user agent and the header changes
 * are shared by both sides, so that a server sees pages and shell alike.
 */
import { join } from "node:path";
import type { Undo } from "@/common/cleanup";
import { converse } from "@/common/node/exchange";
import type { BrowserProcess } from "@/desktop/chromium/browserProcess";
import { BrowserCookies } from "@/desktop/chromium/cookies";
import type { Target } from "@/desktop/chromium/devTools";
import { type AskSavePath, Downloads } from "@/desktop/chromium/downloads";
import { FramedPages } from "@/desktop/chromium/framedPages";
import { PausedRequests } from "@/desktop/chromium/pausedRequests";
import { allAddresses, AnsweredRequests, ChangedHeaders } from "@/desktop/chromium/requestRules";
import type { Route } from "@/desktop/chromium/route";
import { WebViews } from "@/desktop/chromium/webView";
import type { KeyPress } from "@/desktop/system/accelerators";
import type { Download, Session, SessionRequest, SessionResponse } from "@/desktop/types";

type SessionParts = {
  readonly route: Route;
  /** Starts the session's browser process when it does not run. */
  readonly browser: () => Promise<BrowserProcess>;
  /** What a browser calls itself unless told otherwise. */
  readonly plainUserAgent: () => Promise<string>;
  readonly profile: string;
  readonly askSavePath: AskSavePath;
  readonly reportFault: (error: unknown) => void;
};

/** One partition: what its pages keep, and how they and the shell reach the network. */
export class ChromiumSession implements Session {
  readonly cookies: BrowserCookies;
  readonly pausedRequests: PausedRequests;
  private readonly downloads: Downloads;
  private readonly answers = new AnsweredRequests();
  private readonly headers = new ChangedHeaders();
  private readonly framedPages = new FramedPages();
  /**
   * Targets now attached, so that `setUserAgent` can reach those already running.
   */
  private readonly targets = new Set<Target>();
  /**
   * Undefined until the shell sets a name; until then the browser's plain one counts.
   */
  private ownUserAgent: string | undefined;

  constructor(private readonly parts: SessionParts) {
    const { browser, profile, askSavePath, reportFault } = parts;
    this.cookies = new BrowserCookies(browser, reportFault);
    this.pausedRequests = new PausedRequests([this.answers, this.headers, this.framedPages], reportFault);
    // Downloads gets this session's `request`, so what it fetches that way carries the session's
    // cookies, changed headers and proxy.
    this.downloads = new Downloads(
      join(profile, "Unfinished downloads"),
      (request) => this.request(request),
      askSavePath,
      reportFault,
    );
  }

  /** Sent to each page, frame and worker of the session before it runs. */
  prepare(target: Target): Array<Promise<unknown>> {
    this.targets.add(target);
    this.downloads.rights.follow(target);
    target.onDetached(() => this.targets.delete(target));
    const forView = this.framedPages.prepare(target); // first: it decides what else is paused
    // One promise for each command sent to the target. `nameBrowser` adds none while no name is
    // set.
    return [...forView, ...this.pausedRequests.prepare(target), ...this.nameBrowser(target)];
  }

  /** What runs in web views behind the bridge's own script. */
  prepareViews(target: Target): Array<Promise<unknown>> {
    return this.framedPages.prepareView(target);
  }

  /** A browser process of the session is starting. */
  async follow(browser: Target): Promise<void> {
    await Promise.all([this.cookies.follow(browser), this.downloads.follow(browser)]);
  }

  async clearStorage({ origin, storages }: { readonly origin: string; readonly storages: readonly string[] }): Promise<void> {
    // The command goes through the browser's anchor target, so clearing may first start the
    // browser. The storage kinds travel as one text: "cookies" and "indexeddb" become
    // "cookies,indexeddb".
    const { anchor } = await this.parts.browser();
    await anchor.send("Storage.clearDataForOrigin", { origin, storageTypes: storages.join(",") });
  }

  async userAgent(): Promise<string> {
    return this.ownUserAgent ?? this.parts.plainUserAgent();
  }

  async setUserAgent(text: string): Promise<void> {
    // Set before the targets are told, because `nameBrowser` reads the field, and because a target
    // that attaches meanwhile gets the new name from `prepare`.
    this.ownUserAgent = text;
    await Promise.all([...this.targets].flatMap((target) => this.nameBrowser(target)));
  }

  /** `ownCookies` come before those of the browser. */
  async request(
    { url, method = "GET", headers = {}, ...talk }: SessionRequest,
    ownCookies: Readonly<Record<string, string>> = {},
  ): Promise<SessionResponse> {
    const [kept, userAgent] = await Promise.all([this.cookies.headerFor(url), this.userAgent()]);
    // Empty parts drop out: `{ a: "1" }` and a kept "sid=s1" give "a=1; sid=s1", and with neither
    // the text is empty and no cookie header is sent.
    const cookie = [...Object.entries(ownCookies).map(([name, value]) => `${name}=${value}`), kept].filter(Boolean).join("; ");
    // In lower case, so that a caller's "User-Agent" replaces the default below instead of
    // standing beside it. Spread last, the caller's headers also win over the collected cookies.
    const given = Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
    // The header changes come after the merge, so they see and may alter what the caller gave.
    const all = this.headers.apply(url, { "user-agent": userAgent, ...(cookie ? { cookie } : {}), ...given });
    const { status, ...answer } = await converse(await this.parts.route.request(new URL(url), { method, headers: all }), talk);
    return { statusCode: status, ...answer };
  }

  async setProxy(options: { readonly rules: string; readonly bypass: string }): Promise<void> {
    this.parts.route.setProxy(options);
  }

  onProxyLogin(answer: Parameters<Session["onProxyLogin"]>[0]): Undo {
    const { route } = this.parts;
    route.proxyLogin = answer;
    // Takes back its own answer only: if a second one has been set since, undoing the first leaves
    // the second in place.
    return () => {
      if (route.proxyLogin === answer) route.proxyLogin = undefined;
    };
  }

  async answerRequests(...[answer, addresses = allAddresses]: Parameters<Session["answerRequests"]>): Promise<void> {
    // Written into the existing object, because `pausedRequests` was given that very object in the
    // constructor and would not see a new one.
    Object.assign(this.answers, { answer, addresses });
    await this.pausedRequests.updateAll();
  }

  onRequestHeaders(...[hosts, change]: Parameters<Session["onRequestHeaders"]>): Undo {
    const undo = this.headers.add({ hosts, change });
    // The caller gets its undo at once and has no promise to wait for, so a failed update goes to
    // `reportFault`.
    const update = (): void => void this.pausedRequests.updateAll().catch(this.parts.reportFault);
    update();
    return () => {
      // The rule must be gone before the update, or the targets would be set up with it once more.
      undo();
      update();
    };
  }

  onDownload(handler: (download: Download) => void): Undo {
    return this.downloads.onBegun(handler);
  }

  /** Saves what the address answers; the outcome comes through `onDownload`. */
  download(url: string): void {
    // The caller has nothing to await; a download that cannot start is reported as a fault.
    void this.downloads.start(url).catch(this.parts.reportFault);
  }

  /** The views in frames of the page. Asked for before the page loads. */
  webViewsIn(opened: Promise<{ readonly target: Target }>, press: (keys: KeyPress) => void): WebViews {
    // Handed back at once, though the page may still be opening. The page is connected to it when
    // `opened` resolves; `hold` is called before `update`, since `framedPages` is one of the parts
    // that `pausedRequests` works from.
    const views = new WebViews(opened, this.cookies, press);
    opened
      .then(({ target }) => Promise.all([this.framedPages.hold(target, views), this.pausedRequests.update(target)]))
      .catch(() => {}); // the page is gone
    return views;
  }

  private nameBrowser(target: Target): Array<Promise<unknown>> {
    const userAgent = this.ownUserAgent;
    // Compared with undefined, so that an empty name counts as set, just as in `userAgent`.
    if (userAgent === undefined) return [];
    // Fits "worker", "shared_worker" and "service_worker". These get the name through the Network
    // domain, pages and frames through Emulation.
    const isWorker = target.info.type.endsWith("worker");
    return [target.send(isWorker ? "Network.setUserAgentOverride" : "Emulation.setUserAgentOverride", { userAgent })];
  }
}
