/*
 * Uploads real files to the test member's storage and checks, by size and SHA-1, that the server
 * ends up with what lies on disk. The member serves the whole run, and the uploader is shared
 * except where a test restarts it, so tests make files of their own and tell their blocks apart by
 * `fileId`. Faults are ordered with `misbehave`, files are changed from a `fileUpload` listener,
 * and interrupted uploads are handed back to `resumeUpload`.
 */
import { createHash, randomBytes } from "node:crypto";
import { appendFileSync, chmodSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";
import { CdnUploader } from "@/node/service/transfer/blocks/CdnUploader";
import { CargonUploader } from "@/node/service/transfer/blocks/CargonUploader";
import { WorkerQueue } from "@/node/service/transfer/blocks/WorkerQueue";
import { openTestUploader, testRoad } from "@/node/service/transfer/engines.fixture";
import type { EarlierUpload, UploadedFile } from "@/node/service/transfer/engines";
import type { PieceCipher } from "@/node/service/transfer/pieceCipher";
import type { Misdeed } from "../../../../../standins/faults";

const folder = mkdtempSync(join(tmpdir(), "nb-uploads-"));
let member: TestMember;
let uploads: ReturnType<typeof openTestUploader>;
type Upload = ReturnType<(typeof uploads)["newUpload"]>;

beforeAll(async () => {
  member = await openTestMember();
  uploads = openTestUploader(member, await member.control.addSpace(member.vid, "上传"));
});
afterEach(() => member.control.behave());
afterAll(() => member.close());

function write(plain: Buffer): string {
  const path = join(folder, `${randomBytes(4).toString("hex")}.bin`);
  writeFileSync(path, plain);
  return path;
}

async function send(upload: Upload): Promise<UploadedFile> {
  // Asked for before `add`, or a quick end could go by unseen.
  const ending = uploads.ending(upload.id);
  uploads.uploader.add([upload]);
  const { file, errorCode } = await ending;
  expect(errorCode).toBeUndefined();
  return file;
}

/** The server has what lies at the path now. */
async function expectArrived(file: UploadedFile, path: string): Promise<void> {
  // Read again at this moment, because some tests change the file while it is sent.
  const plain = readFileSync(path);
  const held = await member.control.contentOf(await uploads.report(file));
  expect(held).toMatchObject({ sizeBytes: plain.length, sha: createHash("sha1").update(plain).digest("hex") });
}

/** Where the blocks of the file began, as stored. */
async function offsetsOf({ fileId }: Pick<UploadedFile, "fileId">): Promise<number[]> {
  const seen = await member.control.requests({ peer: "storage", name: "cargon_handler" });
  // Blocks that were sent under another registration carry another store id and are left out.
  return seen.flatMap(({ sent }) => {
    const { storeId, offset } = sent as { storeId: string; offset: number };
    return storeId === fileId ? [offset] : [];
  });
}

/**
 * The sizes are edges: no bytes at all, exactly one piece, and 6_000_001 bytes, which make five
 * full pieces and a sixth of 757_201.
 */
const contents: ReadonlyArray<{ name: string; bytes: number; cipher?: PieceCipher }> = [
  { name: "an empty file", bytes: 0 },
  { name: "a full piece", bytes: 1_048_560 },
  { name: "several pieces with the other cipher", bytes: 6_000_001, cipher: "sm4" },
];
test.each(contents)("the server gets what the file holds: $name", async ({ bytes, cipher = "aes" }) => {
  uploads.cipher.value = cipher;
  const path = write(randomBytes(bytes));
  await expectArrived(await send(uploads.newUpload(path)), path);
});

test("files without a key go as they are, in smaller blocks", async () => {
  const path = write(randomBytes(2_000_000));
  const { uploader, ending } = uploads.restart(new CargonUploader(testRoad(), new WorkerQueue(1)));
  const upload = uploads.newUpload(path);
  Object.assign(upload.raw, { fileInfoEncryKey: "" });
  const end = ending(upload.id);
  uploader.add([upload]);
  const { file } = await end;
  // The first block holds 1_048_560 bytes and the second 524_288, the default block size of
  // CargonUploader, which leads to 1_572_848. The last block has the remaining 427_152.
  expect(await offsetsOf(file)).toEqual([0, 1_048_560, 1_572_848]);
  await expectArrived(file, path);
});

test("what the server has under the same key is not sent again", async () => {
  const path = write(randomBytes(2_000_000));
  const upload = uploads.newUpload(path);
  await uploads.report(await send(upload));
  // The same content under the same key: the registration answers with `isExist`, `_doFileSend` is
  // skipped, and no block carries the new id.
  const again = await send({ ...uploads.newUpload(path), contentKey: upload.contentKey, raw: upload.raw });
  expect(await offsetsOf(again)).toEqual([]);
  await expectArrived(again, path);
});

const passing: ReadonlyArray<{ name: string; misdeed: Misdeed; times?: number }> = [
  { name: "a lock", misdeed: { kind: "ret", ret: -89_110 }, times: 2 },
  { name: "half a block", misdeed: { kind: "half" } },
  { name: "a wrong next offset", misdeed: { kind: "next", offset: 77 }, times: 2 },
  { name: "a lost answer", misdeed: { kind: "lost" } },
  { name: "a reply that is none", misdeed: { kind: "text", text: "<html>" } },
  { name: "a registration that has run out", misdeed: { kind: "runOut" } },
];
test.each(passing)("an upload gets over $name", async ({ misdeed, times = 1 }) => {
  const path = write(randomBytes(3_500_000));
  // The fault begins with the second request, so the upload has to recover midway and not at its
  // start.
  await member.control.misbehave({ peer: "storage", name: "cargon_handler", nth: 2, times, misdeed });
  await expectArrived(await send(uploads.newUpload(path)), path);
});

/**
 * The request counts follow from the limits in BaseUploader: the first try and three repeats make
 * 4, and five standstills make 5. An offset past the end and a wrong checksum are final with the
 * first answer.
 */
const failing: ReadonlyArray<{ name: string; misdeed: Misdeed; errorCode: number; requests: number }> = [
  { name: "refuses a block again and again", misdeed: { kind: "status", status: 500 }, errorCode: -60031, requests: 4 },
  { name: "wants the same block for ever", misdeed: { kind: "next", offset: 0 }, errorCode: -60031, requests: 5 },
  { name: "goes on behind the end", misdeed: { kind: "next", offset: 9e9 }, errorCode: -60006, requests: 1 },
  { name: "finds a wrong checksum", misdeed: { kind: "ret", ret: -89_111 }, errorCode: -60019, requests: 1 },
];
test.each(failing)("an upload fails when storage $name", async ({ misdeed, errorCode, requests }) => {
  const upload = uploads.newUpload(write(randomBytes(3_500_000)));
  const ending = uploads.ending(upload.id);
  await member.control.misbehave({ peer: "storage", name: "cargon_handler", misdeed });
  uploads.uploader.add([upload]);
  const { file, errorCode: code } = await ending;
  // A failed upload keeps its `fileId`, so its requests can still be counted.
  expect([code, (await offsetsOf(file)).length]).toEqual([errorCode, requests]);
});

/** Calls it when the upload has sent its first block. */
function whenUnderWay(upload: Upload, act: (file: UploadedFile) => void): void {
  const undo = uploads.uploader.on("fileUpload", (_percent, file) => {
    // The first event comes before any block is sent, with `uploadedSize` still at 0.
    if (file.id !== upload.id || file.uploadedSize === 0) return;
    // Taken off before `act`, which therefore runs once even if it causes further events.
    undo();
    act(file);
  });
}

/**
 * `registrations` shows whether the content counted as new: 2 when the upload began anew, 1 when a
 * second reading gave the same digests.
 */
const changes: ReadonlyArray<{ name: string; change: (path: string) => void; registrations: number }> = [
  { name: "grows", change: (path) => appendFileSync(path, "more"), registrations: 2 },
  { name: "is replaced by a shorter one", change: (path) => writeFileSync(path, randomBytes(1_500_000)), registrations: 2 },
  { name: "only gets other rights", change: (path) => chmodSync(path, 0o600), registrations: 1 },
  {
    name: "gets other bytes and its old time",
    // The length is the same, and atime and mtime are put back, so size and mtime give nothing
    // away. `utimes` cannot set the ctime, which still moves.
    change: (path) => {
      const { atime, mtime } = statSync(path);
      writeFileSync(path, randomBytes(5_000_000));
      utimesSync(path, atime, mtime);
    },
    registrations: 2,
  },
];
test.each(changes)("a file that $name while it is sent arrives as it is in the end", async ({ change, registrations }) => {
  const path = write(randomBytes(5_000_000));
  // A whole second survives the way through `Date`, which holds milliseconds, so the last case can
  // restore exactly this mtime.
  utimesSync(path, 1e9, 1e9);
  const upload = uploads.newUpload(path);
  whenUnderWay(upload, () => change(path));
  const before = uploads.registered.length;
  await expectArrived(await send(upload), path);
  expect(uploads.registered.length - before).toBe(registrations);
});

test("a file that never rests fails, and one that is gone does so at once", async () => {
  const restless = uploads.newUpload(write(randomBytes(3_000_000)));
  // Grows the file at each of its progress events, so no pass finds it at rest. After three fresh
  // starts the upload gives up.
  const undo = uploads.uploader.on("fileUpload", (_percent, { id }) => id === restless.id && appendFileSync(restless.path, "x"));
  const ending = uploads.ending(restless.id);
  uploads.uploader.add([restless]);
  expect((await ending).errorCode).toBe(-60033);
  undo();
  const gone = uploads.newUpload(write(randomBytes(5_000_000)));
  whenUnderWay(gone, () => rmSync(gone.path));
  const end = uploads.ending(gone.id);
  uploads.uploader.add([gone]);
  // Timing decides which step misses the file first, so either of two codes will do.
  expect([-60022, -60023]).toContain((await end).errorCode);
});

/** Stops an upload after some blocks; answers what its owner would hand over to go on. */
async function interrupt(path: string): Promise<EarlierUpload & Upload> {
  const upload = uploads.newUpload(path);
  const file = await new Promise<UploadedFile>((done) => {
    whenUnderWay(upload, (sent) => {
      // Cancelling leaves the registration and `uploadedSize` on the file object, from which the
      // fields below are taken.
      uploads.uploader.cancel(upload.id);
      done(sent);
    });
    uploads.uploader.add([upload]);
  });
  const { sha, md5, source, fileId, uploadedSize, name } = file;
  // The type UploadedFile does not tell of these two, but a CargonFile has them, and
  // `isRegistered` needs both when the upload is resumed.
  const { uploadDomain, fileKey } = file as UploadedFile & { uploadDomain: string; fileKey: string };
  return { ...upload, name, sha, md5, source, fileId, uploadedSize, uploadDomain, fileKey };
}

const resumptions: ReadonlyArray<{
  name: string;
  isRestarted?: boolean;
  isChanged?: boolean;
  isEarlierRow?: boolean;
  hasOtherKey?: boolean;
  /**
   * True when the blocks continue under the old `fileId`, false when the file was registered
   * again.
   */
  goesOn: boolean;
}> = [
  { name: "goes on where it stood", goesOn: true },
  { name: "goes on after a restart, with the cipher that it began with", isRestarted: true, goesOn: true },
  { name: "begins anew when the file has changed", isChanged: true, goesOn: false },
  { name: "begins anew when nobody knows its cipher", isEarlierRow: true, goesOn: false },
  { name: "begins anew when a colleague's version has brought another key", hasOtherKey: true, goesOn: false },
];
test.each(resumptions)("an upload that was paused $name", async (how) => {
  const { isRestarted, isChanged, isEarlierRow, hasOtherKey, goesOn } = how;
  uploads.cipher.value = "aes";
  const path = write(randomBytes(6_000_000));
  const earlier = await interrupt(path);
  // The cipher for new uploads changes in between. An upload that goes on must keep to the first
  // one, or the content would not match in the end.
  uploads.cipher.value = "sm4";
  // The length stays the same, so the size alone does not show the change.
  if (isChanged) writeFileSync(path, randomBytes(6_000_000));
  // Blocks sent so far under the old id, and thus the index of the first one after the resumption.
  const before = (await offsetsOf(earlier)).length;
  const { uploader, ending } = isRestarted ? uploads.restart() : uploads;
  const end = ending(earlier.id);
  if (hasOtherKey) Object.assign(earlier.raw, { fileInfoEncryKey: CdnUploader.GenerateRandomKey128() });
  // `contentKey` is read after the key may have been swapped, so it agrees with the one in `raw`.
  uploader.resumeUpload({ ...earlier, contentKey: earlier.raw.fileInfoEncryKey, ...(isEarlierRow && { source: "" }) });
  const { file, errorCode } = await end;
  expect(errorCode).toBeUndefined();
  expect(file.fileId === earlier.fileId).toBe(goesOn);
  // A piece of 1_048_560 bytes takes 1_048_576 in storage, 16 more. Going on at 2_097_120 of the
  // local file therefore means 2_097_152 there.
  if (goesOn) expect((await offsetsOf(file))[before]).toBe((earlier.uploadedSize / 1_048_560) * 1_048_576);
  await expectArrived(file, path);
});
