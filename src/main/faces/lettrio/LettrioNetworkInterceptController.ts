/*
 * Serves the parts of documents' pages from the disk when they are kept there, and otherwise
 * fetches them from the server and keeps those that qualify. The offline state's "change" event
 * switches the answering on and off for the whole session. While it is on, a request is mapped to
 * a cache path first, and then passes to the browser, is answered from the disk, or is fetched.
 * Reading, keeping, removing and cleaning go through the same OfflineFiles.
 */
import { promisify } from "node:util";
import { buffer } from "node:stream/consumers";
import { gunzip } from "node:zlib";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import { documentImages } from "@/common/packageFacts";
import { completePageMark, documentsPath } from "@/common/wire/documents";
import type { PageAnswer, PageRequest, Session, SessionResponse } from "@/desktop/types";
import { cachedPathOf, templateFolder } from "@/main/faces/lettrio/cachedPathOf";
import type { KeptAnswer, OfflineFiles } from "@/main/faces/lettrio/OfflineFiles";
import type { OfflineState } from "@/main/lib/OfflineState";

/**
 * "pass" leaves the request to the browser; undefined is what a failed fetch comes to.
 */
type Answer = PageAnswer | "pass" | undefined;

const longestMs = 40_000;
const mostBytes = 20 * 1024 ** 2;
const cleanAfterMs = 60_000;
/** The routing of developers' builds: another server, other pages. */
const routingCookie = "tol_lan_proxy";

/** Only these make the detour by the shell. */
const addresses = [
  ...["static/*", "scrivo/word*", "scrivo/excel*", "scrivo/getres*", "read_template*"].map((path) => `${documentsPath}/${path}`),
  "/*nimbraCache=true*",
].flatMap((path) => [`https://*${path}`, `http://*${path}`]);
const imageAddresses = [`https://*.${documentImages}/*`, `http://*.${documentImages}/*`];

type Needs = {
  /** Of the documents' windows. */
  readonly session: Pick<Session, "answerRequests" | "request" | "cookies">;
  readonly files: OfflineFiles;
  readonly offlineState: OfflineState;
  /** Who is signed in, and where. */
  readonly getMember: () => string | undefined;
  /** What was made ready of documents' pages is an old one. */
  readonly onTemplatesGone: () => void;
};

/** Has documents open fast, and without a network: answers what their pages are made of from the disk, once it has come by. */
export class LettrioNetworkInterceptController {
  private readonly log = new Logger("LettrioNetworkInterceptController");
  private cleaning?: NodeJS.Timeout;

  constructor(private readonly needs: Needs) {
    const { session, files, offlineState, onTemplatesGone } = needs;
    const follow = (isOn: boolean): void => {
      const answer = isOn ? (request: PageRequest) => this.answer(request) : null;
      session
        .answerRequests(answer, [...addresses, ...imageAddresses])
        .catch((error: unknown) => this.log.error("the cache of documents is not switched:", error));
    };
    offlineState.on("change", follow);
    // The event tells of changes alone, so a state that is already on has to be applied here.
    if (offlineState.docOfflineSwitchON) follow(true);
    const watched = DebugHost.getDebugConfigFlag() ? [routingCookie] : [];
    session.cookies.onChanged(({ name }) => {
      // Told once the folder is gone, so that pages made ready again are not built from the old
      // files.
      if (name === routingCookie) void files.remove(templateFolder).then(onTemplatesGone);
    }, watched);
    this.cleanLater();
  }

  private async answer(request: PageRequest): Promise<Answer> {
    const path = cachedPathOf(request.url, this.needs.getMember());
    // A kept answer is a whole body with status 200, so it can't stand in for a part of one, nor
    // for anything but a GET.
    if (request.method.toUpperCase() !== "GET" || "range" in request.headers || !path) return "pass";
    const kept = await this.needs.files.read(path);
    try {
      // Without the await a rejected fetch would leave the method past the catch below.
      if (!kept) return await this.fetch(request, path);
    } catch (error) {
      this.log.error(`handleInterceptBufferProtocol: ${path}`, error);
      return undefined;
    }
    this.cleanLater();
    // A template from the disk may be behind the server's. This answer doesn't wait for the newer
    // one, which replaces the file if it is worth keeping.
    if (isTemplate(path)) this.fetch(request, path).catch(() => {}); // for the next time
    return { statusCode: 200, headers: { "x-cache-from": "FileSystem", ...kept.headers }, data: kept.body };
  }

