import { setMaxListeners } from "node:events";
import {
  type Agent,
  type ClientRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  request as requestPlain,
} from "node:http";
import { request as requestSecure } from "node:https";
import { isIP, type LookupFunction } from "node:net";
import { Readable } from "node:stream";
import { TLSSocket } from "node:tls";
import { promisify } from "node:util";
import { Cleanup, type Undo } from "@/common/cleanup";

export type Request = {
  readonly method?: string;
  readonly headers?: OutgoingHttpHeaders;
  /** A stream is read as fast as it can be sent. A list, whose length the headers say, goes without being joined. */
  readonly body?: string | Uint8Array | readonly Uint8Array[] | AsyncIterable<Uint8Array>;
  /** For everything, to the last byte of the answer. */
  readonly timeoutMs?: number;
  /** For the time without a byte in either direction. */
  readonly silenceMs?: number;
  /** Where the server is, for a name that the network may not know. Its certificate has to be that of the name all the same. */
  readonly ipAddress?: string;
  /** Its reason is what the request, or the answer's body, then fails with. */
  readonly signal?: AbortSignal;
};

export type Way = {
  /** Without one, the request goes directly. */
  readonly agent?: Agent;
  /** The address of this machine from which it leaves. */
  readonly localAddress?: string;
};

/** Status and headers as they came. The connection is taken until the body is read to its end, or destroyed. */
export type Answer = {
  readonly status: number;
  readonly headers: IncomingHttpHeaders;
  readonly body: IncomingMessage;
};

/** What `readWhole` can unpack. */
export const packings = "gzip, deflate, br";

/** The longest body that is taken into memory unless a caller says otherwise. */
const mostBytesRead = 256 * 1024 * 1024;

/** One request, until its answer begins. Redirections are answers like others. */
export async function exchange(
  address: string | URL,
  { method, headers, ipAddress, ...talk }: Request,
  way: Way = {},
): Promise<Answer> {
  const url = new URL(address);
  const open = url.protocol === "https:" ? requestSecure : requestPlain;
  for (;;) {
    const outgoing = open(url, { ...way, method, headers, ...(ipAddress && { lookup: lookupOf(ipAddress) }) });
    try {
      return await converse(outgoing, talk);
    } catch (error) {
      // The server has closed the kept connection just before, or while this process was busy. Asking again does no harm.
      const isReading = (method ?? "GET") === "GET" && talk.body === undefined;
      const { code } = error as NodeJS.ErrnoException;
      if (!isReading || !outgoing.reusedSocket || (code !== "ECONNRESET" && code !== "EPIPE")) throw error;
    }
  }
}

const lookupOf =
  (address: string): LookupFunction =>
  (_host, { all }, tell) => {
    const family = isIP(address);
    if (all) tell(null, [{ address, family }]);
    else tell(null, address, family);
  };

/** The same with a request that was opened elsewhere and has sent nothing yet. */
export async function converse(
  outgoing: ClientRequest,
  talk: Omit<Request, "method" | "headers" | "ipAddress">,
): Promise<Answer> {
  const { body, timeoutMs, silenceMs, signal } = talk;
  const cleanup = new Cleanup();
  outgoing.once("close", () => cleanup.run());
  outgoing.setNoDelay(true); // on the way to a proxy, the end of a request would wait for the receipt of its beginning
  const isConnected = watchConnection(outgoing);
  return await new Promise((resolve, fail) => {
    const reject = (error: Error): void => fail(isConnected() && error !== signal?.reason ? asHeard(error) : error);
    let incoming: IncomingMessage | undefined;
    const stop = (error: Error): void => {
      (incoming ?? outgoing).destroy(error);
      reject(error); // a request that still waits for its connection says nothing itself
    };
    outgoing.on("error", reject);
    outgoing.once("response", (response) => {
      incoming = response.on("error", () => {}); // kept for whoever reads it later
      resolve({ status: response.statusCode ?? 0, headers: response.headers, body: response });
    });
    if (signal) cleanup.add(followSignal(signal, stop));
    if (timeoutMs) cleanup.add(limitTime(timeoutMs, () => stop(new TimeoutError(`timeout of ${timeoutMs}ms exceeded`))));
    if (silenceMs) cleanup.add(limitSilence(outgoing, silenceMs, stop));
    if (body === undefined || typeof body === "string" || body instanceof Uint8Array) outgoing.end(body);
    else if (isList(body)) {
      for (const part of body) outgoing.write(part);
      outgoing.end();
    } else {
      const source = Readable.from(body, { objectMode: false });
      cleanup.add(() => source.destroy());
      source.on("error", stop).pipe(outgoing); // a pipeline would throw away the answer that refuses the rest
      outgoing.once("response", (response) => response.once("end", () => outgoing.writableFinished || outgoing.destroy()));
    }
  });
}

