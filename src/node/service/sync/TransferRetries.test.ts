/*
 * Drives TransferRetries with invented error and complete events and reads from a mocked `start`
 * which transfers it sets going again. `openRetries` builds the setting for each test, and from
 * then on a file is known by its position in the list of names. A `retryMs` of 1 lets the timed
 * retry happen within a test, while 1_000_000 rules it out, so that a start can only come from an
 * event or a direct call. That something does not start is shown by waiting 50 ms and looking
 * again.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { SyncFlag, TransformSubState } from "@/common/constants/fileItem";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/fileRules";
import { fileItem, openTestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { TransferRetries, type RetryParts } from "@/node/service/sync/TransferRetries";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { DriveTree } from "@/node/service/copies/DriveTree";
import { Download } from "@/node/service/transfer/Download";
import { Upload } from "@/node/service/transfer/Upload";

/**
 * Vitest moves `vi.mock` above the imports, so the function that its factory hands out must be
 * hoisted too. A value set by one test stays for the next ones, so a test that sets false has to
 * end with true.
 */
const hasRoomFor = vi.hoisted(() => vi.fn(async () => true));
vi.mock(import("@/node/service/transfer/download/hasRoomFor"), () => ({ hasRoomFor }));

/**
 * `Kind` decides both the class of the emitted items and the sub-state in which the rows are saved
 * as failed.
 */
async function openRetries(names: readonly string[], retryMs: number, Kind: typeof Upload | typeof Download = Upload) {
  const tables = await openTestTables();
  const { files, member } = tables;
  const disk = openTestDisk(() => member.driveRoot);
  const space = join(member.driveRoot, "Acme", "Space");
  mkdirSync(space, { recursive: true });
  disk.root.hold(await disk.root.identify());
  const uploads = names.map((name) =>
    fileItem(name, {
      file_id: "",
      file_type: uploadPlaceholderType,
      transformSubState: Kind === Upload ? TransformSubState.UploadFail : TransformSubState.DownloadFail,
      syncFlag: SyncFlag.Sync,
      uploadFilePath: join(space, name),
    }),
  );
  for (const { uploadFilePath } of uploads) writeFileSync(uploadFilePath, "x");
  await files.save(uploads, "test");

  const news = new EventEmitter();
  const start = vi.fn(async (_id: number) => {});
  // The comma expression subscribes first and then returns the function that unsubscribes.
  const missions = { start, on: (name: string, hear: () => void) => (news.on(name, hear), () => news.off(name, hear)) };
  const restarter = { restartUploadMission: async () => {} };
  const comparison = { compareSoon: () => {} };
  const parts = { files, disk, tree: new DriveTree(disk, files), missions, restarter, comparison, times: { retryMs } };
  // The cast through `unknown` switches off type checking, so a part that TransferRetries newly
  // needs is missed only when a test runs.
  const retries = new TransferRetries(parts as unknown as RetryParts);
  const stop = retries.listen();
  // Listening ends before the tables close, so that no later event leads to a read from closed
  // tables.
  onTestFinished(async () => {
    stop();
    await tables.close();
  });
  const items = uploads.map((upload) => new Kind(upload));
  // An error carries a single item, a completion an array of them. Listeners are called before
  // `emit` returns, but what they do asynchronously is still under way, hence the `waitFor` in the
  // tests.
  const fail = (at: number, errorCode = 1, cgiErrorCode?: number) =>
    news.emit(MSG_MISSION.ERROR, items[at], { errorCode, cgiErrorCode });
  const complete = (at: number) => news.emit(MSG_MISSION.COMPLETE, [items[at]]);
  // Keeps order and repetitions: if the second file was started twice and then the first, this
  // gives [1, 1, 0].
  const started = (): readonly number[] => start.mock.calls.map(([id]) => uploads.findIndex(({ local_id }) => local_id === id));
  return { files, retries, fail, complete, started };
}

test("a failed upload goes on, but never with the server's file that has come to its place", async () => {
  const { files, fail, started } = await openRetries(["mine.txt", "theirs.txt"], 1);
  await files.save(fileItem("theirs.txt", { diskPath: "theirs.txt" }), "test");
  for (const at of [0, 1]) fail(at);
  await vi.waitFor(() => expect(started()).toContain(0));
  await delay(50);
  expect(started()).not.toContain(1);
});

