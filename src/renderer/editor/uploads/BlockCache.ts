/*
 * Cuts a file into blocks and has them read and digested before they are asked for. fetch takes a
 * block from the map or starts reading it, drops those that lie before it, starts on the ones that
 * follow, and then waits for bytes and MD5. A digest is queued at low priority until fetch hurries
 * it.
 */
import { hashPriority, type HashPool, type HashTask } from "@/renderer/editor/uploads/HashPool";

type Block = { readonly end: number; readonly bytes: Promise<Uint8Array<ArrayBuffer>>; readonly md5: Promise<HashTask<string>> };

type ReadBlock = { readonly bytes: Uint8Array<ArrayBuffer>; readonly md5: string };

/** Reads the blocks of a file, and the next ones while one is on its way. */
export class BlockCache {
  private readonly blocks = new Map<number, Block>();

  constructor(
    private readonly pool: Pick<HashPool, "run">,
    private readonly file: Blob,
    private readonly blockBytes: number,
    /** So many blocks ahead. */
    private readonly threshold: number,
  ) {}

  async fetch(offset: number): Promise<ReadBlock> {
    const block = this.blocks.get(offset) ?? this.addCache(offset, this.blockBytes);
    for (const [start, other] of this.blocks) if (start < offset) this.drop(start, other);
    this.blocks.delete(offset);
    let { end } = block;
    // Started before the waits below, so that reading ahead overlaps with them. After a first
    // block that ends at 65536, blocks of 524288 give one from 65536 to 589824; slice cuts it at
    // the file's end.
    for (let ahead = 0; ahead < this.threshold && end < this.file.size; ahead++)
      ({ end } = this.blocks.get(end) ?? this.addCache(end, this.blockBytes));
    const task = await block.md5;
    task.hurry(hashPriority.block_hash);
    return { bytes: await block.bytes, md5: await task.result };
  }

  addCache(offset: number, length: number): Block {
    const end = offset + length;
    const bytes = this.file.slice(offset, end).arrayBuffer().then((buffer) => new Uint8Array(buffer)); // prettier-ignore
    const md5 = bytes.then((read) => {
      const task = this.pool.run("chunkMD5", read, hashPriority.pre_block_hash);
      task.result.catch(() => {}); // whoever fetches the block hears of it
      return task;
    });
    // Keeps a failed read ahead from being an unhandled rejection; fetch still gets the error from
    // the same promise.
    md5.catch(() => {});
    const block = { end, bytes, md5 };
    this.blocks.set(offset, block);
    return block;
  }

  resetCache(): void {
    for (const [start, block] of this.blocks) this.drop(start, block);
  }

  private drop(start: number, { md5 }: Block): void {
    this.blocks.delete(start);
    // The digest task exists once the bytes are read, so forgetting it has to wait for that.
    md5.then(
      (task) => task.forget(),
      () => {},
    );
  }
}