function watchConnection(outgoing: ClientRequest): () => boolean {
  let isConnected = false;
  const note = (): void => void (isConnected = true);
  outgoing.once("socket", (socket) => {
    if (outgoing.reusedSocket) note();
    else if (socket instanceof TLSSocket) socket.once("secureConnect", note);
    else if (socket.connecting) socket.once("connect", note);
    else note();
  });
  return () => isConnected;
}

const asHeard = <Failure extends object>(error: Failure): Failure => Object.assign(error, { wasHeard: true });

/** Whether the connection was there when the request failed: then the server may have done what it was asked for. */
export const wasHeard = (error: unknown): boolean => ((error ?? {}) as { readonly wasHeard?: unknown }).wasHeard === true;

const isList = (body: object): body is readonly Uint8Array[] => Array.isArray(body);

export function followSignal(signal: AbortSignal, stop: (reason: Error) => void): Undo {
  const cancel = (): void => stop(signal.reason as Error);
  if (signal.aborted) cancel();
  setMaxListeners(0, signal); // one signal may end a thousand requests
  signal.addEventListener("abort", cancel, { once: true });
  return () => signal.removeEventListener("abort", cancel);
}

function limitTime(limitMs: number, end: () => void): Undo {
  const timer = setTimeout(end, limitMs);
  return () => clearTimeout(timer);
}

function limitSilence(outgoing: ClientRequest, limitMs: number, stop: (error: Error) => void): Undo {
  const cleanup = new Cleanup();
  const end = (): void => stop(new TimeoutError(`nothing was sent or received for ${limitMs}ms`));
  const undoWait = limitTime(limitMs, end); // a proxy may let a request wait for its connection
  cleanup.add(undoWait);
  let incoming: IncomingMessage | undefined;
  outgoing.once("response", (response) => (incoming = response));
  outgoing.once("socket", (socket) => {
    undoWait();
    const onTimeout = (): unknown => {
      const isReaderLate = incoming && incoming.readableLength >= incoming.readableHighWaterMark;
      return isReaderLate ? socket.setTimeout(limitMs) : end();
    };
    socket.setTimeout(limitMs).on("timeout", onTimeout);
    cleanup.add(() => socket.off("timeout", onTimeout));
  });
  return () => cleanup.run();
}

/** The whole body, unpacked. */
export async function readWhole({ headers, body }: Answer, mostBytes = mostBytesRead): Promise<Buffer> {
  const whole = await readBody(body, mostBytes);
  const packing = headers["content-encoding"] ?? "identity";
  if (packing === "identity" || whole.length === 0) return whole;
  const { brotliDecompress, unzip } = await import("node:zlib"); // late: the shell starts without it
  const limit = { maxOutputLength: mostBytes };
  return packing === "br" ? await promisify(brotliDecompress)(whole, limit) : await promisify(unzip)(whole, limit);
}

/** By its events: thousands of short answers come, and an iterator costs more than all else that is done with one. */
const readBody = (body: IncomingMessage, mostBytes: number): Promise<Buffer> =>
  new Promise((resolve, reject) => {
    if (body.destroyed) return reject(body.errored ?? new Error("the answer was given up"));
    const parts: Buffer[] = [];
    let length = 0;
    body.on("data", (part: Buffer) => {
      length += part.length;
      parts.push(part);
      if (length > mostBytes) body.destroy(new Error(`the answer is longer than ${mostBytes} bytes`));
    });
    return body.once("end", () => resolve(Buffer.concat(parts, length))).once("error", (error) => reject(asHeard(error)));
  });

/** Gives back the connection of an answer that nobody reads. */
export async function giveUp(body: AsyncIterable<unknown>): Promise<void> {
  try {
    for await (const _ of body) break; // which destroys the stream
  } catch {} // it broke off by itself
}

/** No connection, or one that broke off. A proxy's own failures have no code, and some name it in their text alone. */
const lostConnection =
  /\b(?:ECONN[A-Z]+|EHOST[A-Z]+|ENET[A-Z]+|ENOTFOUND|EAI_AGAIN|EPIPE|ETIMEDOUT)\b|Proxy connection timed out|proxy rejected connection/;

/** Whether the server could not be reached, which may pass by itself. It may have heard the request all the same. */
export function isUnreachable(error: unknown): boolean {
  const { code = "", message } = error as NodeJS.ErrnoException;
  return lostConnection.test(`${code} ${message}`);
}

class TimeoutError extends Error {
  override readonly name = "TimeoutError";
  readonly code = "ETIMEDOUT";
}
