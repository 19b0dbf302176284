import type { SessionFields } from "@/common/contract/account";
import { sessionCookies, signInCookies } from "@/common/wire/session";

type Cookies = Readonly<Record<string, string | number | boolean>>;

/** Preferences of the shell that lie beside its cookies and are none of the server's business, or secrets for later. */
const notSent = new Set(
  [
    "lettrioMainWindowBounds lettrioMainFormWindowBounds blackboardMainWindowBounds mainWindowBounds",
    "corpId vid vl_uin_pwd nimbra_pwd deviceId launch_success",
    "NimbraCacheLangUserAgent pref_migrate forbidAutoRun forbidAutoRunTime hadTryToForceUpdateVersion",
    "hotUpdateDownloadSuccess debugIsStandalongLogin lettrio_open_counts",
  ].flatMap((names) => names.split(" ")),
);

/** Lead the requests of developers' builds to a test server. */
const routingCookies = new Set(["tol_lan_proxy", "tol_lan_id", "tollan_passToken", "tol_lan_tag"]);

/** One value that can't stand in a header would fail every request. */
const canBeSent = (name: string, value: string): boolean =>
  !name.startsWith("client_") &&
  !notSent.has(name) &&
  /^[\x21-\x3a\x3c-\x7e]+$/.test(name) &&
  /^[\x20-\x3a\x3c-\x7e]*$/.test(value);

const write = (cookies: Cookies): string =>
  Object.entries(cookies)
    .filter(([name, value]) => canBeSent(name, String(value)))
    .map(([name, value]) => `${name}=${value}`)
    .join(";");

/** The cookie header that says who asks, and no more. */
export const writeSessionCookies = (session: SessionFields): string => write(signInCookies(session));

/** The cookie header of a posted form: what the shell keeps for the server, then the session as it is now. */
export const writeFormCookies = (kept: string, session: SessionFields): string => {
  const own = write({ ...signInCookies(session), scrivo_skey: session.vlSkey });
  return kept ? `${kept};${own}` : own;
};

const ownNames = new Set(["nimbra_sid", "nimbra_uin", "nimbra_skey", "vl_hxticket", "nimbra_ticket", "scrivo_skey"]);

/** For `writeFormCookies`, which adds the session: that of the shell may be an older one. */
export const writeKeptCookies = (kept: Cookies): string =>
  write(Object.fromEntries(Object.entries(kept).filter(([name]) => !ownNames.has(name))));

/** Without the test server's own list of cookies, or with none in it, a request goes the usual way. */
export function route(kept: Cookies, ofTestServer: ReadonlyArray<{ readonly name: string; readonly value: string }>): Cookies {
  const routing = ofTestServer.filter(({ name }) => /tol_lan_|tollan_/.test(name)).map(({ name, value }) => [name, value]);
  const added = Object.fromEntries(routing) as Record<string, string>;
  if (added["tol_lan_proxy"]) return { ...kept, ...added };
  if (!("tol_lan_proxy" in kept)) return kept;
  return Object.fromEntries(Object.entries(kept).filter(([name]) => !routingCookies.has(name)));
}

/** The session fields among the "Set-Cookie" lines of a reply. */
export function readSessionCookies(lines: readonly string[]): Partial<Omit<SessionFields, "corpId" | "vid">> {
  const fields: Record<string, string> = {};
  for (const line of lines) {
    const [, name = "", value = ""] = /^\s*([^=;]+?)\s*=\s*([^;]*?)\s*(?:;|$)/.exec(line) ?? [];
    if (Object.hasOwn(sessionCookies, name)) fields[sessionCookies[name as keyof typeof sessionCookies]] = value;
  }
  return fields;
}
