import { randomBytes, timingSafeEqual } from "node:crypto";
import { createReadStream } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { extname, join, normalize } from "node:path";
import { pipeline } from "node:stream/promises";
import { text } from "node:stream/consumers";
import { liesBelow } from "@/common/node/liesBelow";
import { closeAtOnce, listenOnLoopback } from "@/desktop/loopbackServer";
import { ownOrigin } from "@/common/ownOrigin";
import type { SessionRequest, SessionResponse, ShownFolders } from "@/desktop/types";

const ownHost = new URL(ownOrigin).host;

/**
 * Where a browser process starts. No document comes from there, so the first page stays empty, and the first window's page loads
 * in it without the detour over another document and its process.
 */
export const anchorAddress = `${ownOrigin}/_anchor`;

/** Leads a page to that address. The server opens a page of ours only where we are named as the sender. */
export const navigationTo = (url: string): { readonly url: string; readonly referrer?: string } =>
  url.startsWith(`${ownOrigin}/`) ? { url, referrer: `${ownOrigin}/` } : { url };

const pictureTypes: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".ico": "image/x-icon",
  ".svg": "image/svg+xml",
};

/** Of what the browser can play. It looks into the file itself, and goes by the kind alone. */
const mediaTypes: Readonly<Record<string, string>> = {
  ...pictureTypes,
  ...Object.fromEntries([".mp4", ".m4v", ".mov", ".3gp"].map((suffix) => [suffix, "video/mp4"])),
  ...Object.fromEntries([".webm", ".mkv"].map((suffix) => [suffix, "video/webm"])),
  ".mp3": "audio/mpeg",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".wav": "audio/wav",
  ".flac": "audio/flac",
  ".ogg": "audio/ogg",
};

const pageFileTypes: Readonly<Record<string, string>> = {
  ...pictureTypes,
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".wasm": "application/wasm",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".mp3": "audio/mpeg",
  ".mp4": "video/mp4",
};

/** What comes from outside may be shown and read, but is never a page of ours, even when someone opens its address. */
const foreign = { "content-security-policy": "sandbox", "x-content-type-options": "nosniff" };

/** Only scripts of the build run in our pages: a handler or an address in markup that slips in stays dead. They may compile WebAssembly. */
const ownPolicy = { "content-security-policy": "script-src 'self' 'wasm-unsafe-eval'; object-src 'none'; base-uri 'none'" };

/** A document's page needs its scripts. It runs without an origin, so it reaches neither our pages nor what they may ask for. */
const foreignPage = { ...foreign, "content-security-policy": "sandbox allow-scripts" };

const forwardedRequestHeaders = ["content-type", "content-length", "accept", "range", "data-md5"];
const droppedAnswerHeaders = new Set(["set-cookie", "connection", "keep-alive", "transfer-encoding", ...Object.keys(foreign)]);

const pageFile = /^([\w-]+)\.(html|js|css)$/;

/** A window page is asked for by its plain name, and lies in a folder of that name. */
export const findPageFile = (pagesFolder: string, file: string): string | undefined => {
  const [, page] = pageFile.exec(file) ?? [];
  return page && join(pagesFolder, "pages", page, file);
};

/** Text in, text out: the bridge knows what they mean. */
export type BlockingCall = (body: string) => Promise<string>;

type OwnPagesOptions = {
  /** The built pages. */
  readonly pagesFolder: string;
  /** Asks a server in the name of the default session. */
  readonly request: (request: SessionRequest) => Promise<SessionResponse>;
  readonly reportFault: (error: unknown) => void;
};

/** The server of the program's own pages on 127.0.0.1. Only browser processes of ours hold the cookie that opens it. */
export class OwnPages {
  /** Set in every browser process before its first page loads. */
  readonly guard = { name: "guard", value: randomBytes(24).toString("base64url") } as const;
  blockingCall: BlockingCall | undefined;
  shownFolders: () => ShownFolders = () => ({ media: [], documents: [] });
  /** By their hosts. */
  forwardedOrigins: ReadonlyMap<string, string> = new Map();
  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch((error: unknown) => {
      if (response.destroyed) return; // the page no longer waits
      this.options.reportFault(error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });

  constructor(private readonly options: OwnPagesOptions) {}

  listen(): Promise<number> {
    return listenOnLoopback(this.server);
  }

  close(): void {
    closeAtOnce(this.server);
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.url === new URL(anchorAddress).pathname) return refuse(response, 204);
    if (!this.isFromOwnPage(request)) return refuse(response, 403);
    if (!isSentByUs(request)) return refuse(response, 403);
    const { pathname, search } = new URL(request.url ?? "/", ownOrigin);
    const [, area, rest = ""] = /^\/(_local|~|_sync)(\/.*)?$/.exec(pathname) ?? [];
    if (area && !isForReading(request)) return refuse(response, 403);
    if (area === "~") return this.forward(rest, search, request, response);
    if (area === "_sync") return this.answerBlocked(request, response);
    const path = decoded(area ? rest : pathname);
    if (path === undefined) return refuse(response, 400);
    return area ? this.sendLocalFile(path, request, response) : this.sendPageFile(path, request, response);
  }

  private isFromOwnPage(request: IncomingMessage): boolean {
    if (request.headers.host !== ownHost) return false;
    const wanted = Buffer.from(`${this.guard.name}=${this.guard.value}`);
    return (request.headers.cookie ?? "").split("; ").some((cookie) => {
      const given = Buffer.from(cookie);
      return given.length === wanted.length && timingSafeEqual(given, wanted);
    });
  }

