import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { forgetBirthTimes } from "@/node/service/disk/birthTimes.fixture";
import { openTestMember } from "@/node/service/member.fixture";

forgetBirthTimes();

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), { timeout: 50_000 });
  for (const path of ["single", "plans/deep/one", "plans/two"]) write(path, path);
  await member.drive.start();
  await settle(member);
  await member.drive.stop();
});
afterEach(() => member.close());

function write(path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}

const numberOf = (path: string): string => String(statSync(join(folder, path)).ino);

/** As if the disk had given the number of the deleted entry to the new one. */
async function passOnNumber(from: string, to: string): Promise<void> {
  const row = await member.tables.files.getFileItemByDiskPath(spaceId, from);
  await member.tables.files.updateColumns(Object.assign(row!, { statIno: numberOf(to) }), ["statIno"]);
}

test("what the member deletes stays on the server though something new has its number, on a disk without times of birth", async () => {
  for (const path of ["single", "plans"]) rmSync(join(folder, path), { recursive: true });
  for (const path of ["new", "other/three", "other/deep/four"]) write(path, "new");
  for (const [from, to] of Object.entries({ single: "new", plans: "other", "plans/deep": "other/deep" }))
    await passOnNumber(from, to);
  await member.drive.start();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({
    single: 6,
    plans: -1,
    "plans/deep": -1,
    "plans/deep/one": 14,
    "plans/two": 9,
    new: 3,
    other: -1,
    "other/three": 3,
    "other/deep": -1,
    "other/deep/four": 3,
  });
});

test("what has only moved is known again on such a disk", async () => {
  renameSync(join(folder, "single"), join(folder, "renamed"));
  mkdirSync(join(folder, "new"));
  renameSync(join(folder, "plans"), join(folder, "new/plans"));
  await member.drive.start();
  await settle(member);
  const moved = { new: -1, "new/plans": -1, "new/plans/deep": -1, "new/plans/deep/one": 14, "new/plans/two": 9, renamed: 6 };
  expect(await servedIn(member, spaceId)).toEqual(moved);
});

test("a folder of the member's own that has the number of a deleted space's folder is none of the space's", async () => {
  rmSync(folder, { recursive: true });
  const own = join(member.folder, "own");
  mkdirSync(own);
  writeFileSync(join(own, "private"), "private");
  await member.tables.rooms.updateStatIno(spaceId, String(statSync(own).ino));
  await member.drive.start();
  await settle(member);
  expect(readdirSync(own)).toEqual(["private"]);
  expect(await servedIn(member, spaceId)).not.toHaveProperty("private");
});
