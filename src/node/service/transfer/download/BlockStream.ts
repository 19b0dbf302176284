import { setTimeout as delay } from "node:timers/promises";
import { Logger } from "@/common/logsink";
import { storedPieceBytes } from "@/common/wire/storedFile";
import type { ContentFile } from "@/node/service/transfer/download/ContentThread";
import type { Rooms } from "@/node/service/transfer/Rooms";
import type { StoredContent } from "@/node/service/transfer/download/StoredContent";

/** Of the rooms that it needs. */
export const blockBytes = 4 * 1024 ** 2;
const sideBySide = 4;
const attempts = 3;
const pauseMs = 1000;

type Block = {
  readonly start: number;
  readonly bytes: Uint8Array<SharedArrayBuffer>;
  received: number;
  readonly onWritten: () => void;
};

/**
 * Fetches the rest of a content, several blocks side by side, and appends it in order. The first block is written while it comes, piece
 * by piece, the ones behind it wait in memory: a download that breaks off loses little.
 */
export class BlockStream {
  private readonly log = new Logger("node/service/BlockStream");
  /** In order: the first one lies at the front of the file. */
  private readonly blocks: Block[] = [];
  private readonly taken: SharedArrayBuffer[] = [];
  private next: number;
  private wakeWriter = (): void => {};

  constructor(
    private readonly content: Pick<StoredContent, "read">,
    private readonly file: Pick<ContentFile, "length" | "append">,
    private readonly totalBytes: number,
    /** Ends everything. The first reason counts, from whichever side. */
    private readonly stop: AbortController,
    private readonly rooms: Rooms,
  ) {
    this.next = file.length;
  }

  /** With what waits in memory. */
  get receivedBytes(): number {
    return this.blocks.reduce((sum, { received }) => sum + received, this.blocks[0]?.start ?? this.file.length);
  }

  /** However it ends, what has come without a gap is in the file, and nobody writes to it any more. */
  async run(): Promise<void> {
    const { signal } = this.stop;
    signal.addEventListener("abort", () => this.wakeWriter(), { once: true });
    const tasks = [this.write(), ...Array.from({ length: sideBySide }, () => this.fetchBlocks())];
    await Promise.all(tasks.map((task) => task.catch((error: unknown) => this.stop.abort(error))));
    this.rooms.giveBack(this.taken);
    signal.throwIfAborted();
  }

  private async fetchBlocks(): Promise<void> {
    if (this.next >= this.totalBytes) return;
    const room = this.rooms.take();
    this.taken.push(room);
    while (this.next < this.totalBytes && !this.stop.signal.aborted) {
      const bytes = new Uint8Array(room, 0, Math.min(room.byteLength, this.totalBytes - this.next));
      const written = new Promise<void>((onWritten) => this.blocks.push({ start: this.next, bytes, received: 0, onWritten }));
      this.next += bytes.length;
      await this.fetch(this.blocks.at(-1) as Block);
      await written;
    }
  }

  /** A further attempt goes on where the last one has ended. */
  private async fetch(block: Block): Promise<void> {
    const { start, bytes } = block;
    const room = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
    for (let attempt = 1; block.received < bytes.length; attempt++) {
      try {
        await this.content.read(start + block.received, start + bytes.length, this.totalBytes, (part) => {
          // A plain copy: `set` goes byte by byte into shared memory, which takes ten times as long.
          room.fill(part, block.received, block.received + part.length);
          block.received += part.length;
          if (block === this.blocks[0]) this.wakeWriter();
        });
      } catch (error) {
        if (this.stop.signal.aborted || attempt === attempts) throw error;
        this.log.warn("downloader now start retry", { start, received: block.received, reason: (error as Error).message });
        await delay(pauseMs, undefined, { signal: this.stop.signal });
      }
    }
  }

  private async write(): Promise<void> {
    try {
      while (this.file.length < this.totalBytes) {
        const ready = this.takeReady();
        if (ready) await this.append(ready);
        else if (this.stop.signal.aborted) return;
        else await new Promise<void>((done) => (this.wakeWriter = done));
      }
    } finally {
      for (const { onWritten } of this.blocks) onWritten(); // nobody waits for ever
    }
  }

  /** The pieces that are whole by now. */
  private takeReady(): Uint8Array<SharedArrayBuffer> | undefined {
    const [block] = this.blocks;
    if (!block) return undefined;
    const { start, bytes, received } = block;
    const end = received === bytes.length ? received : received - (received % storedPieceBytes);
    const written = this.file.length - start;
    return end > written ? bytes.subarray(written, end) : undefined;
  }

  private async append(ready: Uint8Array<SharedArrayBuffer>): Promise<void> {
    await this.file.append(ready);
    const [{ start, bytes, onWritten }] = this.blocks as [Block];
    if (this.file.length < start + bytes.length) return;
    this.blocks.shift();
    onWritten();
  }
}
