/*
 * Checks on real files how ChunkFiles stores chunks, takes up an earlier attempt and joins the
 * whole. Each test runs once with a single sparse file and once with a file per chunk. A second
 * ChunkFiles on the same paths plays a restart: it knows only what the first has left on disk.
 */
import { randomBytes } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import { ChunkFileError, ChunkFiles } from "@/node/service/peers/ChunkFiles";
import { P2PChunkSize } from "@/node/service/peers/P2PRequest";

/**
 * Two full chunks and a single byte, so that there are three and the last is as short as can be.
 */
const plain = randomBytes(2 * P2PChunkSize + 1);
let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "nb-chunks-"))));
afterEach(() => rmSync(folder, { recursive: true }));

async function* inParts(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let at = 0; at < bytes.length; at += 1_000_000) yield bytes.subarray(at, at + 1_000_000);
}

describe.each([
  { name: "with gaps", isSparse: true },
  { name: "without gaps", isSparse: false },
])("on a disk that keeps files $name", ({ isSparse }) => {
  const start = (storeId = "s"): ChunkFiles => {
    const path = join(folder, "1-2-3");
    return new ChunkFiles({ downloadTmpPath: path, finishedPath: `${path}.plain`, size: plain.length, storeId }, isSparse);
  };
  const write = (chunks: ChunkFiles, index: number): Promise<void> =>
    chunks.write(index, inParts(plain.subarray(index * P2PChunkSize, (index + 1) * P2PChunkSize)));

  test("chunks make the file in whatever order and runs they come", async () => {
    const first = start();
    expect(await first.open()).toEqual([0, 1, 2]);
    await Promise.all([write(first, 2), write(first, 0)]);
    // Too few bytes and too many end alike: the part that would overrun the chunk is not written,
    // which leaves the count short here.
    await expect(first.write(1, inParts(plain.subarray(0, 100)))).rejects.toThrow("mismatch");
    await expect(first.write(1, inParts(plain))).rejects.toThrow("mismatch");
    expect(first.find(1)).toBeUndefined();

    const second = start();
    expect(await second.open()).toEqual([1]);
    await write(second, 1);
    expect(second.isComplete).toBe(true);
    const { path, start: from, length } = second.find(2)!;
    expect(readFileSync(path).subarray(from, from + length)).toEqual(plain.subarray(-1));
    await second.join();
    await second.finish();
    expect(readFileSync(join(folder, "1-2-3.plain")).equals(plain)).toBe(true);
    // The finished file alone is left; `finish` has removed the progress and any chunk files.
    expect(readdirSync(folder)).toHaveLength(1);
  });

  test("chunks of another version, or whose files are gone, come again", async () => {
    const first = start();
    await first.open();
    await write(first, 0);
    // The progress was saved for "s", so for "t" it counts as none.
    expect(await start("t").open()).toEqual([0, 1, 2]);
    // Progress still claims chunk 0, but `open` also looks at the size of the file, and a missing
    // one never fits.
    for (const name of readdirSync(folder)) if (!name.endsWith("progress")) rmSync(join(folder, name));
    expect(await start().open()).toEqual([0, 1, 2]);
  });

  test("a full disk is told apart from a colleague who gives too little", async () => {
    const chunks = start();
    await chunks.open();
    // Lifted again in `finally`, even if the expectation fails, or later writes would hit the
    // limit too.
    limitFileSize(2_000_000);
    await expect(write(chunks, 0))
      .rejects.toThrow(ChunkFileError)
      .finally(() => limitFileSize("unlimited"));
  });
});
