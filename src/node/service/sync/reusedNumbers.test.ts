/*
 * Tests how the drive tells files and folders apart when the numbers the disk gives them mislead.
 * Before each test a member's space is synced once and the drive stopped, so that the disk and the
 * stored statIno can be changed while nothing watches. The drive is then started and, once it has
 * settled, what the server holds is compared with what the member did. Most of the checks map
 * paths to sizes, with -1 for folders.
 */
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { forgetBirthTimes } from "@/node/service/disk/birthTimes.fixture";
import { openTestMember } from "@/node/service/member.fixture";

// Called while the module loads, so it is in force before the first member is opened.
forgetBirthTimes();

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // readFileSync throws until the space's folder and its marker exist, and waitFor tries again
  // until then. Files are written only after that.
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), { timeout: 50_000 });
  // A file holds its own path as text, so its size gives it away: "plans/deep/one" is served with
  // 14 bytes.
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
  // The row is still found by the old path, because the drive has not run since the deletion.
  const row = await member.tables.files.getFileItemByDiskPath(spaceId, from);
  await member.tables.files.updateColumns(Object.assign(row!, { statIno: numberOf(to) }), ["statIno"]);
}

test("what the member deletes stays on the server though something new has its number, on a disk without times of birth", async () => {
  for (const path of ["single", "plans"]) rmSync(join(folder, path), { recursive: true });
  for (const path of ["new", "other/three", "other/deep/four"]) write(path, "new");
  // The nested pair matters too: both "plans" and the folder within it find their numbers on new
  // folders.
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
  // A rename keeps the number, so here the rows need no change by hand.
  renameSync(join(folder, "single"), join(folder, "renamed"));
  mkdirSync(join(folder, "new"));
  renameSync(join(folder, "plans"), join(folder, "new/plans"));
  await member.drive.start();
  await settle(member);
  const moved = { new: -1, "new/plans": -1, "new/plans/deep": -1, "new/plans/deep/one": 14, "new/plans/two": 9, renamed: 6 };
  expect(await servedIn(member, spaceId)).toEqual(moved);
});

/** As if the disk had been mounted anew: each file has the number that the next one had. */
async function numberAnew(paths: readonly string[]): Promise<void> {
  const rows = await Promise.all(paths.map((path) => member.tables.files.getFileItemByDiskPath(spaceId, path)));
  const numbers = paths.map(numberOf);
  // The last one wraps round: of five files, "a" gets the number of "b", and "e" at index 4 gets
  // numbers[5 % 5], that of "a".
  const changed = rows.map((row, at) => Object.assign(row!, { statIno: numbers[(at + 1) % numbers.length] }));
  await member.tables.files.updateColumns(changed, ["statIno"]);
}

const letters = ["a", "b", "c", "d", "e"];

/** Files of one size and time, on a disk that has been mounted anew since they went up. */
async function sendSeries(): Promise<void> {
  const unpacked = new Date(1_700_000_000_000);
  for (const letter of letters) {
    // "page a" to "page e" have 6 bytes each, so neither size, time nor number leads to the right
    // file.
    write(`series ${letter}`, `page ${letter}`);
    utimesSync(join(folder, `series ${letter}`), unpacked, unpacked);
  }
  await member.drive.start();
  await settle(member);
  await member.drive.stop();
  await numberAnew(letters.map((letter) => `series ${letter}`));
}

test.each(["is closed", "is at work"])(
  "renamed files of one size and time keep their content while the program %s",
  async (state) => {
    const { control, drive, vid } = member;
    await sendSeries();
    // At work, the drive meets the renames as they happen; closed, it finds all five at once when
    // it starts.
    if (state === "is at work") await drive.start();
    for (const letter of letters) renameSync(join(folder, `series ${letter}`), join(folder, `scan ${letter}`));
    if (state === "is closed") await drive.start();
    await settle(member);
    const served = (await control.filesOf(vid, spaceId)).filter(({ name }) => /^(series|scan)/.test(name));
    const contents = await Promise.all(served.map(async ({ id, name }) => [name, (await control.contentOf(id)).md5]));
    // Compared by hash, as a mix-up such as "page b" under "scan a" would leave all the sizes at
    // 6.
    expect(Object.fromEntries(contents)).toEqual(
      Object.fromEntries(letters.map((letter) => [`scan ${letter}`, createHash("md5").update(`page ${letter}`).digest("hex")])),
    );
  },
);

test("a deleted file stays on the server though another one of its size and time has its number by now", async () => {
  await sendSeries();
  // The row of "series a" now holds the number of "series b", which is still on the disk.
  rmSync(join(folder, "series a"));
  await member.drive.start();
  await settle(member);
  expect(await servedIn(member, spaceId)).toMatchObject(Object.fromEntries(letters.map((letter) => [`series ${letter}`, 6])));
});

test("a folder of the member's own that has the number of a deleted space's folder is none of the space's", async () => {
  rmSync(folder, { recursive: true });
  const own = join(member.folder, "own");
  mkdirSync(own);
  writeFileSync(join(own, "private"), "private");
  // The row of the space now points to the member's own folder, whose file must neither go up nor
  // vanish.
  await member.tables.rooms.updateStatIno(spaceId, String(statSync(own).ino));
  await member.drive.start();
  await settle(member);
  expect(readdirSync(own)).toEqual(["private"]);
  expect(await servedIn(member, spaceId)).not.toHaveProperty("private");
});
