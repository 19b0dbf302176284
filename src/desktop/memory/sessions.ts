/*
 * Keeps what a browser session holds, with cookies, downloads, proxy settings and request rules in
 * plain fields and maps. The shell registers its handlers on a session, and a test then plays the
 * page or the network through `pageRequest`, `headersOf`, `startDownload` and `server`.
 * `MemorySessions` hands out one default session and one for each partition name, so windows that
 * share a partition share its state.
 */
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type {
  Cookie,
  CookieFilter,
  Cookies,
  Download,
  DownloadState,
  FileFilter,
  PageAnswer,
  PageRequest,
  Session,
  SessionRequest,
  SessionResponse,
  Sessions,
  ShownFolders,
} from "@/desktop/types";

/**
 * A stored cookie has its domain and path filled in, so the matching below need not deal with
 * missing ones.
 */
type Held = Cookie & { readonly domain: string; readonly path: string };
type CookieEvents = { changed: (cookie: Cookie, removed: boolean) => void };

class MemoryCookies implements Cookies {
  private readonly held = new Map<string, Held>();
  private readonly events = new Events<CookieEvents>();

  async get(filter: CookieFilter): Promise<readonly Cookie[]> {
    // Conditions left out of the filter let every cookie through. Asking for the domain
    // `example.com` also finds cookies of `shop.example.com`, but not the other way round.
    return [...this.held.values()].filter(
      (cookie) =>
        (filter.name === undefined || cookie.name === filter.name) &&
        (filter.url === undefined || reaches(cookie, new URL(filter.url))) &&
        (filter.domain === undefined || isBelow(bare(cookie.domain), bare(filter.domain))) &&
        (!filter.sessionOnly || cookie.expiresMs === undefined),
    );
  }

  async set({ url, ...cookie }: Cookie & { readonly url: string }): Promise<void> {
    // Without a domain the cookie gets the bare host of the address, with no leading dot, and so
    // reaches that one host only.
    const held = { path: "/", ...cookie, domain: cookie.domain ?? new URL(url).hostname };
    // Domain, path and name together identify a cookie; setting the same three again replaces the
    // old one and reports a single change.
    this.held.set(`${held.domain} ${held.path} ${held.name}`, held);
    this.events.emit("changed", held, false);
  }

  async remove(url: string, name: string): Promise<void> {
    for (const [key, cookie] of this.held) {
      // Several cookies of one name can reach an address, through different domains or paths, and
      // all of them go. Deleting from a map while walking it is allowed.
      if (cookie.name !== name || !reaches(cookie, new URL(url))) continue;
      this.held.delete(key);
      this.events.emit("changed", cookie, true);
    }
  }

  onChanged(handler: CookieEvents["changed"]): Undo {
    return this.events.on("changed", handler);
  }

  clear(host: string): void {
    // Takes the cookies of the host and of the domains above it: clearing `shop.example.com` also
    // removes those of `.example.com`, while clearing `example.com` leaves those of
    // `shop.example.com`. No change is reported.
    for (const [key, cookie] of this.held) if (isBelow(host, bare(cookie.domain))) this.held.delete(key);
  }
}

const bare = (domain: string): string => domain.replace(/^\./, "");
/**
 * The added dot keeps to whole labels: `shop.example.com` is below `example.com`, but
 * `myexample.com` is not.
 */
const isBelow = (host: string, domain: string): boolean => host === domain || host.endsWith(`.${domain}`);
/**
 * A leading dot in the domain admits the hosts below it as well; without one the host must be the
 * same. A secure cookie needs an https address.
 */
const reaches = (cookie: Held, { hostname, pathname, protocol }: URL): boolean =>
  (cookie.domain.startsWith(".") ? isBelow(hostname, bare(cookie.domain)) : hostname === cookie.domain) &&
  pathname.startsWith(cookie.path) &&
  (!cookie.secure || protocol === "https:");

/** A download that the test brings to its end. */
class MemoryDownload implements Download {
  savePath = "";
  saveFilters: readonly FileFilter[] = [];
  private readonly events = new Events<{ interrupted: (state: DownloadState) => void; done: (state: DownloadState) => void }>();

  constructor(readonly url: string) {}

  setSavePath(path: string): void {
    this.savePath = path;
  }

  setSaveFilters(filters: readonly FileFilter[]): void {
    this.saveFilters = filters;
  }

  cancel(): void {
    this.end("cancelled");
  }

  on(name: "interrupted" | "done", handler: (state: DownloadState) => void): Undo {
    return this.events.on(name, handler);
  }

  end(state: DownloadState): void {
    // An interrupted download tells both events, first `interrupted` and then `done`; the other
    // states tell `done` alone.
    if (state === "interrupted") this.events.emit("interrupted", state);
    this.events.emit("done", state);
  }
}

type HeaderChange = { readonly hosts: readonly string[]; readonly change: Parameters<Session["onRequestHeaders"]>[1] };

