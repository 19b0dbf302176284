import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { request as requestOf, type IncomingMessage, type ServerResponse } from "node:http";
import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import type { Faults } from "../faults";
import type { Journal } from "../journal";
import { chooseLastingPort } from "../listenOnLoopback";
import { ProcessCalls } from "./processCalls";
import type { Digests } from "./checker";
import { readPlain, type Cipher, type Content } from "./content";
import { ticketCookie, writeGrant } from "./grants";
import type { ParentCalls, StorageCalls } from "./main";

/** What it needs to know again at its next start. */
export type StorageMemory = { readonly grantKey: string; /** 0 before the first start. */ port: number };

type Running = { readonly child: ChildProcess; readonly calls: ProcessCalls<StorageCalls>; readonly port: number };

/** The storage server, in a process of its own that starts when it is first needed: its digests would hold up everybody else. */
export class Storage {
  private running: Promise<Running> | undefined;

  constructor(
    private readonly folder: string,
    private readonly memory: StorageMemory,
    private readonly journal: Journal,
    private readonly faults: Faults,
  ) {}

  /** Host and port; the same as before, so that uploads go on after a restart. */
  async address(): Promise<string> {
    return `127.0.0.1:${(await this.start()).port}`;
  }

  /** The hexadecimal key that blocks of the content are sent with. */
  uploadKey(content: Content): string {
    return writeGrant("upload", content, this.memory.grantKey).toString("hex");
  }

  downloadCookie(content: Content): { readonly cookie_name: string; readonly cookie_value: string } {
    const value = writeGrant("download", content, this.memory.grantKey).toString("base64url");
    return { cookie_name: ticketCookie, cookie_value: value };
  }

  /** What the content really is, as it opens with its key; nothing while it is not complete. */
  async digest(content: Content): Promise<Digests | undefined> {
    return (await this.start()).calls.ask("digest", content);
  }

  /** The plain bytes from the beginning, at most so many. */
  async read(content: Content, mostBytes: number): Promise<Buffer> {
    const parts: Buffer[] = [];
    for await (const part of readPlain(this.folder, content, 0, Math.min(content.sizeBytes, mostBytes))) parts.push(part);
    return Buffer.concat(parts);
  }

  /** Gives a complete content a second id; answers whether there is one. */
  async share(content: Content, newId: string): Promise<boolean> {
    return (await this.start()).calls.ask("share", content, newId);
  }

  /** Stores a local file, or the bytes themselves, as a client would. */
  async put(storeId: string, source: string | Uint8Array, cipher: Cipher): Promise<Content> {
    return (await this.start()).calls.ask("put", storeId, source, cipher);
  }

  /** Hands a request over as it is, for clients that reach storage at the drive server's address. */
  async forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { port } = await this.start();
    const { method, headers, url: path } = request;
    const onward = requestOf({ host: "127.0.0.1", port, path, method, headers });
    response.once("close", () => onward.destroy());
    request.pipe(onward);
    const [reply] = (await once(onward, "response")) as [IncomingMessage];
    onward.on("error", () => {}); // the reply's end tells
    reply.on("error", () => {}).pipe(response.writeHead(reply.statusCode ?? 0, reply.headers));
    await new Promise((done) => reply.once("close", done));
    if (!reply.complete) response.socket?.destroySoon(); // what has come until then arrives
  }

  async close(): Promise<void> {
    const running = await this.running?.catch(() => undefined);
    if (!running) return;
    const ended = new Promise((done) => running.child.once("exit", done));
    running.child.disconnect();
    await ended;
  }

  private start(): Promise<Running> {
    this.running ??= this.fork().catch((error: unknown) => {
      this.running = undefined;
      throw error;
    });
    return this.running;
  }

  private async fork(): Promise<Running> {
    const child = fork(fileURLToPath(entryFile("standinsStorage")), [this.folder], {
      execArgv: ["--enable-source-maps"],
      env: { ...process.env, STORAGE_KEY: this.memory.grantKey },
      serialization: "advanced",
    });
    const ours: ParentCalls = {
      takeMisdeed: (name, sha) => this.faults.take("storage", name, { sha }),
      note: (request) => this.journal.add({ peer: "storage", vid: "", cookies: {}, ...request }),
    };
    const calls = new ProcessCalls<StorageCalls>(
      { send: (message) => void child.send(message), listen: (take) => void child.on("message", take) },
      ours,
    );
    child.once("exit", (code) => {
      this.running = undefined;
      calls.fail(new Error(`the storage server has ended with code ${code}`));
    });
    child.unref();
    child.channel?.unref();
    const port = await calls.ask("listen", this.memory.port || chooseLastingPort());
    this.memory.port = port;
    return { child, calls, port };
  }
}
