import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { DriveClient, LinkClient } from "../clients.fixture";
import type { Control } from "../control";
import type { Misdeed } from "../faults";
import { startStandins, type Standins } from "../index";
import { BareUpload, download } from "./storageClient.fixture";

let folder: string;
let standins: Standins;
let control: Control;
let drive: DriveClient;
let vid: string;
let spaceId: string;

/**
 * Called again by the test of a restart: the same profile folder brings back the space and the
 * files, while the client has to sign in anew.
 */
async function start(): Promise<void> {
  standins = await startStandins({ profile: join(folder, "one") });
  control = standins.control;
  const link = await LinkClient.open(standins.file);
  drive = await DriveClient.signIn(link);
  link.close();
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "standins-storage-"));
  await start();
  vid = drive.cookies["nimbra_uin"] ?? "";
  spaceId = await control.addSpace(vid, "传输");
});
afterAll(async () => {
  await standins.close();
  rmSync(folder, { recursive: true });
});

const uploadOf = (name: string, plain: Buffer, cipher?: string): BareUpload =>
  new BareUpload(drive, { space_id: spaceId, father_id: spaceId, name }, plain, cipher);

/**
 * The sizes sit at the edges of padding: 15 bytes leave room for one byte of it, and 1,048,560 are
 * 16 short of 1,048,576, so a whole block of padding fills the stored piece. 2,200,000 are two
 * such pieces and 102,880 bytes.
 */
const sizes: ReadonlyArray<{ name: string; bytes: number; cipher?: string; isFromPage?: boolean }> = [
  { name: "an empty file", bytes: 0 },
  { name: "one byte short of the cipher's block", bytes: 15 },
  { name: "a full piece, from a page", bytes: 1_048_560, isFromPage: true },
  { name: "two pieces and a bit", bytes: 2_200_000, cipher: "sm4-cbc" },
];
test.each(sizes)("what goes up comes down, enciphered and plain: $name", async ({ name, bytes, cipher, isFromPage = false }) => {
  const upload = uploadOf(name, randomBytes(bytes), cipher);
  upload.isFromPage = isFromPage;
  expect(await upload.register()).toMatchObject({ is_exist: false });
  await upload.sendAll();
  const { new_file_2: file } = await upload.report();
  expect(file).toMatchObject({ name, size: bytes, encry_key: upload.key, encry_size: upload.stored.length });
  // The digests on the control side have to agree with those in the report's answer.
  expect(await control.contentOf(file.file_id)).toMatchObject({ sizeBytes: bytes, md5: file.md5, sha: file.sha });

  const whole = await download(drive, file);
  expect([whole.status, whole.bytes.equals(upload.stored)]).toEqual([200, true]);
  const plain = await download(drive, file, { query: `&decrypt=1&filename=${encodeURIComponent(name)}&fileid=1` });
  expect(plain.bytes.equals(upload.plain)).toBe(true);
});

test("grown files have the same bytes for any range, and only who has asked for the download gets them", async () => {
  // 5 GiB, so that offsets do not fit into 32 bits.
  const file_id = await control.addFile(vid, spaceId, "大 & 5G?.zip", { sizeBytes: 5 * 1024 ** 3 });
  const read = async (from: number, length: number) => download(drive, { file_id }, { range: `${from}-${from + length - 1}` });
  // Starts 7 bytes into a cipher block of 16, and is longer than the 262,144 bytes that are grown
  // at a time, so both the skipping and the seam between two chunks are covered.
  const far = await read(4_999_999_991, 300_000);
  expect([far.status, far.headers["content-range"]]).toEqual([206, "bytes 4999999991-5000299990/5368709120"]);
  // 5,000,100,000 lies 100,009 bytes after the start of the first range; this one begins on a full
  // cipher block.
  expect((await read(5_000_100_000, 33)).bytes).toEqual(far.bytes.subarray(100_009, 100_042));
  // Every byte value occurs, so the content is not just zeros.
  expect(new Set(far.bytes).size).toBe(256);
  // The first offset after the last byte, so nothing is left to send.
  expect((await download(drive, { file_id }, { range: "5368709120-" })).status).toBe(416);
  expect((await download(drive, { file_id }, { range: "0-9", hasCookie: false })).status).toBe(403);
});

