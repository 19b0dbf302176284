import type { BlockResult, FileDigests, Seal, WorkerTask } from "@/node/service/transfer/blocks/worker_task";
import type { Rooms } from "@/node/service/transfer/Rooms";
import type { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

type BlockTask = WorkerTask<BlockResult>;

/** Of each run. The later ones are as long as the uploader's option says. */
const firstBlockBytes = 1_048_560;

/** Reads the blocks of one file, the next ones while one is on its way. */
export class Fetcher {
  /** By offset. */
  private readonly tasks = new Map<number, BlockTask>();

  constructor(
    private readonly pool: WorkerQueue,
    private readonly file: { readonly path: string; readonly size: number; readonly seal?: Seal },
    private readonly chunkSize: number,
    /** Reads no further ahead when more blocks than that are there. */
    private readonly threshold: number,
    /** Each holds a block. */
    private readonly rooms: Rooms,
  ) {}

  /** From there the run begins. */
  begin(offset: number): void {
    if (!this.tasks.has(offset)) this.addCache(offset, firstBlockBytes);
  }

  /** Nothing runs yet. */
  addCache(offset: number, length: number, isAhead = false): BlockTask {
    const { path, size: fileSize, seal } = this.file;
    const size = Math.min(length, fileSize - offset);
    const message = { type: "chunkMD5", path, offset, size, fileSize, seal, room: this.rooms.take() } as const;
    const task = this.pool.task<BlockResult>(message, isAhead ? "PreBlockHash" : "BlockHash");
    this.tasks.set(offset, task);
    return task;
  }

  async fetch(offset: number): Promise<BlockResult> {
    const task = this.tasks.get(offset) ?? this.addCache(offset, this.chunkSize);
    this.tasks.delete(offset);
    for (const earlier of this.tasks.keys()) if (earlier < offset) this.rmCache(earlier);
    const queued = task.isFinished ? undefined : this.pool.run(task, "BlockHash");
    void this.readAhead(offset + this.chunkSize);
    await queued;
    return task.result();
  }

  /** It has arrived, or nobody needs it: its memory is for the next one. */
  giveBack({ buffer }: BlockResult): void {
    this.rooms.giveBack([buffer.buffer]);
  }

  /** A file of one block is read once: `fetch` has it then. */
  async fetchDigests(onProgress: (readBytes: number) => void, signal: AbortSignal): Promise<FileDigests> {
    if (this.file.size > firstBlockBytes) return this.fetchWholeFile(onProgress, signal);
    const task = this.addCache(0, firstBlockBytes);
    await this.pool.run(task);
    return (await task.result()).whole!;
  }

  private async fetchWholeFile(onProgress: (readBytes: number) => void, signal: AbortSignal): Promise<FileDigests> {
    signal.throwIfAborted();
    const task = this.pool.task<FileDigests>({ type: "hash", path: this.file.path, offset: 0 }, "FileSHA1", onProgress);
    const stop = (): void => task.abort();
    signal.addEventListener("abort", stop);
    try {
      await this.pool.run(task);
      return await task.result();
    } finally {
      signal.removeEventListener("abort", stop);
    }
  }

  rmCache(offset: number): void {
    const task = this.tasks.get(offset);
    this.tasks.delete(offset);
    if (task?.isFinished)
      task.result().then(
        (block) => this.giveBack(block),
        () => {},
      );
    else task?.abort(); // a worker may still write into its memory
  }

  resetCache(): void {
    for (const offset of this.tasks.keys()) this.rmCache(offset);
  }

  private async readAhead(from: number): Promise<void> {
    let offset = from;
    while (this.tasks.size <= this.threshold) {
      while (this.tasks.has(offset)) offset += this.chunkSize;
      if (offset >= this.file.size) return;
      const task = this.addCache(offset, this.chunkSize, true);
      try {
        await this.pool.run(task);
        await task.result();
      } catch {
        if (this.tasks.get(offset) === task) this.tasks.delete(offset); // it is read again when it is its turn
        return;
      }
    }
  }
}
