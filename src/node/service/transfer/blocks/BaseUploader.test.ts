/*
 * Drives BaseUploader without a storage service: small subclasses refuse, answer or hang at a
 * chosen step, and the tests watch what the queue makes of it. Real files in a temporary folder
 * give the sizes and the digests. Checked are the memory that refused files use, the end of an
 * endless exchange of offsets, and the separate places for bulk and single files.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { BaseUploader } from "@/node/service/transfer/blocks/BaseUploader";
import type { CargonFile } from "@/node/service/transfer/blocks/CargonFile";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

class RefusedUploader extends BaseUploader<undefined> {
  override createFile = () => Promise.reject(new Error("the company's space is full"));
  protected prepare = async (_file: CargonFile<undefined>): Promise<void> => {};
  protected sendData = () => Promise.reject(new Error("nothing is to be sent"));
}

test("small files that are refused once they are read use the same memory one after the other", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-uploader-"));
  const path = join(folder, "a");
  writeFileSync(path, "a");
  const workers = new WorkerQueue();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await workers.clear();
    rmSync(folder, { recursive: true });
  });
  const made = vi.spyOn(globalThis, "SharedArrayBuffer");
  const options = { uploadFileBlockSize: 1_048_560, cacheThresholdLimitNum: 1, maxSingleRetryNum: 0 };
  const uploader = new RefusedUploader(workers, options);
  // A size of 1 is within one block, so up to ten of the hundred run at once. Fewer than 25
  // buffers in the end means that memory is handed on from file to file.
  const files = Array.from({ length: 100 }, (_, id) => ({ id, path, size: 1, contentKey: "", raw: undefined }));
  const onError = vi.fn<() => void>();
  uploader.on("fileError", onError);
  uploader.add(files);
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(files.length));
  // Guards the next check, which a spy that saw no allocation would pass for nothing.
  expect(made.mock.calls.length).toBeGreaterThan(0);
  expect(made.mock.calls.length).toBeLessThan(25);
});

test("an upload fails when storage goes to and fro for ever", async () => {
  let next = 0;
  class ToAndFroUploader extends RefusedUploader {
    override createFile = async () => ({ domain: "a", fileKey: "b", fileId: "c", isExist: false }) as never;
    /**
     * The answers are 1_048_560, 0, 1_048_560 and so on. Every second one is a step back, and a
     * step forward to a known offset does not clear the count, so the tenth block brings the fifth
     * standstill.
     */
    protected override sendData = async () => ({ end: false, nextOffset: (next = next === 0 ? 1_048_560 : 0) }) as never;
  }
  const folder = mkdtempSync(join(tmpdir(), "nb-uploader-"));
  const workers = new WorkerQueue();
  onTestFinished(async () => {
    await workers.clear();
    rmSync(folder, { recursive: true });
  });
  const path = join(folder, "a");
  writeFileSync(path, Buffer.alloc(3_000_000));
  const uploader = new ToAndFroUploader(workers, {
    uploadFileBlockSize: 1_048_560,
    cacheThresholdLimitNum: 1,
    maxSingleRetryNum: 0,
  });
  const failed = new Promise((done) => uploader.on("fileError", (_file, { errorCode }) => done(errorCode)));
  // The size of 0 does no harm: `makeReady` takes the 3_000_000 from disk before anything is sent.
  uploader.add([{ id: 1, path, size: 0, contentKey: "", raw: undefined }]);
  expect(await failed).toBe(-60031);
});

test("a file that the member saves does not wait for thousands of others, and these go on", async () => {
  const started: number[] = [];
  class BusyUploader extends RefusedUploader {
    protected override prepare = ({ id, stop }: CargonFile<undefined>): Promise<void> => {
      started.push(id);
      // Hangs until the file is stopped, which keeps its place in the lane taken.
      return new Promise((_resolve, reject) => stop.signal.addEventListener("abort", reject));
    };
  }
  const folder = mkdtempSync(join(tmpdir(), "nb-uploader-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "a");
  writeFileSync(path, "a");
  // With a block size of 0 a file of one byte counts as large, so each lane runs five at once.
  const options = { uploadFileBlockSize: 0, cacheThresholdLimitNum: 1, maxSingleRetryNum: 0 };
  const uploader = new BusyUploader(new WorkerQueue(), options);
  const file = (id: number, isBulk: boolean) => ({ id, path, size: 1, contentKey: "", isBulk, raw: undefined });
  uploader.add(Array.from({ length: 1000 }, (_, id) => file(id, true)));
  uploader.add(Array.from({ length: 20 }, (_, at) => file(2000 + at, false)));
  await vi.waitFor(() => expect(started).toHaveLength(10));
  uploader.pause(0);
  uploader.pause(2000);
  // File 5 takes the place of 0, and 2005 that of 2000: each pause lets the next file of the same
  // lane begin.
  await vi.waitFor(() =>
    expect(started.toSorted((a, b) => a - b)).toEqual([0, 1, 2, 3, 4, 5, 2000, 2001, 2002, 2003, 2004, 2005]),
  );
});