test("a new version takes the file's place, and stands beside it when a colleague was quicker; a report can be repeated", async () => {
  const colleague = (await control.members())[1]?.vid ?? "";
  const file_id = await control.putFile(vid, spaceId, "报告.txt", Buffer.from("one"));
  const [first] = await Promise.all([control.contentOf(file_id), control.shareSpace(vid, spaceId, colleague, AuthType.kEdit)]);
  const names = async () =>
    (await control.filesOf(vid, spaceId)).map(({ name }) => name).filter((name) => name.startsWith("报告"));
  const update = { update: true, update_file_id: file_id, update_store_id: first.storeId, update_conflict_bg: true };
  const [second, third] = [uploadOf("报告.txt", Buffer.from("two")), uploadOf("报告.txt", Buffer.from("three"))];
  // Both are complete before either is reported, and both start from the first version.
  for (const upload of [second, third]) {
    await upload.register();
    await upload.sendAll();
  }
  // Sent at the same time, not one after the other: still only one new version may come of it, and
  // both get the same answer.
  const [made, repeated] = await Promise.all([second.report(update), second.report(update)]);
  expect([made.new_file_2.file_id, made.update_conflict]).toEqual([file_id, undefined]);
  expect(repeated).toEqual(made);
  // The replaced version can still be fetched by its store id.
  expect((await download(drive, { file_id, store_id: first.storeId }, { query: "&decrypt=1" })).bytes.toString()).toBe("one");

  await control.putVersion(colleague, file_id, Buffer.from("theirs"));
  // Names the second version as its base, but the colleague's has taken that place meanwhile. The
  // file keeps "theirs" with 6 bytes, and "three" with 5 goes beside it.
  const late = await third.report({ ...update, update_store_id: second.registration.store_id });
  expect(late).toMatchObject({ update_conflict: true, conflict_file_2: { file_id, size: 6 }, new_file_2: { size: 5 } });
  // The repetition names another base than the first time and still gets the first answer, so no
  // third file appears.
  expect(await third.report(update)).toEqual(late);
  expect(await names()).toEqual(["报告.txt", late.new_file_2.name]);
});

test("blocks must fit what was registered; the report fails until all of it is there, and when it is something else", async () => {
  const upload = uploadOf("a.bin", randomBytes(1_500_000));
  const { key, dns } = await upload.register();
  await expect(upload.report()).rejects.toThrow("-1");
  // A digest that does not belong to the bytes: the block is refused and nothing of it is kept.
  await expect(upload.send(0, undefined, "0".repeat(32))).rejects.toThrow("-89111");
  // The second block comes first: the file holds 0 bytes, so a block at 1,048,576 would leave a
  // gap, and storage asks for offset 0.
  expect(await upload.send(1_048_576)).toEqual({ end: false, nextOffset: 0 });
  expect(await upload.send(0)).toEqual({ end: false, nextOffset: 1_048_576 });
  // One changed digit is enough for the key to be no longer accepted as a grant.
  upload.registration = { ...upload.registration, key: key.replace(/^./, (digit) => (digit === "0" ? "1" : "0")) };
  await expect(upload.send(1_048_576)).rejects.toThrow("403");

  upload.registration = { ...upload.registration, key, dns };
  // Random bytes of the right length with a fitting digest of their own pass as a block. The
  // upload is then complete by size, and only the digest of the whole tells that it is something
  // else.
  await upload.send(1_048_576, randomBytes(upload.stored.length - 1_048_576));
  await expect(upload.report()).rejects.toThrow("-1");
  // Both failed reports say "-1"; the recorded refusal tells this one from the report that came
  // too early.
  expect((await control.requests({ peer: "drive", name: "disk/filecreate" })).at(-1)?.refusal).toContain(
    "not what was registered",
  );
});

test("an upload goes on after a restart of the servers; what they hold complete under the same key is not sent again", async () => {
  const upload = uploadOf("weiter.bin", randomBytes(1_500_000));
  await upload.register();
  await upload.send(0);
  await standins.close();
  await start();
  upload.drive = drive;
  // The key from before the restart still opens, and the size of the file tells how far the upload
  // had come: the repeated block adds nothing and the answer points to the next one.
  expect(await upload.send(0)).toEqual({ end: false, nextOffset: 1_048_576 });
  await upload.send(1_048_576);
  const { store_id: before } = upload.registration;
  expect(await upload.register()).toMatchObject({ is_exist: true });
  // Known content gets a store id of its own, and the report works without another block being
  // sent.
  expect(upload.registration.store_id).not.toBe(before);
  expect((await upload.report()).new_file_2.name).toBe("weiter.bin");
});

