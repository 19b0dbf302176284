/*
 * Runs the pool with real threads on a file of random bytes and compares the digests that come
 * back with those worked out here. Each test assigns `pool` first, since the task makers read it
 * when they are called, and `afterEach` clears it. A task has two stages: `run` settles when it is
 * queued, `result` when a worker has answered. The program name that does not exist makes threads
 * fail to start.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, expect, test } from "vitest";
import { storedPieceBytes } from "@/common/wire/storedFile";
import { Fetcher } from "@/node/service/transfer/blocks/Fetcher";
import type { BlockResult, FileDigests, Priority } from "@/node/service/transfer/blocks/worker_task";
import { Rooms } from "@/node/service/transfer/Rooms";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

const folder = mkdtempSync(join(tmpdir(), "nb-workers-"));
const path = join(folder, "large");
const plain = randomBytes(40_000_000);
const size = plain.length;
const md5Of = (bytes: Buffer): string => createHash("md5").update(bytes).digest("hex");
const rooms = new Rooms(storedPieceBytes);
let pool: WorkerQueue;

beforeAll(() => writeFileSync(path, plain));
afterEach(() => pool.clear());

const blockAt = (offset: number, priority: Priority = "BlockHash") =>
  pool.task<BlockResult>({ type: "chunkMD5", path, offset, size: 1000, fileSize: size, room: rooms.take() }, priority);
const wholeFile = (onProgress?: (readBytes: number) => void) =>
  pool.task<FileDigests>({ type: "hash", path, offset: 0 }, "FileSHA1", onProgress);

test("the block that is needed comes before those that are read ahead", async () => {
  pool = new WorkerQueue(1);
  const order: string[] = [];
  const first = wholeFile();
  // The only worker is busy with the whole file from here on, so the three blocks below have to
  // queue, and the queue's order decides.
  await pool.run(first);
  const note = async (name: string, task: ReturnType<typeof blockAt>): Promise<void> => {
    await pool.run(task);
    await task.result();
    order.push(name);
  };
  await Promise.all([
    note("ahead", blockAt(0, "PreBlockHash")),
    note("ahead", blockAt(1000, "PreBlockHash")),
    note("now", blockAt(2000)),
  ]);
  expect(order).toEqual(["now", "ahead", "ahead"]);
  expect((await first.result()).md5).toBe(md5Of(plain));
});

test("a worker whose task was aborted gives the next one its own result", async () => {
  pool = new WorkerQueue(1);
  // With 1 the abort comes at the first progress report, in the middle of the file. With `size` it
  // comes at the last one, when the digests may be sent before the worker sees the cancel; they
  // must not pass for the result of `next`.
  for (const afterBytes of [1, size]) {
    const aborted: ReturnType<typeof wholeFile> = wholeFile((readBytes) => readBytes >= afterBytes && aborted.abort());
    await pool.run(aborted);
    const next = blockAt(5000);
    await pool.run(next);
    await expect(aborted.result()).rejects.toMatchObject({ code: "ABORTED" });
    expect((await next.result()).md5).toBe(md5Of(plain.subarray(5000, 6000)));
  }
});

test("a worker that is lost fails its task and is replaced; one that never starts fails whoever asks", async () => {
  pool = new WorkerQueue(1);
  const lost = wholeFile();
  await pool.run(lost);
  await pool["workers"][0]?.thread.terminate();
  await expect(lost.result()).rejects.toMatchObject({ kind: "Inner" });
  const next = blockAt(0);
  await pool.run(next);
  expect((await next.result()).md5).toBe(md5Of(plain.subarray(0, 1000)));
  // A task holds no link to the pool that made it, so one made by `pool` can be given to another.
  await expect(new WorkerQueue(1, "no_such_program").run(blockAt(0))).rejects.toThrow("ForkWorkerError");
});

test("workers end when there is nothing to do, and come back for the next task", async () => {
  pool = new WorkerQueue(1, "hash_worker", 50);
  const digestOf = async (offset: number): Promise<string> => {
    const task = blockAt(offset);
    await pool.run(task);
    return (await task.result()).md5;
  };
  await digestOf(0);
  await expect.poll(() => pool["workers"].length).toBe(0);
  expect(await digestOf(1000)).toBe(md5Of(plain.subarray(1000, 2000)));
});

test("when the last worker is lost and no other one starts, nobody waits for ever", async () => {
  pool = new WorkerQueue(1);
  const [lost, waiting] = [wholeFile(), wholeFile()];
  for (const task of [lost, waiting]) await pool.run(task);
  // The running worker is not touched by this. The replacement that its loss calls for uses the
  // new name, and its failure aborts `waiting`.
  Object.assign(pool, { script: "no_such_program" });
  await pool["workers"][0]?.thread.terminate();
  await expect(lost.result()).rejects.toMatchObject({ kind: "Inner" });
  await expect(waiting.result()).rejects.toThrow();
});

test("when no worker starts, all who have asked for one at the same time hear of it", async () => {
  pool = new WorkerQueue(2, "no_such_program");
  const ask = async (task: ReturnType<typeof wholeFile>): Promise<unknown> => {
    await pool.run(task);
    return task.result();
  };
  // The limit of two lets both start a thread. Whoever fails while the other thread is still
  // listed queues its task; the last failure finds the list empty and aborts what is queued.
  const ends = await Promise.allSettled([ask(wholeFile()), ask(wholeFile())]);
  expect(ends.map(({ status }) => status)).toEqual(["rejected", "rejected"]);
});

test("a file is read in blocks from wherever the server wants to go on", async () => {
  pool = new WorkerQueue(2);
  const blocks = new Fetcher(pool, { path, size }, 700_000, 1, rooms);
  blocks.addCache(0, 1_000_000);
  for (const [offset, end] of [
    [0, 1_000_000],
    [1_000_000, 1_700_000],
    [700, 700_700],
    [39_500_000, size],
  ] as const) {
    // `fetch(0)` takes the block of 1,000,000 bytes added above. The others are 700,000 long, but
    // at 39,500,000 only 500,000 are left of the 40,000,000.
    const block = await blocks.fetch(offset);
    const digest = md5Of(plain.subarray(offset, end));
    expect([block.md5, md5Of(Buffer.from(block.buffer))]).toEqual([digest, digest]);
    // The bytes lie in memory that another block may use next, so they are compared before this.
    blocks.giveBack(block);
  }
  blocks.resetCache();
});
