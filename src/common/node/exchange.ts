import { setMaxListeners } from "node:events";
import {
  type Agent,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  request as requestPlain,
} from "node:http";
import { request as requestSecure } from "node:https";
import { Readable } from "node:stream";
import { promisify } from "node:util";
import { brotliDecompress, unzip } from "node:zlib";
import { Cleanup } from "@/common/cleanup";

export type Request = {
  readonly method?: string;
  readonly headers?: OutgoingHttpHeaders;
  /** A stream is read as fast as it can be sent. */
  readonly body?: string | Uint8Array | AsyncIterable<Uint8Array>;
  /** For everything, to the last byte of the answer. */
  readonly timeoutMs?: number;
  /** For the time without a byte in either direction. */
  readonly silenceMs?: number;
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
const unpack = promisify(unzip);
const unpackBrotli = promisify(brotliDecompress);

/** The longest body that is taken into memory unless a caller says otherwise. */
const mostBytesRead = 256 * 1024 * 1024;

/** One request, until its answer begins. Redirections are answers like others. */
export async function exchange(address: string | URL, request: Request, way: Way = {}): Promise<Answer> {
  const { method, headers, body, timeoutMs, silenceMs, signal } = request;
  signal?.throwIfAborted();
  const url = new URL(address);
  const open = url.protocol === "https:" ? requestSecure : requestPlain;
  const outgoing = open(url, { ...way, method, headers });
  const cleanup = new Cleanup();
  outgoing.once("close", () => cleanup.run());

  return await new Promise((resolve, reject) => {
    let incoming: IncomingMessage | undefined;
    const stop = (error: Error): void => {
      (incoming ?? outgoing).destroy(error);
      reject(error); // a request that still waits for its connection says nothing itself
    };
    if (timeoutMs) {
      const timer = setTimeout(() => stop(new TimeoutError(`timeout of ${timeoutMs}ms exceeded`)), timeoutMs);
      cleanup.add(() => clearTimeout(timer));
    }
    if (signal) {
      const cancel = (): void => stop(signal.reason as Error);
      setMaxListeners(0, signal); // one signal may end a thousand requests
      signal.addEventListener("abort", cancel, { once: true });
      cleanup.add(() => signal.removeEventListener("abort", cancel));
    }
    if (silenceMs) {
      const end = (): void => stop(new TimeoutError(`nothing was sent or received for ${silenceMs}ms`));
      const timer = setTimeout(end, silenceMs);
      cleanup.add(() => clearTimeout(timer));
      outgoing.once("socket", (socket) => {
        clearTimeout(timer);
        const onTimeout = (): unknown => {
          const isReaderLate = incoming && incoming.readableLength >= incoming.readableHighWaterMark;
          return isReaderLate ? socket.setTimeout(silenceMs) : end();
        };
        socket.setTimeout(silenceMs).on("timeout", onTimeout);
        cleanup.add(() => socket.off("timeout", onTimeout));
      });
    }
    outgoing.on("error", reject);
    outgoing.once("response", (response) => {
      incoming = response.on("error", () => {}); // kept for whoever reads it later
      resolve({ status: response.statusCode ?? 0, headers: response.headers, body: response });
    });
    if (body === undefined || typeof body === "string" || body instanceof Uint8Array) outgoing.end(body);
    else {
      const source = Readable.from(body, { objectMode: false });
      cleanup.add(() => source.destroy());
      source.on("error", stop).pipe(outgoing); // a pipeline would throw away the answer that refuses the rest
    }
  });
}

/** The whole body, unpacked. */
export async function readWhole({ headers, body }: Answer, mostBytes = mostBytesRead): Promise<Buffer> {
  const parts: Buffer[] = [];
  let length = 0;
  for await (const part of body as AsyncIterable<Buffer>) {
    length += part.length;
    if (length > mostBytes) throw new Error(`the answer is longer than ${mostBytes} bytes`);
    parts.push(part);
  }
  const whole = Buffer.concat(parts, length);
  const packing = headers["content-encoding"] ?? "identity";
  if (packing === "identity" || length === 0) return whole;
  const limit = { maxOutputLength: mostBytes };
  return packing === "br" ? await unpackBrotli(whole, limit) : await unpack(whole, limit);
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