/** The answer, or how it failed; "silence" when that is due and nothing comes for a while. */
const outcomeOf = <T>(promise: Promise<T>, { kind }: Misdeed): Promise<T | string> => {
  // A broken connection is known by its code, such as "ECONNRESET", any other failure by its
  // message.
  const outcome = promise.catch((error: NodeJS.ErrnoException) => error.code ?? error.message);
  // For the other kinds this promise never settles, so the race waits for the request alone.
  const patience = new Promise<string>((done) => kind === "silence" && setTimeout(done, 300, "silence"));
  return Promise.race([outcome, patience]);
};

/**
 * held is what storage has after the first block of 1,048,576 bytes. "next" and "lost" keep all of
 * it although the client hears otherwise, "half" keeps 524,288, and the others none.
 */
const onUploads: ReadonlyArray<{ misdeed: Misdeed; answer: unknown; held: number }> = [
  { misdeed: { kind: "next", offset: 77 }, answer: { end: false, nextOffset: 77 }, held: 1_048_576 },
  { misdeed: { kind: "half" }, answer: { end: false, nextOffset: 524_288 }, held: 524_288 },
  { misdeed: { kind: "ret", ret: -89_110 }, answer: "-89110", held: 0 },
  { misdeed: { kind: "ret", ret: 7 }, answer: "CARGONResponse return error code7", held: 0 },
  { misdeed: { kind: "runOut" }, answer: "403", held: 0 },
  { misdeed: { kind: "silence" }, answer: "silence", held: 0 },
  { misdeed: { kind: "cut" }, answer: "ECONNRESET", held: 0 },
  { misdeed: { kind: "lost" }, answer: "ECONNRESET", held: 1_048_576 },
];
test.each(onUploads)("a block meets $misdeed.kind, and storage has $held bytes afterwards", async ({ misdeed, answer, held }) => {
  const upload = uploadOf("a.bin", randomBytes(1_500_000));
  await upload.register();
  await control.misbehave({ peer: "storage", name: "cargon_handler", times: 1, misdeed });
  expect(await outcomeOf(upload.send(0), misdeed)).toEqual(answer);
  // A probe: the very last byte lies beyond what is held, so it is not appended, and the answer
  // names the true size.
  const beyond = upload.stored.subarray(-1);
  expect((await upload.send(upload.stored.length - 1, beyond)).nextOffset).toBe(held);
});

test("downloads misbehave: half a range, an error page of its length, a cut after some bytes, the version before", async () => {
  // Both versions have 300,000 bytes, so the same range is valid in either and only the bytes tell
  // them apart.
  const [old, present] = ["old", "new"].map((text) => Buffer.from(text.repeat(100_000))) as [Buffer, Buffer];
  const file_id = await control.putFile(vid, spaceId, "b.txt", old, { cipher: "none" });
  // Has to be read before the new version, which brings a store id of its own.
  const { storeId } = await control.contentOf(file_id);
  await control.putVersion(vid, file_id, present, "none");
  const read = async (misdeed: Misdeed) => {
    await control.misbehave({ peer: "storage", name: "download", times: 1, misdeed });
    return download(drive, { file_id }, { range: "100-299" });
  };
  const wanted = present.subarray(100, 300);
  expect((await read({ kind: "half" })).bytes).toEqual(wanted.subarray(0, 100));
  const page = await read({ kind: "page", status: 200 });
  // The page is as long as the range asked for, 200 bytes, so its length does not give it away.
  expect([page.status, page.headers["content-length"], page.bytes.toString()]).toEqual([
    200,
    "200",
    expect.stringContaining("<h1>"),
  ]);
  expect((await read({ kind: "stale", storeId })).bytes).toEqual(old.subarray(100, 300));
  await expect(read({ kind: "cut", afterBytes: 50 })).rejects.toThrow("aborted");
  const silence: Misdeed = { kind: "silence", afterBytes: 50 };
  expect(await outcomeOf(read(silence), silence)).toBe("silence");
  // The silent download is the last request on record, the cut one stands before it.
  expect((await control.requests({ peer: "storage" })).at(-2)).toMatchObject({
    sent: { range: "bytes=100-299" },
    answer: "cut after 50",
  });
  // The misdeeds are used up, and the same range comes whole again.
  expect((await download(drive, { file_id }, { range: "100-299" })).bytes).toEqual(wanted);
});
