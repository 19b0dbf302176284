import { createHash } from "node:crypto";
import { link, mkdir, open, stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { genCARGONResponse, parseCARGONRequest } from "@/common/wire/cargonConverter";
import { listenOnLoopback } from "../listenOnLoopback";
import type { SeenRequest } from "../journal";
import { pathOf, readPlain, readStored, type Content } from "./content";
import { readGrant } from "./grants";

export type SeenAtStorage = Pick<SeenRequest, "name" | "sent" | "answer" | "refusal">;

type Reply = {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string | number>>;
  readonly body?: Uint8Array | AsyncIterable<Uint8Array>;
  /** For the record. */
  readonly answer: string;
  readonly sent: object;
};

/** "User-ReturnCode" of a refusal. */
const isLocked = -89_110;
const wrongDigest = -89_111;

class StorageRefusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly sent: object = {},
    readonly code?: number,
  ) {
    super(message);
  }
}

/** Takes blocks at "/cargon_handler/" and gives contents at "/storage/<store id>". */
export class StorageServer {
  private readonly server: Server;
  private readonly locked = new Set<string>();

  constructor(
    private readonly folder: string,
    private readonly grantKey: string,
    private readonly options: {
      readonly note: (request: SeenAtStorage) => void;
      /** So much of a content has arrived. */
      readonly onGrown: (content: Content, heldBytes: number) => void;
    },
  ) {
    this.server = createServer((request, response) => {
      this.handle(request, response).catch((error: unknown) => {
        if (!response.destroyed) console.error("storage stand-in:", error);
        response.destroy();
      });
    });
  }

  async listen(fromPort: number): Promise<number> {
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    return listenOnLoopback(this.server, fromPort);
  }

  /** Even an empty one is there only after its empty block. */
  async isComplete({ storeId, storedBytes }: Content): Promise<boolean> {
    const found = await stat(pathOf(this.folder, storeId)).catch(() => undefined);
    return found?.size === storedBytes;
  }

  /** Gives a complete content a second id; answers whether there is one. */
  async share(content: Content, newId: string): Promise<boolean> {
    if (!(await this.isComplete(content))) return false;
    await link(pathOf(this.folder, content.storeId), pathOf(this.folder, newId));
    return true;
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? "/", "http://storage");
    const name = pathname === "/cargon_handler/" ? "cargon_handler" : "download";
    let reply: Reply;
    let refusal = "";
    try {
      reply = name === "download" ? await this.give(request) : await this.take(request);
    } catch (error) {
      if (!(error instanceof StorageRefusal)) throw error;
      const { status, message, sent, code } = error;
      refusal = message;
      reply = { status, headers: code ? { "User-ReturnCode": code } : {}, answer: String(code ?? `status ${status}`), sent };
    }
    this.options.note({ name, sent: reply.sent, answer: reply.answer, refusal });
    response.writeHead(reply.status, reply.headers);
    if (reply.body === undefined || reply.body instanceof Uint8Array) response.end(reply.body);
    else await pipeline(Readable.from(reply.body), response).catch(() => {}); // the client has left
  }

  private async take(request: IncomingMessage): Promise<Reply> {
    const message = await buffer(request);
    let block: ReturnType<typeof parseCARGONRequest>;
    try {
      block = parseCARGONRequest(message);
    } catch (error) {
      throw new StorageRefusal(400, `not understood: ${String(error)}`);
    }
    const { fileKey, sha, fileSize, offset, data } = block;
    const content = readGrant("upload", Buffer.from(fileKey, "hex"), this.grantKey);
    if (!content) throw new StorageRefusal(403, "nobody has registered a file with this key", { offset });
    const { storeId, storedBytes } = content;
    const sent = { storeId, offset, length: data.length, fileSize };
    if (sha !== content.sha || fileSize !== storedBytes)
      throw new StorageRefusal(403, "the file was registered with another digest or size", sent);
    if (offset + data.length > storedBytes || (data.length === 0 && storedBytes > 0))
      throw new StorageRefusal(400, "the block is empty or lies beyond the file's end", sent);
    if (createHash("md5").update(data).digest("hex") !== request.headers["data-md5"])
      throw new StorageRefusal(400, '"DATA-MD5" is not the digest of the block', sent, wrongDigest);
    if (this.locked.has(storeId)) throw new StorageRefusal(400, "another block of the file is on its way", sent, isLocked);
    this.locked.add(storeId);
    try {
      const held = await this.append(storeId, offset, data);
      this.options.onGrown(content, held);
      const end = held === storedBytes;
      const body = genCARGONResponse({ end, nextOffset: end ? 0 : held });
      return { status: 200, body, answer: end ? "complete" : `next ${held}`, sent };
    } finally {
      this.locked.delete(storeId);
    }
  }

  /** Without gaps: bytes from further on are asked for again, those that are there already stay. Answers how many there are. */
  private async append(storeId: string, offset: number, data: Uint8Array): Promise<number> {
    const file = await open(pathOf(this.folder, storeId), "a", 0o600);
    try {
      const { size: held } = await file.stat();
      if (offset > held || offset + data.length <= held) return held;
      await file.appendFile(data.subarray(held - offset));
      return offset + data.length;
    } finally {
      await file.close();
    }
  }

  private async give(request: IncomingMessage): Promise<Reply> {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://storage");
    const storeId = decodeURIComponent(pathname.replace(/^\/storage\//, ""));
    const range = request.headers.range ?? "";
    const isPlain = searchParams.get("decrypt") === "1";
    const sent = { storeId, range, ...(isPlain && { decrypt: true }) };
    if (request.method !== "GET") throw new StorageRefusal(405, "contents are only read here", sent);
    const cookie = /(?:^|; ?)storage_ticket=([^;]*)/.exec(request.headers.cookie ?? "")?.[1] ?? "";
    const content = readGrant("download", Buffer.from(cookie, "base64url"), this.grantKey);
    if (content?.storeId !== storeId) throw new StorageRefusal(403, "the cookie of this download is missing", sent);
    const total = isPlain ? content.sizeBytes : content.storedBytes;
    const [from, to] = readRange(range, total) ?? [0, total];
    if (from >= to && range) throw new StorageRefusal(416, `there are ${total} bytes`, sent);
    const name = searchParams.get("filename") ?? searchParams.get("fname") ?? storeId;
    const headers = {
      "content-type": "application/octet-stream",
      "content-length": to - from,
      "content-disposition": `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
      "accept-ranges": "bytes",
      ...(range && { "content-range": `bytes ${from}-${to - 1}/${total}` }),
    };
    const status = range ? 206 : 200;
    const body = (isPlain ? readPlain : readStored)(this.folder, content, from, to);
    return { status, headers, body, answer: String(status), sent };
  }
}

/** From the first byte to the one after the last; nothing without a range that is understood. */
function readRange(header: string, total: number): [number, number] | undefined {
  const [, from, last] = /^bytes=(\d+)-(\d*)$/.exec(header) ?? [];
  return from === undefined ? undefined : [Number(from), last ? Math.min(total, Number(last) + 1) : total];
}