test("failed transfers wait no longer than what kept them off", async () => {
  const { retries, fail, complete, started } = await openRetries(["a", "b", "c"], 1_000_000);
  for (const at of [0, 1, 1]) fail(at); // the second time somebody else has tried it
  complete(2); // had never failed
  retries.retryFirst();
  // The order of the two does not matter here. That the double failure of 1 brought no additional
  // start shows in the total of 3 checked further down.
  await vi.waitFor(() => expect(new Set(started())).toEqual(new Set([0, 1])));
  for (const at of [0, 1]) fail(at);
  retries.retryFirst(); // only once
  complete(0);
  await vi.waitFor(() => expect(started().slice(2)).toEqual([1]));

  hasRoomFor.mockResolvedValue(false);
  fail(1, UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY);
  await vi.waitFor(() => expect(hasRoomFor).toHaveBeenCalled());
  // Without room the count stays at 3, two from the first round and one from the second; with room
  // the same call brings the fourth.
  await retries.lookForRoom();
  expect(started()).toHaveLength(3);
  hasRoomFor.mockResolvedValue(true);
  await retries.lookForRoom();
  await vi.waitFor(() => expect(started().slice(2)).toEqual([1, 1]));
});

test("a file that is damaged on the server is not fetched again whenever another one gets through", async () => {
  const { fail, complete, started } = await openRetries(["fine", "damaged"], 1_000_000);
  const getThrough = (): void => {
    for (const at of [0, 1]) fail(at);
    complete(0);
  };
  // Each round has to see its start before the next failure is sent, so that the count grows by
  // exactly one per round.
  for (let tries = 1; tries <= 5; tries++) {
    getThrough();
    await vi.waitFor(() => expect(started()).toHaveLength(tries));
  }
  // The sixth round is the same as the five before, yet brings no start: the completions of others
  // help a failing file only five times.
  getThrough();
  await delay(50);
  expect(started()).toEqual([1, 1, 1, 1, 1]);
});

test("what the server had no room for goes up as soon as another file gets through, what it has refused does not", async () => {
  const { fail, complete, started } = await openRetries(["big", "forbidden", "small"], 1_000_000);
  fail(0, UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON, -9021);
  fail(1, UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION, -28010);
  complete(2); // saved after the member had made room
  await vi.waitFor(() => expect(started()).toEqual([0]));
  await delay(50);
  expect(started()).toEqual([0]);
});

// No completion and no timer can have caused the first start, so the failure itself did. The
// second failure with the same codes no longer does.
test("a file whose version was replaced before it could come is asked for at once, and then only now and then", async () => {
  const { fail, started } = await openRetries(["saved twice"], 1_000_000, Download);
  fail(0, DownloadError.GET_URL_FAIL, -9046);
  await vi.waitFor(() => expect(started()).toEqual([0]));
  fail(0, DownloadError.GET_URL_FAIL, -9046);
  await delay(50);
  expect(started()).toEqual([0]);
});

/**
 * In the download row both cases share one error code, so only the server's code, -5 or -28010,
 * tells them apart. In the upload rows both codes differ.
 */
const troubles = [
  {
    name: "download",
    kind: Download,
    trouble: DownloadError.GET_URL_FAIL,
    refusal: DownloadError.GET_URL_FAIL,
  },
  {
    name: "upload",
    kind: Upload,
    trouble: UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON,
    refusal: UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION,
  },
  {
    name: "complete upload",
    kind: Upload,
    trouble: UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED,
    refusal: UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION,
  },
];
test.each(troubles)("after a trouble of the server's own a $name goes on, a refused one does not", async (how) => {
  const { fail, started } = await openRetries(["troubled", "closed"], 1, how.kind);
  // The refused file fails first, so by the time the other one starts it has had at least as long
  // to be retried.
  fail(1, how.refusal, -28010);
  fail(0, how.trouble, -5);
  await vi.waitFor(() => expect(started()).toEqual([0]));
  await delay(50);
  expect(started()).toEqual([0]);
});

test("thousands that the server has no room for are not all read again whenever another file gets through", async () => {
  const names = Array.from({ length: 30 }, (_, at) => `${at}`);
  const { fail, complete, started } = await openRetries([...names, "small"], 1_000_000);
  for (const at of names.keys()) fail(at, UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP, -9020);
  complete(30);
  // One completion releases ten of the 30 that wait.
  await vi.waitFor(() => expect(started()).toHaveLength(10));
  complete(0); // one of them had room, and others may
  // The set counts different files and the length below counts all starts; both being 20 means
  // that the second ten are new ones and none was started twice.
  await vi.waitFor(() => expect(new Set(started()).size).toBe(20));
  await delay(50);
  expect(started()).toHaveLength(20);
});

test("a file that is damaged on the server is not fetched again without end", async () => {
  const { retries, fail, started } = await openRetries(["damaged", "late"], 1);
  for (let times = 1; times <= 6; times++) {
    // Both fail in every round and differ only in the error code. The late one is started all six
    // times, the damaged one five times, so the limit depends on the kind of error.
    for (const at of [0, 1]) fail(at, at === 0 ? DownloadError.DOWNLOAD_DONE_HASH_ERROR : DownloadError.DOWNLOAD_BLOCK_TIMEOUT);
    await vi.waitFor(() => expect(started().filter((at) => at === 1)).toHaveLength(times));
    await delay(50);
  }
  expect(started().filter((at) => at === 0)).toHaveLength(5);
  expect(retries.isIdle).toBe(false);
});
