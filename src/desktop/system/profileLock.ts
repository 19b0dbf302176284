import { chmodSync, closeSync, mkdirSync, openSync, rmSync } from "node:fs";
import { connect, createServer, type Server, type Socket } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { FileLock } from "@/common/node/FileLock";

/** Keeps a second start out of a profile and takes over what it was asked to do. */
export interface InstanceLock {
  /** False when another start holds the lock; it has then received `args`. */
  take(args: readonly string[], onSecondStart: (args: readonly string[]) => void): Promise<boolean>;
  /** From now on further starts wait until the lock is free instead of handing over. */
  stopListening(): void;
  /** They hand over again, also those that wait. */
  listenAgain(): Promise<void>;
  release(): void;
}

const maxMessageBytes = 1 << 20;
const answerLimitMs = 2_000;

/**
 * A lock on the profile. Whoever holds it owns the socket beside it, so a socket left by a killed holder can be replaced
 * without a race.
 */
export class ProfileLock implements InstanceLock {
  private readonly lock: FileLock;
  private folder = -1;
  private server: Server | undefined;
  private onSecondStart: (args: readonly string[]) => void = () => {};

  constructor(
    private readonly profile: string,
    private readonly reportFault: (error: unknown) => void,
    /** Longer than a quit takes in which some steps hang: a start meanwhile then gets the lock. */
    private readonly limitMs = 40_000,
  ) {
    this.lock = new FileLock(join(profile, "instance.lock"));
  }

  async take(args: readonly string[], onSecondStart: (args: readonly string[]) => void): Promise<boolean> {
    mkdirSync(this.profile, { recursive: true, mode: 0o700 });
    this.folder = openSync(this.profile, "r");
    const endMs = Date.now() + this.limitMs;
    while (!this.lock.take()) {
      if (await handOver(this.socketPath(), args)) {
        this.release();
        return false;
      }
      if (Date.now() > endMs) {
        this.release();
        throw new Error(`another start holds ${this.profile} and does not answer`);
      }
      await sleep(100);
    }
    process.once("exit", () => this.release());
    this.onSecondStart = onSecondStart;
    await this.listenAgain();
    return true;
  }

  stopListening(): void {
    if (!this.server) return;
    this.server.close();
    this.server = undefined;
    rmSync(this.socketPath(), { force: true });
  }

  release(): void {
    if (this.folder < 0) return;
    this.stopListening();
    this.lock.release();
    closeSync(this.folder);
    this.folder = -1;
  }

  /** Through the open folder, since the profile's own path may be longer than a socket's path can be. */
  private socketPath(): string {
    return `/proc/self/fd/${this.folder}/instance.sock`;
  }

  async listenAgain(): Promise<void> {
    const path = this.socketPath();
    rmSync(path, { force: true });
    const take = async (socket: Socket): Promise<void> => {
      const args = await receive(socket);
      if (this.server !== server) return void socket.destroy(); // without an answer it waits like those who come later
      socket.end("taken");
      this.onSecondStart(args);
    };
    const server = createServer({ allowHalfOpen: true }, (socket) => void take(socket).catch(this.reportFault));
    this.server = server;
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(path, resolve);
      chmodSync(path, 0o600); // the socket exists as soon as `listen` returns
    });
    server.on("error", this.reportFault);
    server.unref();
  }
}

async function receive(socket: Socket): Promise<readonly string[]> {
  socket.on("error", () => {}); // the second start may be gone before it is answered
  socket.setTimeout(answerLimitMs, () => socket.destroy(new Error("a second start did not finish its message")));
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of socket.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxMessageBytes) {
      socket.destroy();
      throw new Error("a second start sent too much");
    }
    chunks.push(chunk);
  }
  const args: unknown = JSON.parse(Buffer.concat(chunks).toString("utf8"));
  if (!Array.isArray(args) || !args.every((arg) => typeof arg === "string")) {
    socket.destroy();
    throw new Error("a second start sent no list of arguments");
  }
  return args;
}

/** False when nobody listens, or does so no longer. */
function handOver(path: string, args: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = "";
    const socket = connect(path, () => socket.end(JSON.stringify(args)));
    socket.setTimeout(answerLimitMs, () => socket.destroy());
    socket.on("data", (chunk) => (answer += String(chunk)));
    socket.on("error", () => {}); // "close" follows
    socket.on("close", () => resolve(answer === "taken"));
  });
}
