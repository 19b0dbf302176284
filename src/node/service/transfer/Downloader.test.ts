import { randomBytes } from "node:crypto";
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import { Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";
import { hasRoomFor } from "@/node/service/transfer/download/hasRoomFor";
import { ContentThread } from "@/node/service/transfer/download/ContentThread";
import { openTestDownloader } from "@/node/service/transfer/engines.fixture";
import type { Download } from "@/node/service/transfer/Download";
import type { Misdeed } from "../../../../standins/faults";
import type { Cipher } from "../../../../standins/storage/content";

let temp: string;
let member: TestMember;
let downloads: ReturnType<typeof openTestDownloader>;
let spaceId: string;

beforeAll(async () => {
  temp = mkdtempSync(join(tmpdir(), "nb-downloads-"));
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.vid, "下载");
  downloads = openTestDownloader(member, temp);
});
afterEach(() => member.control.behave());
afterAll(() => member.close());

const put = (plain: Buffer, cipher: Cipher = "aes-128-cbc"): Promise<string> =>
  member.control.putFile(member.vid, spaceId, `${randomBytes(4).toString("hex")}.bin`, plain, { cipher });

const hasArrived = ({ finishedPath }: Download, plain: Buffer): boolean => readFileSync(finishedPath).equals(plain);
const filesOf = ({ downloadTmpPath }: Download): string[] =>
  readdirSync(temp).filter((name) => join(temp, name).startsWith(downloadTmpPath));

/** What storage was asked for since `from`, as first and last byte. */
async function rangesSince(from: number): Promise<string[]> {
  const seen = await member.control.requests({ peer: "storage", name: "download" });
  return seen.slice(from).map(({ sent }) => (sent as { range: string }).range.replace("bytes=", ""));
}
const countRequests = async (): Promise<number> => (await rangesSince(0)).length;

const contents: ReadonlyArray<{ name: string; bytes: number; cipher?: Cipher }> = [
  { name: "an empty file", bytes: 0 },
  { name: "a small one with the other cipher", bytes: 15, cipher: "sm4-cbc" },
  { name: "a full piece", bytes: 1_048_560 },
  { name: "more blocks than are fetched side by side", bytes: 21_000_000 },
  { name: "without a key", bytes: 5_000_000, cipher: "none" },
];
test.each(contents)("a file arrives byte for byte: $name", async ({ bytes, cipher }) => {
  const plain = randomBytes(bytes);
  const mission = await downloads.missionOf(await put(plain, cipher));
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
  expect(filesOf(mission)).toHaveLength(1);
});

const passing: ReadonlyArray<{ name: string; misdeed: Misdeed }> = [
  { name: "a cut in the middle of a block", misdeed: { kind: "cut", afterBytes: 1_500_000 } },
  { name: "half a block", misdeed: { kind: "half" } },
  { name: "a cookie that has run out", misdeed: { kind: "runOut" } },
  { name: "an error page of the block's length", misdeed: { kind: "page", status: 502 } },
];
test.each(passing)("a download gets over $name", async ({ misdeed }) => {
  const plain = randomBytes(6_000_000);
  const mission = await downloads.missionOf(await put(plain));
  await member.control.misbehave({ peer: "storage", name: "download", times: 1, misdeed });
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
});

const spoiled: ReadonlyArray<{ name: string; cipher: Cipher; misdeed: Misdeed; errorCode: number }> = [
  { name: "an error page in place of enciphered bytes", cipher: "aes-128-cbc", misdeed: { kind: "page" }, errorCode: -50830 },
  { name: "an error page in place of plain bytes", cipher: "none", misdeed: { kind: "page" }, errorCode: -50008 },
];
test.each(spoiled)("$name never becomes the file, and the next attempt begins anew", async ({ cipher, misdeed, errorCode }) => {
  const plain = randomBytes(3_000_000);
  const mission = await downloads.missionOf(await put(plain, cipher));
  await member.control.misbehave({ peer: "storage", name: "download", times: 1, misdeed });
  await expect(downloads.run(mission)).rejects.toMatchObject({ errorCode });
  expect(filesOf(mission)).toEqual([]);
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
});

test("a block that fails for good leaves what has come: the next attempt goes on in the middle of it", async () => {
  const plain = randomBytes(9_000_000);
  const mission = await downloads.missionOf(await put(plain));
  await member.control.misbehave({ peer: "storage", name: "download", misdeed: { kind: "cut", afterBytes: 1_000_000 } });
  await expect(downloads.run(mission)).rejects.toMatchObject({ errorCode: -50019 });
  expect(statSync(mission.downloadTmpPath).size).toBe(2 * 1_048_560);
  await member.control.behave();
  const before = await countRequests();
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
  expect(Math.min(...(await rangesSince(before)).map((range) => Number.parseInt(range, 10)))).toBe(2 * 1_048_576);
});

