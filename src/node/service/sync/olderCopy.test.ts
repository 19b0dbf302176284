/*
 * Puts older copies of a drive folder back under a working sync client and checks that neither the
 * served files nor the local ones lose their newer state. Each test first lets the folder settle,
 * since a copy taken earlier would hold files the server has not yet got, then makes newer
 * changes, restores, and compares sizes and texts. The helpers read the member, space and paths
 * that `beforeEach` sets anew, so they work only once it has run. Served sizes are in bytes, with
 * -1 for a folder.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { DriveComparison } from "@/node/service/sync/DriveComparison";
import { servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openTestMember } from "@/node/service/member.fixture";

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;
let root: string;

beforeEach(async () => {
  member = await openTestMember({ times: { ...shortTimes, restoreQuietMs: 3_000 } }); // a busy machine copies slowly
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  // One level above the member's folder, so that a copy of it takes along the mark file at its
  // top, which `copySlowly` handles apart from the rest.
  root = dirname(member.folder);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), { timeout: 50_000 });
  await member.drive.start();
});
afterEach(() => member.close());

function write(path: string, text: string): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}

/**
 * Looks for a bare name, not a path, so a name has to be unique in the space; one that is absent
 * makes the lookup throw.
 */
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;
const hear = () => member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
/**
 * Keys are paths below `top`: the slice cuts off `top` and the separator after it, so
 * `<top>/plans/x` becomes `plans/x`. Empty folders leave no trace, and the mark files are passed
 * over because they differ without any change by the member.
 */
const textsIn = (top: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(top, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name !== ".Nimbra")
      .map((entry) => join(entry.parentPath, entry.name))
      .map((path) => [path.slice(top.length + 1), readFileSync(path, "utf8")]),
  );

/** As tools for backups do it. */
const copy = (from: string, to: string): void => cpSync(from, to, { recursive: true, preserveTimestamps: true, force: true });

/** One file after the other, and the mark last. */
async function copySlowly(from: string, to: string): Promise<void> {
  const files = Object.keys(textsIn(join(from, "Acme"))).map((file) => join("Acme", file));
  // With the mark last, the client meets old files beside a newer mark for nearly the whole copy
  // and cannot rely on the mark to announce them.
  for (const path of [...files.toSorted().toReversed(), ".Nimbra"]) {
    copy(join(from, path), join(to, path));
    // The pause is longer than `changeMs`, so the files do not all arrive within one such
    // interval.
    await delay(1.5 * shortTimes.changeMs);
  }
}

type Way = { readonly name: string; readonly isRunning: boolean; readonly restore: () => void | Promise<void> };
const ways: readonly Way[] = [
  { name: "is copied over it while it is at work", isRunning: true, restore: () => copy(`${root}-backup`, root) },
  { name: "is slowly copied over it while it is at work", isRunning: true, restore: () => copySlowly(`${root}-backup`, root) },
  {
    name: "is copied over it while the program is closed",
    isRunning: false,
    restore: () => copy(`${root}-backup`, root),
  },
  {
    name: "takes its place while it is at work",
    isRunning: true,
    // Unlike the copies, this also takes away what was made since the backup, such as `new` and
    // `projects`. The old tree has to go first, as a rename does not replace a folder that has
    // something in it.
    restore: () => {
      rmSync(root, { recursive: true });
      renameSync(`${root}-backup`, root);
    },
  },
];
test.each(ways)("an older copy of the drive folder that $name sets nothing back", async ({ isRunning, restore }) => {
  const { control, colleague, drive } = member;
  for (const path of ["same", "theirs", "mine", "deleted", "renamed", "plans/deep/inner"]) write(path, `old ${path}`);
  await settle(member);
  // The colleague's and the member's changes all come after this copy, so each of them is
  // something that the restore could undo.
  copy(root, `${root}-backup`);
  await control.putVersion(colleague, await idOf("theirs"), Buffer.from("their next version"));
  await control.removeFile(colleague, await idOf("deleted"));
  await control.renameFile(colleague, await idOf("renamed"), "new name");
  await hear();
  write("mine", "my next version");
  write("new", "since then");
  renameSync(join(folder, "plans"), join(folder, "projects"));
  await settle(member);
  const served = await servedIn(member, spaceId);
  const here = textsIn(folder);

  if (!isRunning) await drive.stop();
  await restore();
  if (!isRunning) await drive.start();
  // The list must equal this one message, so a notice for each file would fail here.
  await expect
    .poll(() => member.boxes.map(({ message }) => message), { timeout: 60_000 })
    .toEqual(["同步文件夹已恢复为较早的版本"]);
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual(served);
  expect(textsIn(folder)).toEqual(here);
  const old = { theirs: "old theirs", mine: "old mine", deleted: "old deleted" };
  // The old texts are set aside in a folder next to the member's own. `toMatchObject` leaves room
  // for other old files there.
  expect(textsIn(join(`${member.folder}（旧版本）`, "资料"))).toMatchObject(old);
  write("mine", "and on");
  await settle(member);
  // `and on` has 6 bytes: syncing goes on as usual after the restore, and nothing else that is
  // served changes.
  expect(await servedIn(member, spaceId)).toEqual({ ...served, mine: 6 });
});

