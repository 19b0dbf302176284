import type { SessionFields } from "@/common/contract/account";
import { sessionCookies } from "@/common/wire/driveService";

/** Preferences of the shell that lie beside its cookies and are none of the server's business, or secrets for later. */
const notSent = new Set(
  [
    "lettrioMainWindowBounds mainWindowBounds corpId vid vl_uin_pwd nimbra_pwd deviceId launch_success",
    "NimbraCacheLangUserAgent pref_migrate forbidAutoRun forbidAutoRunTime hadTryToForceUpdateVersion",
    "hotUpdateDownloadSuccess debugIsStandalongLogin",
  ].flatMap((names) => names.split(" ")),
);

/** One value that can't stand in a header would fail every request. */
const canBeSent = (name: string, value: string): boolean =>
  !name.startsWith("client_") &&
  !notSent.has(name) &&
  /^[\x21-\x3a\x3c-\x7e]+$/.test(name) &&
  /^[\x20-\x3a\x3c-\x7e]*$/.test(value);

/** The cookie header of a request: what the shell keeps for the server, and over it the session as it is now. */
export function writeCookies(kept: Readonly<Record<string, string | number | boolean>>, session: SessionFields): string {
  const cookies = {
    ...kept,
    nimbra_sid: session.vlSid,
    nimbra_uin: session.nimbraUin,
    nimbra_skey: session.vlSkey,
    vl_hxticket: session.vlHxticket,
    nimbra_ticket: session.vlDataTicket,
    scrivo_skey: session.vlSkey,
  };
  return Object.entries(cookies)
    .filter(([name, value]) => canBeSent(name, String(value)))
    .map(([name, value]) => `${name}=${value}`)
    .join(";");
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
