/*
 * Decides what becomes of requests that the browser has paused: one class has the shell answer
 * them, the other sends them on with changed headers. Each first names the URL patterns to pause
 * at, then handles what arrives, and a handler that returns false leaves the request to the next
 * rule. Patterns are computed from the current fields, so after a change to these the browser
 * pauses at the new addresses only once `PausedRequests` has updated its targets.
 */
import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import type { Target } from "@/desktop/chromium/devTools";
import { ownOrigin } from "@/common/ownOrigin";
import type { PausedRequest, PauseRule } from "@/desktop/chromium/pausedRequests";
import type { PageAnswer, PageRequest, Session } from "@/desktop/types";

type Headers = Readonly<Record<string, string>>;
type Answer = Parameters<Session["answerRequests"]>[0];
type HeaderChange = { readonly hosts: readonly string[]; readonly change: (url: string, headers: Headers) => Headers };

export const allAddresses = ["http://*", "https://*"] as const;

/** Other rules stop requests, too. */
function matches(url: string, address: string): boolean {
  const [start = "", ...rest] = address.split("*");
  if (!url.startsWith(start)) return false;
  let from = start.length;
  for (const part of rest.slice(0, -1)) {
    const at = url.indexOf(part, from);
    if (at < 0) return false;
    from = at + part.length;
  }
  const end = rest.at(-1);
  // Without a star the whole URL must be equal. The length check keeps the end from overlapping
  // what has matched already: "ab*ba" refuses "aba", since 3 is less than 2 + 2.
  return end === undefined ? url.length === from : url.length >= from + end.length && url.endsWith(end);
}

/** Requests of a session's pages that the shell answers itself. */
export class AnsweredRequests implements PauseRule {
  answer: Answer = null;
  addresses: readonly string[] = allAddresses;

  patterns(): readonly Protocol.Fetch.RequestPattern[] {
    // In the browser's patterns `?` stands for one character and a backslash escapes, so both are
    // escaped to mean themselves, as in `matches`: "/a?b*" becomes "/a\?b*".
    return this.answer ? this.addresses.map((address) => ({ urlPattern: address.replace(/[?\\]/g, "\\$&") })) : [];
  }

  async handle(target: Target, paused: PausedRequest): Promise<boolean> {
    const request = toPageRequest(paused);
    if (!this.answer || !request || !this.addresses.some((address) => matches(request.url, address))) return false;
    const answer = await this.answer(request);
    // "pass" leaves the request to later rules, while an empty answer makes it fail in the page.
    if (answer === "pass") return false;
    const { requestId } = paused;
    if (answer) await target.send("Fetch.fulfillRequest", { requestId, ...toFulfilment(answer) });
    else await target.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    return true;
  }
}

/** Requests to a few hosts that go out with other headers than the browser gives them. */
export class ChangedHeaders implements PauseRule {
  private readonly changes = new Set<HeaderChange>();

  add(change: HeaderChange): Undo {
    this.changes.add(change);
    return () => this.changes.delete(change);
  }

  patterns(): readonly Protocol.Fetch.RequestPattern[] {
    const hosts = new Set([...this.changes].flatMap((change) => change.hosts));
    return [...hosts].flatMap((host) => [{ urlPattern: `http://${host}/*` }, { urlPattern: `https://${host}/*` }]);
  }

  async handle(target: Target, { requestId, request, responseStatusCode }: PausedRequest): Promise<boolean> {
    // A status code means that the server has answered, too late for request headers.
    if (responseStatusCode !== undefined) return false;
    // The list replaces all headers of the request, so each change must return those it keeps as
    // well. Later rules don't see this request, even if no change concerns its host.
    const headers = toEntries(this.apply(request.url, lowerCased(request.headers)));
    await target.send("Fetch.continueRequest", { requestId, headers });
    return true;
  }

  /** For requests of the shell as well. */
  apply(url: string, headers: Headers): Headers {
    const { host } = new URL(url);
    const changes = [...this.changes].filter(({ hosts }) => hosts.includes(host));
    // Changes run in the order they were added, each on the result of the one before.
    return changes.reduce((changed, { change }) => change(url, changed), headers);
  }
}

/** Nothing for what the shell can't answer: own pages, answers, and forms with a file from the disk, whose bytes don't reach us. */
function toPageRequest({ request, responseStatusCode, responseErrorReason }: PausedRequest): PageRequest | undefined {
  const entries = request.postDataEntries ?? [];
  const isIncomplete = request.hasPostData === true && (entries.length === 0 || entries.some(({ bytes }) => bytes === undefined));
  const isAnswer = responseStatusCode !== undefined || responseErrorReason !== undefined;
  if (isAnswer || isIncomplete || request.url.startsWith(`${ownOrigin}/`)) return undefined;
  const { url, method } = request;
  const uploadData = entries.map(({ bytes = "" }) => Buffer.from(bytes, "base64"));
  return { url, method, headers: lowerCased(request.headers), ...(uploadData.length > 0 ? { uploadData } : {}) };
}

/** The data counts as decoded, whatever the headers say. */
const encodingHeaders = new Set(["content-encoding", "content-length", "transfer-encoding"]);

function toFulfilment({ statusCode, headers, data }: PageAnswer): Omit<Protocol.Fetch.FulfillRequestRequest, "requestId"> {
  const kept = Object.entries(headers).filter(([name]) => !encodingHeaders.has(name.toLowerCase()));
  return {
    responseCode: statusCode,
    responseHeaders: toEntries(Object.fromEntries(kept)),
    body: Buffer.from(data).toString("base64"),
  };
}

/**
 * A list gives one entry per value, so two cookies under "set-cookie" stay separate headers.
 */
function toEntries(headers: Readonly<Record<string, string | readonly string[]>>): Protocol.Fetch.HeaderEntry[] {
  return Object.entries(headers).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })));
}

/**
 * Of names that differ only in case, the last value wins.
 */
function lowerCased(headers: Headers): Headers {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));
}
