import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { BaseUploader } from "@/node/service/transfer/blocks/BaseUploader";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";

class RefusedUploader extends BaseUploader<undefined> {
  override createFile = () => Promise.reject(new Error("the company's space is full"));
  protected prepare = async (): Promise<void> => {};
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
  const files = Array.from({ length: 100 }, (_, id) => ({ id, path, size: 1, contentKey: "", raw: undefined }));
  const onError = vi.fn<() => void>();
  uploader.on("fileError", onError);
  uploader.add(files);
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(files.length), { timeout: 20_000 });
  expect(made.mock.calls.length).toBeGreaterThan(0);
  expect(made.mock.calls.length).toBeLessThan(25);
});
