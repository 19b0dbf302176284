import { readFileSync, statSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import { linkKeysFile, type LinkKeys, type LinkMessage } from "@/common/wire/halyxLink";
import { decryptText, encryptText } from "@/main/halyx/ConnectionCrypto";

export type LinkRecord = Readonly<Record<string, unknown>>;
type Listener = (record: never) => void;

/** Carries named records between the shell and Halyx. */
export interface HalyxTransport {
  /** Fails while Halyx does not run. A message that has left may still be lost: who needs an answer sets a time limit. */
  send(name: string, record: LinkRecord): Promise<void>;
  on<R>(name: string, listener: (record: R) => void): Undo;
  /** Told at once whether Halyx runs, when that is known, and of every change. */
  onLink(listener: (isUp: boolean) => void): Undo;
  /** Only the keys of a running Halyx open what it has enciphered. */
  keys(): LinkKeys;
  close(): void;
}

/** The link as a Unix socket of Halyx, looked for again and again, since Halyx may start after us and come back later. */
export class HalyxSocket implements HalyxTransport {
  private readonly log = new Logger("HalyxSocket");
  private readonly listeners = new Map<string, Set<Listener>>();
  private socket: Socket | undefined;
  private retry: NodeJS.Timeout | undefined;
  private isClosed = false;
  private readonly events = new Events<{ link: (isUp: boolean) => void }>();
  private isUp: boolean | undefined;
  private isOpenToOthers = false;

  constructor(
    /** Empty when the program was started without Halyx. */
    private readonly path: string,
    private readonly retryMs = 2_000,
  ) {
    this.connect();
  }

  async send(name: string, record: LinkRecord): Promise<void> {
    const message: LinkMessage =
      record["is_encrypted"] === 0 ? { name, record } : { name, cipher: encryptText(JSON.stringify(record), this.keys().link) };
    const socket = this.connect();
    if (!socket) throw new Error("Halyx does not run");
    await new Promise<void>((resolve, reject) => {
      socket.write(`${JSON.stringify(message)}\n`, (error) => (error ? reject(error) : resolve()));
    });
  }

  on<R>(name: string, listener: (record: R) => void): Undo {
    const known = this.listeners.get(name) ?? new Set<Listener>();
    this.listeners.set(name, known.add(listener));
    return () => {
      known.delete(listener);
      if (known.size === 0) this.listeners.delete(name);
    };
  }

  onLink(listener: (isUp: boolean) => void): Undo {
    if (this.isUp !== undefined) listener(this.isUp);
    return this.events.on("link", listener);
  }

  keys(): LinkKeys {
    return JSON.parse(readFileSync(join(dirname(this.path), linkKeysFile), "utf8")) as LinkKeys;
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.retry);
    this.socket?.destroy();
  }

  private connect(): Socket | undefined {
    if (this.socket || this.isClosed || !this.isOnlyOurs()) return this.socket;
    clearTimeout(this.retry);
    const socket = connect(this.path);
    this.socket = socket;
    socket.on("connect", () => this.tellLink(true));
    socket.on("error", () => {}); // "close" follows
    socket.on("close", () => {
      this.socket = undefined;
      this.lookAgain();
    });
    const lines = createInterface({ input: socket });
    lines.on("line", (line) => this.receive(line));
    lines.on("error", () => {}); // the socket's own errors, once more
    return socket;
  }

  private lookAgain(): void {
    clearTimeout(this.retry);
    if (this.isClosed) return;
    this.retry = setTimeout(() => this.connect(), this.retryMs).unref();
    this.tellLink(false);
  }

  private tellLink(isUp: boolean): void {
    if (this.isUp === isUp) return;
    this.isUp = isUp;
    this.events.emit("link", isUp);
  }

  /** Whoever may enter the folder could speak in Halyx's name. */
  private isOnlyOurs(): boolean {
    const folder = this.path === "" ? undefined : statSync(dirname(this.path), { throwIfNoEntry: false });
    const isOnlyOurs = folder?.uid === process.getuid?.() && ((folder?.mode ?? 0) & 0o077) === 0;
    const isOpenToOthers = folder !== undefined && !isOnlyOurs;
    if (isOpenToOthers && !this.isOpenToOthers) this.log.error("others may enter the folder of the Halyx link: not connected");
    this.isOpenToOthers = isOpenToOthers;
    if (!isOnlyOurs) this.lookAgain();
    return isOnlyOurs;
  }

  private receive(line: string): void {
    try {
      const message = JSON.parse(line) as LinkMessage;
      const record = "cipher" in message ? JSON.parse(decryptText(message.cipher, this.keys().link)) : message.record;
      for (const listener of this.listeners.get(message.name) ?? []) listener(record as never);
    } catch (error) {
      this.log.error("a message of Halyx failed", error);
    }
  }
}