  /** What is no plain answer the browser asks for itself: it follows redirections, and keeps cookies. */
  private async fetch({ url, headers }: PageRequest, path: string): Promise<Answer> {
    const keep = this.needs.files.expect(path);
    const { "if-none-match": _tag, "if-modified-since": _time, ...asked } = headers; // there would be nothing to keep
    // gzip is the one packing that readAnswer can undo. It comes after the page's own headers and
    // so wins over a wish for another.
    const response = await this.needs.session.request({
      url,
      headers: { ...asked, "accept-encoding": "gzip" },
      timeoutMs: longestMs,
    });
    const answer = await readAnswer(response);
    // The browser then asks the same address again, so an answer that is turned down costs a
    // second request.
    if (!answer) return "pass";
    if (isWorthKeeping(path, answer)) keep(answer);
    return { statusCode: 200, headers: answer.headers, data: answer.body };
  }

  private cleanLater(): void {
    // Each answer from the disk sets the clock back: cleaning waits for 60 seconds without one.
    clearTimeout(this.cleaning);
    this.cleaning = setTimeout(() => void this.needs.files.clean(), cleanAfterMs);
    this.cleaning.unref();
  }
}

const isTemplate = (path: string): boolean => path.startsWith(templateFolder);

async function readAnswer({ statusCode, headers, body }: SessionResponse): Promise<KeptAnswer | undefined> {
  const bytes = await buffer(body);
  const { "content-encoding": packing, "content-length": length, "set-cookie": cookies } = headers;
  // Measured before unpacking, as content-length counts the packed bytes. Announced 1000 and
  // received 600 means a broken transfer, which must not be kept.
  const isWhole = length === undefined || Number(length) === bytes.length;
  const isReadable = packing === undefined || packing === "gzip" || packing === "identity";
  if (statusCode !== 200 || cookies || !isWhole || !isReadable) return undefined;
  return { headers: toShown(headers), body: packing === "gzip" ? await promisify(gunzip)(bytes) : bytes };
}

/** An answer of ours passes by the place where the browser's own ones are let into our frame. */
function toShown(headers: SessionResponse["headers"]): KeptAnswer["headers"] {
  // Encoding and length describe the packed bytes, while the body is handed on unpacked.
  const dropped = ["connection", "content-encoding", "content-length", "transfer-encoding", "x-frame-options"];
  const shown = Object.entries(headers).filter(([name, value]) => value !== undefined && !dropped.includes(name));
  const policy = "content-security-policy";
  // "default-src 'self'; frame-ancestors 'none'; img-src *" becomes "default-src 'self'; img-src
  // *". The match ends at a comma, too, since that is where the next policy in the same header
  // begins.
  const open = (value: string): string => value.replace(/(?:^|;)\s*frame-ancestors[^;,]*/gi, "");
  return Object.fromEntries(
    shown.map(([name, value = ""]) => [name, name === policy ? [value].flat().map(open).join(", ") : value]),
  );
}

function isWorthKeeping(path: string, { headers, body }: KeptAnswer): boolean {
  // Counts the unpacked body, which can be far larger than what was sent.
  if (body.length > mostBytes) return false;
  // For an editor's page the mark alone decides, whatever cache-control says: a page cut short
  // would otherwise come back at each opening.
  if (/(?:word|excel)_desktop\.html$/.test(path)) return body.includes(completePageMark);
  const control = String(headers["cache-control"] ?? "");
  // Other pages are kept without asking cache-control. A script needs it: "max-age=600" is kept,
  // "max-age=600, no-store" is not.
  return path.endsWith(".html") || (/max-age/i.test(control) && !/no-store/i.test(control));
}
