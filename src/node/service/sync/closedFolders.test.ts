/*
 * Runs a test member's drive against folders that can't be entered and a disk that fails to read,
 * and checks that nothing is lost, overwritten or announced twice. Before each test a new member
 * gets a space, and the wait for its .Nimbra file shows that the folder is there to write to. The
 * sync tests start the drive themselves, since some need files that lie there before the first
 * comparison. The polls allow up to fifty seconds, while fixed delays in multiples of retryMs give
 * wrong behaviour time to show.
 */
import { createHash } from "node:crypto";
import { chmodSync, chownSync, existsSync, mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { breakDisk, mendDisk } from "@/node/service/disk/brokenDisk.fixture";
import { openTestMember } from "@/node/service/member.fixture";

const nobody = 65_534;
const patience = { timeout: 50_000 };

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

/** Root may enter everything. */
beforeAll(() => {
  if (process.getuid!() !== 0) return;
  const own = mkdtempSync(join(tmpdir(), "ordinary-"));
  chownSync(own, nobody, nobody);
  // Has to come before TMPDIR is set, because tmpdir() reads that variable and would then name the
  // new folder instead of its parent, which the ordinary user must be able to pass through.
  chmodSync(tmpdir(), 0o755);
  process.env["TMPDIR"] = own;
  // The group goes first: once the user is changed, the process may no longer change its group.
  process.setgid!(nobody);
  process.setuid!(nobody);
});
beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), patience);
});
afterEach(() => member.close());

const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const read = (path: string): string => readFileSync(join(folder, path), "utf8");
/**
 * Looks by name alone, whatever the folder, so a name may occur just once in the space.
 */
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;

const closings = [
  { what: "can't be entered", close: (path: string) => chmodSync(path, 0), open: (path: string) => chmodSync(path, 0o755) },
  { what: "the disk fails to read", close: breakDisk, open: mendDisk },
];
test.each(closings)(
  "what colleagues do in a folder that $what holds once it is back, and what is beside it goes on",
  async (closing) => {
    const { control, colleague, corpId, drive } = member;
    for (const path of ["plans/saved", "plans/deleted", "beside/saved too"]) write(path, "old");
    await drive.start();
    await settle(member);
    closing.close(join(folder, "plans"));
    await control.putVersion(colleague, await idOf("saved"), Buffer.from("theirs"));
    await control.putVersion(colleague, await idOf("saved too"), Buffer.from("theirs"));
    await control.removeFile(colleague, await idOf("deleted"));
    await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
    await expect.poll(() => read("beside/saved too"), patience).toBe("theirs");
    // With the folder still closed, retries and a full comparison get their chance to mistake its
    // unreadable files for deleted ones. The checks after opening would show it.
    await delay(2 * shortTimes.retryMs);
    drive.compareAll();
    await delay(2 * shortTimes.retryMs);

    closing.open(join(folder, "plans"));
    await expect.poll(() => read("plans/saved"), patience).toBe("theirs");
    await settle(member);
    expect(existsSync(join(folder, "plans/deleted"))).toBe(false);
    // Folders count as -1 and files by their bytes: "theirs" has 6, "old" would have 3.
    expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/saved": 6, beside: -1, "beside/saved too": 6 });
  },
);

test("the member hears once of a new folder that can't be read, and what is in it goes up when it can", async () => {
  const { boxes, drive } = member;
  await drive.start();
  write("restored/plan", "plan");
  chmodSync(join(folder, "restored"), 0);
  await expect.poll(() => boxes, patience).toMatchObject([{ message: "上传失败", values: { x: "资料/restored" } }]);
  // Three more retries fail in this time, and none of them may add a second box.
  await delay(3 * shortTimes.retryMs);
  expect(boxes).toHaveLength(1);
  chmodSync(join(folder, "restored"), 0o755);
  await expect.poll(() => servedIn(member, spaceId), patience).toEqual({ restored: -1, "restored/plan": 4 });
});

test.each(["the drive folder", "a folder in it"])(
  "a save that keeps size and time goes up though the disk fails to read %s just then",
  async (what) => {
    // "old" and "new" both have three bytes and get the same modification time, 1,000 seconds
    // after the epoch, so a comparison of size and time alone would miss the second save.
    const save = (text: string): void => {
      write("plan", text);
      utimesSync(join(folder, "plan"), 1_000, 1_000);
    };
    save("old");
    await member.drive.start();
    await settle(member);
    breakDisk(what === "the drive folder" ? dirname(member.folder) : folder);
    save("new");
    await delay(3 * shortTimes.retryMs);
    mendDisk();
    const { control, vid } = member;
    const served = async (): Promise<string> => {
      const [plan] = await control.filesOf(vid, spaceId);
      return (await control.contentOf(plan!.id)).md5;
    };
    // The size is 3 before and after, so only the digest tells which text went up.
    await expect.poll(served).toBe(createHash("md5").update("new").digest("hex"));
  },
);

test("a folder that may not be read is no upload of too many files, and its card says why it stays here", async () => {
  const closed = mkdtempSync(join(tmpdir(), "closed-"));
  chmodSync(closed, 0);
  expect(await member.FileManager.checkUploadFilesIsOverlimit([closed])).toBe(false);
  await member.FileOperationManager.upload([closed], spaceId, spaceId, "Client");
  expect(await member.FileOperationManager.getTasks()).toMatchObject([{ errorCode: UploadError.LOCAL_FILE_CLOSED }]);
});
