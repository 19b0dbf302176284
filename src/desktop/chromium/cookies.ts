import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { ownOrigin } from "@/common/ownOrigin";
import type { BrowserProcess } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import type { Cookie, CookieFilter, Cookies } from "@/desktop/types";

const compareEveryMs = 2_000;
const ownHost = new URL(ownOrigin).hostname;

/** The cookies of one session's browser process, read and written through its anchor. */
export class BrowserCookies implements Cookies {
  private readonly events = new Events<{ changed: (cookie: Cookie, removed: boolean) => void }>();
  private readonly watched: string[] = [];
  private seen: ReadonlyMap<string, Cookie> | undefined;
  private running: Target | undefined;

  constructor(
    private readonly browser: () => Promise<BrowserProcess>,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  async get({ url, name, domain, sessionOnly }: CookieFilter): Promise<readonly Cookie[]> {
    const { anchor } = await this.browser();
    const { cookies } = await (url ? anchor.send("Network.getCookies", { urls: [url] }) : anchor.send("Storage.getCookies"));
    const suffix = domain === undefined ? "" : `.${domain.replace(/^\./, "")}`;
    return cookies
      .filter((cookie) => name === undefined || cookie.name === name)
      .filter((cookie) => `.${cookie.domain}`.endsWith(suffix))
      .filter((cookie) => !sessionOnly || cookie.session)
      .map(toCookie);
  }

  /** What a request to that address carries. */
  async headerFor(url: string): Promise<string> {
    const cookies = await this.get({ url });
    return cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
  }

  async set(cookie: Cookie & { readonly url: string }): Promise<void> {
    const { expiresMs, ...parameters } = cookie;
    const { anchor } = await this.browser();
    const expires = expiresMs === undefined ? {} : { expires: expiresMs / 1000 };
    await anchor.send("Network.setCookie", { ...parameters, ...expires });
    await this.report(cookie, false);
  }

  async remove(url: string, name: string): Promise<void> {
    const removed = await this.get({ url, name });
    await (await this.browser()).anchor.send("Network.deleteCookies", { url, name });
    for (const cookie of removed) await this.report(cookie, true);
  }

  onChanged(handler: (cookie: Cookie, removed: boolean) => void, watched: readonly string[] = []): Undo {
    this.watched.push(...watched);
    void this.compare();
    return this.events.on("changed", handler);
  }

  /** Chromium tells of no change: while it runs, the watched names are compared from time to time. */
  async follow(browser: Target): Promise<void> {
    if (!this.running) await removeLeftOver(browser);
    this.running = browser;
    this.seen = undefined; // what a new process holds at its start is no change
    const timer = setInterval(() => void this.compare(), compareEveryMs);
    browser.onDetached(() => clearInterval(timer));
    await this.compare();
  }

  private async report(cookie: Cookie, removed: boolean): Promise<void> {
    if (this.watched.includes(cookie.name)) await this.compare();
    else this.events.emit("changed", cookie, removed);
  }

  private async compare(): Promise<void> {
    const { running, watched } = this;
    if (!running || watched.length === 0) return;
    try {
      const { cookies } = await running.send("Storage.getCookies");
      const found = new Map(
        cookies.filter(({ name }) => watched.includes(name)).map((cookie) => [keyOf(cookie), toCookie(cookie)]),
      );
      const before = this.seen ?? found;
      this.seen = found;
      for (const [key, cookie] of before) if (!found.has(key)) this.events.emit("changed", cookie, true);
      for (const [key, cookie] of found) if (before.get(key)?.value !== cookie.value) this.events.emit("changed", cookie, false);
    } catch (error) {
      if (!running.isDetached()) this.reportFault(error);
    }
  }
}

/** After a hard end the cookies of that run's session may still be there. */
async function removeLeftOver(browser: Target): Promise<void> {
  const { cookies } = await browser.send("Storage.getCookies");
  const leftOver = cookies.filter(({ session, domain }) => session && domain !== ownHost); // the guard of own pages is new
  if (leftOver.length === 0) return;
  const ended = leftOver.map((cookie) => ({ ...cookieFor(cookie), expires: 1 }));
  await browser.send("Storage.setCookies", { cookies: ended });
}

/** What writes the same cookie again. Only one for a whole domain names it. */
export function cookieFor(cookie: Protocol.Network.Cookie): Protocol.Network.CookieParam & { readonly url: string } {
  const { name, value, domain, path, secure, httpOnly, session, expires } = cookie;
  const url = `${secure ? "https" : "http"}://${domain.replace(/^\./, "")}${path}`;
  const lasting = session ? {} : { expires };
  return { url, name, value, path, secure, httpOnly, ...lasting, ...(domain.startsWith(".") ? { domain } : {}) };
}

const keyOf = (cookie: Protocol.Network.Cookie): string => `${cookie.domain} ${cookie.path} ${cookie.name}`;

function toCookie({ name, value, domain, path, secure, httpOnly, session, expires }: Protocol.Network.Cookie): Cookie {
  return { name, value, domain, path, secure, httpOnly, ...(session ? {} : { expiresMs: expires * 1000 }) };
}