test("what the member saves right after a backup has come back goes up, and replaces no newer version", async () => {
  const { control, colleague } = member;
  write("plan", "old plan");
  await settle(member);
  copy(root, `${root}-backup`);
  await control.putVersion(colleague, await idOf("plan"), Buffer.from("their next plan"));
  await hear();
  await settle(member);
  await delay(1_000);
  copy(`${root}-backup`, root);
  write("plan", "old plan, edited");
  write("notes/today", "new");
  // Sorted by number, since the default order compares strings and would put 15 before 3.
  const sizes = async () => Object.values(await servedIn(member, spaceId)).toSorted((one, other) => one - other);
  // Both plans are served, theirs with 15 bytes and the edited old one with 16, beside `notes`
  // (-1) and `notes/today` (3). The sizes are compared without names because the edited plan goes
  // up under another one.
  await expect.poll(sizes, { timeout: 60_000 }).toEqual([-1, 3, 15, 16]);
  await settle(member);
  expect(await servedIn(member, spaceId)).toMatchObject({ plan: 15, notes: -1, "notes/today": 3 });
  expect(textsIn(folder)).toMatchObject({ plan: "their next plan", "notes/today": "new" });
});

test("older files that are put back keep no others here, though some program writes all the time", async () => {
  const older = ["plan", "table"];
  for (const path of [...older, "letter"]) write(path, "old");
  await settle(member);
  // Just the two files are copied, without a mark, so their being older has to be found from the
  // files themselves.
  for (const path of older) copy(join(folder, path), join(`${root}-files`, path));
  for (const path of [...older, "letter"]) write(path, "newer");
  await settle(member);
  let lines = "";
  const program = setInterval(() => write("log", (lines += "one more line")), 1_000);
  onTestFinished(() => clearInterval(program));
  const comparing = vi.spyOn(DriveComparison.prototype, "run");
  onTestFinished(() => comparing.mockRestore());
  copy(`${root}-files`, folder);
  await vi.waitFor(() => {
    // The spy lets the real comparison run and merely records it. Runs that failed or gave nothing
    // add an empty list.
    const found = comparing.mock.settledResults.flatMap(({ type, value }) => (type === "fulfilled" && value?.events) || []);
    expect(found.filter(({ isOlder }) => isOlder).map(({ path }) => basename(path))).toEqual(expect.arrayContaining(older));
  });
  write("plan", "old, edited");
  write("letter", "the newest");
  write("notes", "new");
  // While the log keeps growing, `letter` and `notes` go up, but the two older files wait: `plan`
  // and `table` are still served as `newer`, 5 bytes each.
  await expect.poll(() => servedIn(member, spaceId)).toMatchObject({ plan: 5, table: 5, letter: 10, notes: 3 });
  clearInterval(program);
  await settle(member);
  // Once the writing has stopped, what was put back counts as the member's wish: `old, edited` has
  // 11 bytes and `old` has 3.
  expect(await servedIn(member, spaceId)).toEqual({ plan: 11, table: 3, letter: 10, notes: 3, log: lines.length });
});

test("a drive folder whose state could not be counted does not seem to be an older copy", async () => {
  const { drive } = member;
  write("plan", "old");
  await settle(member);
  // A folder under this name keeps a file from being written there, so the state cannot be saved
  // while `newer` goes up.
  const obstacle = join(root, ".Nimbra.new");
  mkdirSync(obstacle);
  write("plan", "newer");
  await settle(member);
  await drive.stop();
  rmdirSync(obstacle);
  write("plan", "saved meanwhile");
  await drive.start();
  await settle(member);
  // The exact match also rules out a second copy of the plan: `saved meanwhile`, 15 bytes, has
  // simply gone up as the next version.
  expect([await servedIn(member, spaceId), textsIn(folder)]).toEqual([{ plan: 15 }, { plan: "saved meanwhile" }]);
});