test("paused and started again at once, a download keeps what it has, and the first run leaves the second alone", async () => {
  const plain = randomBytes(30_000_000);
  const mission = await downloads.missionOf(await put(plain));
  const counts: number[] = [];
  const undo = downloads.downloader.on("Download", (_mission, count) => counts.push(count));
  const runs: Array<Promise<void>> = [];
  for (let pause = 0; pause < 3; pause++) {
    runs.push(downloads.run(mission));
    await expect
      .poll(() => existsSync(mission.downloadTmpPath) && statSync(mission.downloadTmpPath).size)
      .toBeGreaterThan(pause * 5e6);
    void downloads.downloader.cancel(mission);
  }
  runs.push(downloads.run(mission));
  await Promise.all(runs);
  undo();
  expect(hasArrived(mission, plain)).toBe(true);
  expect(counts.filter((count) => count === 0).length).toBeLessThan(2);
});

test("when the thread that writes has ended, a download does not go on into nothing", async () => {
  const thread = new ContentThread();
  const path = join(temp, "lost");
  const task = { path, finishedPath: `${path}.plain`, sizeBytes: 5, storedBytes: 5, md5: "", key: "", cipher: "aes" } as const;
  const file = await thread.open(task, new AbortController().signal);
  await thread.close();
  await expect(file.append(new Uint8Array(new SharedArrayBuffer(5)))).rejects.toThrow("ended");
  await thread.close();
});

test("on a full disk what fits is kept, and counts when there is room again", async () => {
  const plain = randomBytes(9_000_000);
  const mission = await downloads.missionOf(await put(plain));
  limitFileSize(5_000_000);
  await expect(downloads.run(mission))
    .rejects.toMatchObject({ errorCode: -50017 })
    .finally(() => limitFileSize("unlimited"));
  expect(statSync(mission.downloadTmpPath).size).toBeGreaterThan(3_000_000);
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
});

test("what can't fit is not begun", async () => {
  const mission = await downloads.missionOf(await put(randomBytes(100)));
  const before = await countRequests();
  await expect(downloads.run(Object.assign(mission, { size: 2 ** 50 }))).rejects.toMatchObject({ errorCode: -50017 });
  expect([await countRequests(), filesOf(mission)]).toEqual([before, []]);
  expect(await hasRoomFor("/proc/anything", 1)).toBe(true); // it tells no sizes, as some network disks
});

test("a complete file that was not put in its place is taken as it is; a damaged one is not, and comes again", async () => {
  const plain = randomBytes(2_000_000);
  const mission = await downloads.missionOf(await put(plain));
  await downloads.run(mission);
  const before = await countRequests();
  await downloads.run(mission);
  expect(await countRequests()).toBe(before);
  writeFileSync(mission.finishedPath, randomBytes(2_000_000));
  await expect(downloads.run(mission)).rejects.toMatchObject({ errorCode: -50008 });
  writeFileSync(mission.downloadTmpPath, randomBytes(3_000_000)); // longer than the file
  await downloads.run(mission);
  expect(hasArrived(mission, plain)).toBe(true);
});

const refusals = [
  { ret: -9010, handler: "handleFileNotFound", requests: 1 },
  { ret: -28010, handler: "handleFileNotPermission", requests: 1 },
  { ret: -25001, handler: undefined, requests: 1 },
  { ret: -5, handler: undefined, requests: 3 },
] as const;
test.each(refusals)("the drive server refuses with $ret", async ({ ret, handler, requests }) => {
  const fileId = await put(Buffer.from("a"));
  const mission = await downloads.missionOf(fileId);
  const seen = async () => (await member.control.requests({ peer: "drive", name: "disk/download" })).length;
  const before = await seen();
  await member.control.misbehave({ peer: "drive", name: "disk/download", misdeed: { kind: "ret", ret } });
  await expect(downloads.run(mission)).rejects.toMatchObject({ errorCode: -50005, cgiErrorCode: ret });
  expect((await seen()) - before).toBe(requests);
  if (handler) expect(downloads.refused[handler]).toHaveBeenCalledWith(fileId);
});

test("a download whose file the member may not have any more is refused at its end, though storage has given it all", async () => {
  const { control, vid, colleague } = member;
  const own = await control.addSpace(colleague, "借阅");
  const fileId = await control.putFile(colleague, own, "a.bin", randomBytes(6_000_000));
  const mission = await downloads.missionOf(fileId);
  // A repeated block takes its second.
  await control.misbehave({ peer: "storage", name: "download", times: 1, misdeed: { kind: "cut", afterBytes: 1_500_000 } });
  const end = downloads.run(mission);
  await expect.poll(() => existsSync(mission.downloadTmpPath)).toBe(true);
  await control.shareSpace(colleague, own, vid, Vldiskfilecomm_AuthType.kPreviewOnly);
  await expect(end).rejects.toMatchObject({ errorCode: -50005, cgiErrorCode: -28010 });
  expect(existsSync(mission.finishedPath)).toBe(false);
});

test("the server is asked for one address of a long download: it may count each as a download", async () => {
  const fileId = await put(randomBytes(6_000_000));
  const mission = await downloads.missionOf(fileId);
  const seen = async () => (await member.control.requests({ peer: "drive", name: "disk/download" })).length;
  const before = await seen();
  await member.control.misbehave({
    peer: "storage",
    name: "download",
    times: 1,
    misdeed: { kind: "cut", afterBytes: 1_500_000 },
  });
  await downloads.run(mission);
  expect((await seen()) - before).toBe(1);
});
