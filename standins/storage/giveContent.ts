/*
 * Serves one content to whoever brings the cookie granted for exactly its store id. The request is
 * checked first, then a misdeed may replace the answer, swap the content or shorten the range, and
 * only then are the headers worked out, so that they agree with the bytes meant to be sent. The
 * body is a generator: nothing is read from disk before somebody consumes it, and a failure to
 * read shows up only then.
 */
import { stat } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import type { Misdeed } from "../faults";
import { grownContent, pathOf, readPlain, readStored, type Content } from "./content";
import { readGrant, ticketCookie } from "./grants";
import { misbehave, StorageRefusal, type Reply } from "./reply";
import type { FindMisdeed, StorageOptions } from "./storageServer";

/** Answers a download: whole or a range of it, as it is stored or, with "decrypt=1", plain. */
export async function giveContent(
  request: IncomingMessage,
  findMisdeed: FindMisdeed,
  { folder, grantKey }: Pick<StorageOptions, "folder" | "grantKey">,
): Promise<Reply> {
  const { pathname, searchParams } = new URL(request.url ?? "/", "http://storage");
  const storeId = decodeURIComponent(pathname.replace(/^\/storage\//, ""));
  const range = request.headers.range ?? "";
  const isPlain = searchParams.get("decrypt") === "1";
  const sent = { storeId, range, ...(isPlain && { decrypt: true }) };
  if (request.method !== "GET") throw new StorageRefusal(405, "contents are only read here", sent);
  const cookie = new RegExp(`(?:^|; ?)${ticketCookie}=([^;]*)`).exec(request.headers.cookie ?? "")?.[1] ?? "";
  const granted = readGrant("download", Buffer.from(cookie, "base64url"), grantKey);
  if (granted?.storeId !== storeId) throw new StorageRefusal(403, "the cookie of this download is missing", sent);
  const misdeed = await findMisdeed(granted.sha);
  const stop = stopOf(misdeed);
  // "cut" and "silence" must not reach misbehave, which would stop them before the first byte;
  // here they keep their real headers and part of the body.
  const failed = stop ? undefined : misbehave(misdeed, sent);
  if (failed) return failed;

  // Swapped only after the cookie was checked, because the cookie is for the content that was
  // asked for, not for the stale one.
  const content = misdeed?.kind === "stale" ? await contentAt(folder, misdeed.storeId, granted) : granted;
  const total = isPlain ? content.sizeBytes : content.storedBytes;
  const ranged = readRange(range, total);
  const [from, asked] = ranged ?? [0, total];
  // Without a range an empty content is a normal answer of 0 bytes; with one, even "bytes=0-" is
  // refused, as 0 is already its end.
  if (ranged && from >= asked) throw new StorageRefusal(416, `there are ${total} bytes`, sent);
  // For "bytes=100-299" asked is 300 and to becomes 200: bytes 100 to 199, with headers that say
  // so.
  const to = misdeed?.kind === "half" ? Math.ceil((from + asked) / 2) : asked;
  const name = searchParams.get("filename") ?? searchParams.get("fname") ?? storeId;
  const headers = {
    "content-type": "application/octet-stream",
    "content-length": to - from,
    "content-disposition": `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
    "accept-ranges": "bytes",
    ...(ranged && { "content-range": `bytes ${from}-${to - 1}/${total}` }),
  };
  const status = ranged ? 206 : 200;
  const reply = { status, headers, answer: String(status), sent };
  if (misdeed?.kind === "page") return { ...reply, status: misdeed.status ?? status, body: errorPage(to - from), answer: "page" };
  const body = (isPlain ? readPlain : readStored)(folder, content, from, to);
  return stop ? { ...reply, body, stop, answer: `${stop.kind} after ${stop.afterBytes}` } : { ...reply, body };
}

function stopOf(misdeed: Misdeed | undefined): Reply["stop"] {
  if (misdeed?.kind === "lost") return { kind: "cut", afterBytes: 0 };
  if (misdeed?.kind !== "cut" && misdeed?.kind !== "silence") return undefined;
  return { kind: misdeed.kind, afterBytes: misdeed.afterBytes ?? 0 };
}

/** From the first byte to the one after the last; nothing without a range, or with one of another form. */
function readRange(header: string, total: number): [number, number] | undefined {
  // A range of the last bytes, such as "bytes=-5", does not match and gets the whole content.
  const [, from, last] = /^bytes=(\d+)-(\d*)$/.exec(header) ?? [];
  return from === undefined ? undefined : [Number(from), last ? Math.min(total, Number(last) + 1) : total];
}

/** Nobody has asked for that one: its key is not known. */
async function contentAt(folder: string, storeId: string, { sizeBytes }: Content): Promise<Content> {
  const stored = await stat(pathOf(folder, storeId)).catch(() => undefined);
  // Any md5 that is not empty keeps isGrown from holding, so the bytes come from the file. Without
  // a file the content is a grown one, of the granted size.
  return stored ? { ...grownContent(storeId, stored.size), md5: "stored" } : grownContent(storeId, sizeBytes);
}

function* errorPage(length: number): Generator<Buffer> {
  const page = Buffer.from("<html><body><h1>502 Bad Gateway</h1></body></html>\n".repeat(1_000));
  for (let left = length; left > 0; left -= page.length) yield page.subarray(0, left);
}
