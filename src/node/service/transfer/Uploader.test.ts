/*
 * Drives a block uploader over a faked connection that answers with status 500, and follows the
 * failure through the handler that the Uploader attaches, down to the text that the fault reporter
 * gets.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { CargonUploader } from "@/node/service/transfer/blocks/CargonUploader";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { Upload } from "@/node/service/transfer/Upload";
import { Uploader, type UploaderParts } from "@/node/service/transfer/Uploader";

test("of blocks that storage refuses the developers hear, with the server that has answered and without its cookies", async () => {
  const path = join(mkdtempSync(join(tmpdir(), "nb-uploader-")), "a");
  writeFileSync(path, "a");
  const workers = new WorkerQueue();
  onTestFinished(async () => {
    await workers.clear();
    rmSync(join(path, ".."), { recursive: true });
  });
  const captureMessage = vi.fn<(text: string) => void>();
  FaultlogHelper.setReporter({ captureMessage, captureException: () => {}, addBreadcrumb: () => {} });

  const headers = { serverip: "10.0.0.7", "set-cookie": ["skey=secret"] };
  const road = { read: async () => ({ status: 500, headers, body: Buffer.alloc(0) }) };
  const blocks = new CargonUploader<Upload>(road as never, workers, { maxSingleRetryNum: 0 });
  const onError = vi.fn<() => void>();
  new Uploader({ blocks } as unknown as UploaderParts);
  // Set after the Uploader is made, because its constructor puts its own createFile here, which
  // would need the requests that this test leaves out.
  blocks.createFile = async () => ({ domain: "storage", fileKey: "0b", fileId: "1", isExist: false });
  // Listened for on the blocks themselves: the uploads were never added to the Uploader, so it
  // drops their fileError and emits no Error.
  blocks.on("fileError", onError);
  // Pictures of boards have no ids: the second must not end the first.
  blocks.add([1, 2].map((local_id) => ({ path, size: 1, raw: new Upload(Object.assign(new FileItem(), { local_id })) })));
  await vi.waitFor(() => expect(onError).toHaveBeenCalledTimes(2));
  const [text = ""] = captureMessage.mock.lastCall ?? [];
  // A reply makes it type 1. The bracket closes right after serverip, which shows that set-cookie
  // was taken out of the headers.
  expect(text).toContain('error type <1>, status[500], headers[{"serverip":"10.0.0.7"}]');
});
