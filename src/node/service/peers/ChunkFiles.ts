import { constants, createReadStream } from "node:fs";
import { type FileHandle, open, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { P2PChunkSize } from "@/node/service/peers/P2PRequest";
import type { Download } from "@/node/service/transfer/Download";

/** Bytes of a file on this machine. */
export type FileRange = { readonly path: string; readonly start: number; readonly length: number };

/** What lies here is of no use: the disk does not take it, or it is not the file. */
export class ChunkFileError extends Error {}

const fail = (error: unknown): never => {
  throw new ChunkFileError(String(error));
};

const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => -1,
  );

/**
 * The chunks of one download, in whatever order they come. They lie in one file where the disk can leave gaps, otherwise in one each.
 * All names begin with the mission's own, so that they go with it.
 */
export class ChunkFiles {
  readonly totalIndex: number;
  private readonly finished = new Set<number>();
  /** Bytes of those that are on their way. */
  private readonly received = new Map<number, number>();
  private saving = Promise.resolve();

  constructor(
    private readonly mission: Pick<Download, "downloadTmpPath" | "finishedPath" | "size" | "storeId">,
    private readonly isSupportSparseFile: boolean,
  ) {
    this.totalIndex = Math.ceil(mission.size / P2PChunkSize);
  }

  /** Finds what an earlier attempt has left, and answers what is missing. */
  async open(): Promise<number[]> {
    const known = await this.readProgress();
    const isWhole = !this.isSupportSparseFile || (await sizeOf(this.combineFilePath)) === this.mission.size;
    const missing: number[] = [];
    for (let index = 0; index < this.totalIndex; index++) {
      const isHere = isWhole && known[index] === 1 && (this.isSupportSparseFile || (await this.hasChunkFile(index)));
      if (isHere) this.finished.add(index);
      else missing.push(index);
    }
    return missing;
  }

  get isComplete(): boolean {
    return this.finished.size === this.totalIndex;
  }

  get finishedBytes(): number {
    return [...this.finished].reduce((sum, index) => sum + this.sizeOf(index), 0);
  }

  get receivedBytes(): number {
    return [...this.received.values()].reduce((sum, bytes) => sum + bytes, this.finishedBytes);
  }

  sizeOf(index: number): number {
    return Math.min(P2PChunkSize, this.mission.size - index * P2PChunkSize);
  }

  /** For others; only what is complete. */
  find(index: number): FileRange | undefined {
    return this.finished.has(index) ? this.rangeOf(index) : undefined;
  }

  /** Counts as finished only once all of it is there. */
  async write(index: number, content: AsyncIterable<Uint8Array>): Promise<void> {
    const { path, start, length } = this.rangeOf(index);
    const file = await open(path, constants.O_RDWR | constants.O_CREAT, 0o600).catch(fail); // others write to it, too
    let done = 0;
    try {
      if (this.isSupportSparseFile) await file.truncate(this.mission.size).catch(fail);
      for await (const part of content) {
        if (done + part.length > length) break;
        await writeAt(file, part, start + done);
        done += part.length;
        this.received.set(index, done);
      }
      if (done !== length) throw new Error("Download chunkSize mismatch");
    } finally {
      this.received.delete(index);
      await file.close();
    }
    this.finished.add(index);
    await this.saveDownloadProgress();
  }

  /** The whole file under a name that nobody takes for a finished download yet. */
  async join(): Promise<string> {
    if (!this.isSupportSparseFile) await this.combineWithStoreIdAndTotalIndexToDstPath().catch(fail);
    if ((await sizeOf(this.combineFilePath)) !== this.mission.size) throw new ChunkFileError("the chunks do not make the file");
    return this.combineFilePath;
  }

  /** It is the right one. */
  async finish(): Promise<void> {
    const file = await open(this.combineFilePath, "r+");
    await file.datasync().finally(() => file.close());
    await rename(this.combineFilePath, this.mission.finishedPath);
    await this.remove();
  }

  async remove(): Promise<void> {
    this.finished.clear();
    await this.saving;
    const folder = dirname(this.start);
    const names = await readdir(folder).catch((): string[] => []);
    for (const name of names) if (name.startsWith(basename(this.start))) await rm(join(folder, name), { force: true });
  }

  private get start(): string {
    return `${this.mission.downloadTmpPath}.p2p_`;
  }

  private get combineFilePath(): string {
    return `${this.start}all`;
  }

  private get progressFilePath(): string {
    return `${this.start}progress`;
  }

  private rangeOf(index: number): FileRange {
    const length = this.sizeOf(index);
    if (this.isSupportSparseFile) return { path: this.combineFilePath, start: index * P2PChunkSize, length };
    return { path: `${this.start}${index}`, start: 0, length };
  }

  private async hasChunkFile(index: number): Promise<boolean> {
    return (await sizeOf(this.rangeOf(index).path)) === this.sizeOf(index);
  }

  private async readProgress(): Promise<Readonly<Record<number, unknown>>> {
    try {
      const progress = JSON.parse(await readFile(this.progressFilePath, "utf8")) as Readonly<Record<string, unknown>>;
      return progress["storeId"] === this.mission.storeId ? progress : {};
    } catch {
      return {}; // nothing has come so far
    }
  }

  /** One after the other; each time the whole. */
  private saveDownloadProgress(): Promise<void> {
    const draft = `${this.progressFilePath}.draft`;
    const save = async (): Promise<void> => {
      const chunks = Object.fromEntries(Array.from(this.finished, (index) => [index, 1]));
      await writeFile(draft, JSON.stringify({ storeId: this.mission.storeId, ...chunks }), { mode: 0o600 });
      await rename(draft, this.progressFilePath);
    };
    const saved = this.saving.then(save);
    this.saving = saved.catch(() => {});
    return saved.catch(fail);
  }

  /** Each chunk goes as soon as it is in the whole: there may be no room for both. */
  private async combineWithStoreIdAndTotalIndexToDstPath(): Promise<void> {
    const whole = await open(this.combineFilePath, "w", 0o600);
    try {
      for (let index = 0; index < this.totalIndex; index++) {
        const { path } = this.rangeOf(index);
        await writeFile(whole, createReadStream(path)); // goes on behind the last one
        await rm(path);
      }
    } finally {
      await whole.close();
    }
  }
}

async function writeAt(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length;) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done).catch(fail);
    done += bytesWritten;
  }
}