  private async answerBlocked(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.blockingCall) return refuse(response, 404);
    response.end(await this.blockingCall(await text(request)));
  }

  private async sendPageFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pagesFolder } = this.options;
    const file = findPageFile(pagesFolder, path.slice(1)) ?? join(pagesFolder, normalize(path));
    const type = pageFileTypes[extname(file)] ?? "application/octet-stream";
    // The build writes a hash into the name of everything below "assets".
    const caching = path.startsWith("/assets/") ? "max-age=31536000, immutable" : "no-cache";
    await sendFile(file, { "content-type": type, "cache-control": caching, ...ownPolicy }, request, response);
  }

  private async sendLocalFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = await realpath(path).catch(() => undefined);
    if (!file) return refuse(response, 404);
    const { media, documents } = this.shownFolders();
    const suffix = extname(file).toLowerCase();
    const type = mediaTypes[suffix];
    // The browser need not keep a second copy of a whole film.
    const caching = { "cache-control": type?.startsWith("image/") ? "no-cache" : "no-store" };
    if (type && (await liesInOne(media, file)))
      return sendFile(file, { "content-type": type, ...caching, ...foreign }, request, response);
    if (suffix === ".html" && (await liesInOne(documents, file)))
      return sendFile(file, { "content-type": "text/html; charset=utf-8", ...caching, ...foreignPage }, request, response);
    return refuse(response, 404);
  }

  /** "/<host>/…": own pages reach the company's servers as if they were of one origin. */
  private async forward(rest: string, search: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, host = "", path = "/"] = /^\/([^/]+)(\/.*)?$/.exec(rest) ?? [];
    const origin = this.forwardedOrigins.get(host);
    if (origin === undefined) return refuse(response, 403);
    const url = `${origin}${path}${search}`;
    const aborting = new AbortController();
    response.once("close", () => aborting.abort());
    const hasBody = request.headers["content-length"] !== undefined || request.headers["transfer-encoding"] !== undefined;
    const answer = await this.options
      .request({
        url,
        method: request.method ?? "GET",
        headers: pick(request.headers, forwardedRequestHeaders),
        signal: aborting.signal,
        ...(hasBody ? { body: request } : {}),
      })
      .catch(() => undefined);
    if (!answer) return refuse(response, 502);
    const kept = Object.entries(answer.headers).filter(([name]) => !droppedAnswerHeaders.has(name));
    const location = answer.headers["location"];
    const moved = typeof location === "string" ? { location: this.ownAddress(new URL(location, url)) } : {};
    // The browser would keep what a server says nothing about on the disk, also what a member may only look at.
    response.writeHead(answer.statusCode, { "cache-control": "no-store", ...Object.fromEntries(kept), ...moved, ...foreign });
    return pipeline(answer.body, response);
  }

  /** Where a page finds what a forwarded server has moved. */
  private ownAddress(url: URL): string {
    const isForwarded = this.forwardedOrigins.get(url.host) === url.origin;
    return isForwarded ? `/~/${url.host}${url.pathname}${url.search}` : url.href;
  }
}

/** Pages of ours never open because a stranger says so, such as by a redirect from the address that a window was opened with. */
function isSentByUs({ headers }: IncomingMessage): boolean {
  const { "sec-fetch-mode": mode, "sec-fetch-site": site, referer = "" } = headers;
  return mode !== "navigate" || (site !== "cross-site" && referer.startsWith(`${ownOrigin}/`));
}

/**
 * Asked by a page of ours to show it or read it. What comes from outside never runs in our pages, though it seems to be of one
 * origin with them, and no stranger's redirect makes one of them ask.
 */
function isForReading({ headers }: IncomingMessage): boolean {
  const use = headers["sec-fetch-dest"];
  return headers["sec-fetch-site"] === "same-origin" && typeof use === "string" && !/script|worker|worklet|xslt/.test(use);
}

async function sendFile(
  file: string,
  headers: Readonly<Record<string, string>>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const found = await stat(file).catch(() => undefined);
  if (!found?.isFile()) return refuse(response, 404);
  const etag = `"${found.mtimeMs}-${found.size}"`;
  const known = { ...headers, etag, "accept-ranges": "bytes" };
  if (request.headers["if-none-match"] === etag) {
    response.writeHead(304, known).end();
    return;
  }
  const { range, "if-range": rangeOf = etag } = request.headers;
  const part = rangeOf === etag ? readRange(range, found.size) : undefined;
  if (!part) {
    response.writeHead(200, { ...known, "content-length": found.size });
    return pipeline(createReadStream(file), response);
  }
  const { start, end } = part;
  if (start > end) {
    response.writeHead(416, { ...known, "content-range": `bytes */${found.size}` }).end();
    return;
  }
  response.writeHead(206, {
    ...known,
    "content-length": end - start + 1,
    "content-range": `bytes ${start}-${end}/${found.size}`,
  });
  return pipeline(createReadStream(file, part), response);
}

/** From the first byte to the last one. Several parts at once are more than a browser asks for: it gets the whole. */
function readRange(range: string | undefined, size: number): { readonly start: number; readonly end: number } | undefined {
  const [, from = "", to = ""] = /^bytes=(\d*)-(\d*)$/.exec(range ?? "") ?? [];
  if (from === "" && to === "") return undefined;
  if (from === "") return { start: Math.max(0, size - Number(to)), end: size - 1 };
  return { start: Number(from), end: Math.min(size - 1, to === "" ? Infinity : Number(to)) };
}

const liesInOne = async (folders: readonly string[], file: string): Promise<boolean> =>
  (await Promise.all(folders.map((folder) => liesBelow(folder, file).catch(() => false)))).includes(true);

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status).end();
}

function decoded(path: string): string | undefined {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}

function pick(headers: IncomingMessage["headers"], names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (typeof headers[name] === "string" ? [[name, headers[name]]] : [])));
}
