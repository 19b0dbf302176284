import { link, mkdir, stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { setTimeout as delay } from "node:timers/promises";
import type { Misdeed } from "../faults";
import type { SeenRequest } from "../journal";
import { listenOnLoopback } from "../listenOnLoopback";
import { BlockTaker } from "./blockTaker";
import { pathOf, type Content } from "./content";
import { giveContent } from "./giveContent";
import { StorageRefusal, type Reply } from "./reply";

export type SeenAtStorage = Pick<SeenRequest, "name" | "sent" | "answer" | "refusal">;

export type StorageOptions = {
  readonly folder: string;
  /** Closes keys and cookies to clients. */
  readonly grantKey: string;
  readonly takeMisdeed: (name: string, sha: string) => Promise<Misdeed | undefined>;
  readonly note: (request: SeenAtStorage) => Promise<void>;
  /** So much of a content has arrived. */
  readonly onGrown: (content: Content, heldBytes: number) => void;
};

/** What is to go wrong with a file now, by its SHA-1. */
export type FindMisdeed = (sha: string) => Promise<Misdeed | undefined>;

/** Takes blocks at "/cargon_handler/" and gives contents at "/storage/<store id>". */
export class StorageServer {
  private readonly server: Server;
  private readonly blocks: BlockTaker;

  constructor(private readonly options: StorageOptions) {
    this.blocks = new BlockTaker(options);
    this.server = createServer((request, response) => {
      this.handle(request, response).catch((error: unknown) => {
        if (!response.destroyed) console.error("storage stand-in:", error);
        response.destroy();
      });
    });
    this.server.keepAliveTimeout = 0; // the drive server, which hands requests on, closes idle connections
  }

  async listen(fromPort: number): Promise<number> {
    await mkdir(this.options.folder, { recursive: true, mode: 0o700 });
    return listenOnLoopback(this.server, fromPort);
  }

  /** Even an empty one is there only after its empty block. */
  async isComplete({ storeId, storedBytes }: Content): Promise<boolean> {
    const found = await stat(pathOf(this.options.folder, storeId)).catch(() => undefined);
    return found?.size === storedBytes;
  }

  /** Gives a complete content a second id; answers whether there is one. */
  async share(content: Content, newId: string): Promise<boolean> {
    if (!(await this.isComplete(content))) return false;
    await link(pathOf(this.options.folder, content.storeId), pathOf(this.options.folder, newId));
    return true;
  }

  private async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const name = request.url?.startsWith("/cargon_handler/") ? "cargon_handler" : "download";
    const findMisdeed: FindMisdeed = async (sha) => {
      const misdeed = await this.options.takeMisdeed(name, sha);
      if (misdeed?.kind === "delay") await delay(misdeed.delayMs);
      return misdeed;
    };
    let reply: Reply;
    let refusal = "";
    try {
      reply = await (name === "download"
        ? giveContent(request, findMisdeed, this.options)
        : this.blocks.take(request, findMisdeed));
    } catch (error) {
      if (!(error instanceof StorageRefusal)) throw error;
      refusal = error.message;
      reply = error.reply;
    }
    // First: whoever has the answer finds the request in the record.
    await this.options.note({ name, sent: reply.sent, answer: reply.answer, refusal });
    await send(response, reply).catch(() => {}); // the client has left
  }
}

async function send(response: ServerResponse, { status, headers, body = [], stop }: Reply): Promise<void> {
  if (!stop) return pipeline(body, response.writeHead(status, headers));
  if (stop.afterBytes > 0) {
    response.writeHead(status, headers);
    let left = stop.afterBytes;
    for await (const part of body) {
      await new Promise((done) => response.write(part.subarray(0, left), done));
      left -= part.length;
      if (left <= 0) break;
    }
  }
  if (stop.kind === "silence") return undefined;
  if (stop.afterBytes > 0) response.socket?.destroySoon();
  else response.socket?.resetAndDestroy();
  return undefined;
}