export class MemorySession implements Session {
  readonly cookies = new MemoryCookies();
  readonly downloads: MemoryDownload[] = [];
  readonly requests: SessionRequest[] = [];
  proxy = { rules: "", bypass: "" };
  /** Plays the servers that `request` reaches. */
  server: (request: SessionRequest) => Promise<SessionResponse> = async ({ url }) => {
    throw new Error(`no server answers ${url}`);
  };
  /** What the shell would log in with at the company's proxy. */
  proxyLogin: Parameters<Session["onProxyLogin"]>[0] = async () => undefined;
  private agent = "Mozilla/5.0 (X11; Linux x86_64) Memory/1.0";
  /**
   * While null, page requests pass through to the network.
   */
  private answer: Parameters<Session["answerRequests"]>[0] = null;
  /**
   * Each registration is an object of its own, so registering the same change twice applies it
   * twice, and each undo removes just its own.
   */
  private readonly headerChanges = new Set<HeaderChange>();
  private readonly events = new Events<{ download: (download: Download) => void }>();

  async clearStorage({ origin, storages }: { readonly origin: string; readonly storages: readonly string[] }): Promise<void> {
    // Other kinds of storage are not kept here, so naming them has no effect.
    if (storages.includes("cookies")) this.cookies.clear(new URL(origin).hostname);
  }

  async userAgent(): Promise<string> {
    return this.agent;
  }

  async setUserAgent(text: string): Promise<void> {
    this.agent = text;
  }

  async request(request: SessionRequest): Promise<SessionResponse> {
    // Recorded before the server is asked, so requests that fail are listed too.
    this.requests.push(request);
    return this.server(request);
  }

  async setProxy(options: { readonly rules: string; readonly bypass: string }): Promise<void> {
    this.proxy = { ...options };
  }

  onProxyLogin(answer: Parameters<Session["onProxyLogin"]>[0]): Undo {
    this.proxyLogin = answer;
    return () => {
      // Resets only if this answer is still in force, so a late undo does not remove a newer one.
      if (this.proxyLogin === answer) this.proxyLogin = async () => undefined;
    };
  }

  async answerRequests(answer: Parameters<Session["answerRequests"]>[0]): Promise<void> {
    this.answer = answer;
  }

  onRequestHeaders(hosts: HeaderChange["hosts"], change: HeaderChange["change"]): Undo {
    const entry = { hosts, change };
    this.headerChanges.add(entry);
    return () => this.headerChanges.delete(entry);
  }

  onDownload(handler: (download: Download) => void): Undo {
    return this.events.on("download", handler);
  }

  /** What a page's request meets: an answer of the shell, or "pass" when it goes out. */
  async pageRequest(request: PageRequest): Promise<PageAnswer | "pass" | undefined> {
    // Undefined can come only from the shell's answer; without one registered the result is
    // "pass".
    return this.answer ? this.answer(request) : "pass";
  }

  /** The headers with which a page's request goes out. */
  headersOf(url: string, headers: Readonly<Record<string, string>>): Readonly<Record<string, string>> {
    // `host` includes a port that is not the default, so a rule for `example.com` does not apply
    // to `example.com:8080`.
    const { host } = new URL(url);
    const changes = [...this.headerChanges].filter(({ hosts }) => hosts.includes(host));
    // Changes apply in the order they were registered, each working on the headers left by the one
    // before.
    return changes.reduce((changed, { change }) => change(url, changed), headers);
  }

  /** What a page does when it meets a file to save. */
  startDownload(url: string): MemoryDownload {
    const download = new MemoryDownload(url);
    // Listed before the handlers are told, so the test finds the download even if one of them
    // throws.
    this.downloads.push(download);
    this.events.emit("download", download);
    return download;
  }
}

export class MemorySessions implements Sessions {
  readonly default = new MemorySession();
  trusted: Parameters<Sessions["trustCompany"]>[0] = null;
  forwardedOrigins: readonly string[] = [];
  readSignIn: () => Readonly<Record<string, string>> = () => ({});
  shownFolders: () => ShownFolders = () => ({ media: [], documents: [] });
  private readonly partitions = new Map<string, MemorySession>();

  named(partition: string): MemorySession {
    // Created at the first request for a name and kept from then on, so later calls get the same
    // cookies and handlers.
    const session = this.partitions.get(partition) ?? new MemorySession();
    this.partitions.set(partition, session);
    return session;
  }

  trustCompany(server: Parameters<Sessions["trustCompany"]>[0]): void {
    this.trusted = server;
  }

  showFiles(folders: () => ShownFolders): void {
    this.shownFolders = folders;
  }

  /**
   * The default is the reader in force at the call, so leaving it out changes the origins and
   * keeps the earlier reader.
   */
  forwardTo(origins: readonly string[], readSignIn = this.readSignIn): void {
    this.forwardedOrigins = origins;
    this.readSignIn = readSignIn;
  }
}
