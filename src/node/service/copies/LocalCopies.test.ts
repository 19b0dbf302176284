/*
 * Runs LocalCopies, DriveTree and FileUtils against real files and tables that are made anew for
 * each test. A typical test saves rows, brings copies with download, changes the disk or the rows
 * behind the program's back, lets it act, and then compares what lies in the space's folder and
 * the trash with what the rows say. Races are staged rather than hoped for: a spy slips a step in
 * between two of the program's own, or holdTurn keeps the disk busy until enough files are
 * waiting. Rows are mostly read again with stored before the next step, because what was noted of
 * a copy is in the tables.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  closeSync,
  existsSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/fileRules";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { DriveTree } from "@/node/service/copies/DriveTree";
import { FileUtils } from "@/node/service/disk/FileUtils";
import { LocalCopies } from "@/node/service/copies/LocalCopies";
import { Placements } from "@/node/service/copies/Placements";
import { Stats } from "@/node/service/disk/Stats";

/**
 * Shared by the helpers below, which read them at the time of the call, so a test may put another
 * object in their place, as one does with copies.
 */
let tables: TestTables;
let disk: FileUtils;
let tree: DriveTree;
let copies: LocalCopies;
let space: string;

// The order matters: tree and copies take tables.files as it is at that moment, and the space's
// folder is made below the drive root that the tables' member names.
beforeEach(async () => {
  tables = await openTestTables();
  disk = openTestDisk(() => tables.member.driveRoot);
  tree = new DriveTree(disk, tables.files);
  copies = new LocalCopies(disk, tables.files, tree, tables.member);
  // The helper trashed looks for "/Acme/" in paths, so this folder name can't be changed without
  // changing it there.
  space = join(tables.member.driveRoot, "Acme", "Space");
  mkdirSync(space, { recursive: true });
});
afterEach(() => tables.close());

const at = (path: string): string => join(space, path);
const read = (path: string): string => readFileSync(at(path), "utf8");
const save = async (...rows: FileItem[]): Promise<void> => tables.files.save(rows, "test");
/**
 * Reads the row anew by its local_id, so the row must have been saved. The object a test already
 * holds does not show what was written to the table through another one.
 */
const stored = async (row: FileItem): Promise<FileItem> => (await tables.files.getFileItemById(row.local_id!))!;
/** All files below the space's folder but the program's marks. */
const list = (): string[] =>
  (readdirSync(space, { recursive: true, withFileTypes: true }) as { name: string; parentPath: string; isFile(): boolean }[])
    .filter((entry) => entry.isFile() && entry.name !== ".Nimbra")
    .map((entry) => join(entry.parentPath, entry.name).slice(space.length + 1))
    .sort();
/** Everything that was ever written is there or in the private trash. */
const trashed = (): string[] =>
  (
    readdirSync(join(tables.member.driveRoot, ".Temp"), { recursive: true, withFileTypes: true }) as never as {
      name: string;
      parentPath: string;
      isFile(): boolean;
    }[]
  )
    .filter((entry) => entry.isFile() && entry.name !== ".Nimbra" && entry.parentPath.includes("/Acme/"))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"));

/**
 * Plays the end of a download: the content lies in the temporary folder, the row names the new
 * version, and place brings both together. The content serves as store_id too, so another text is
 * another version. Its length is taken as the size, which holds for plain ASCII texts such as
 * those used here.
 */
async function download(row: FileItem, content: string) {
  const file = join(await disk.ensureDownloadTempDir(), `c-${row.local_id}`);
  writeFileSync(file, content);
  Object.assign(row, { store_id: content, size: String(content.length), md5: "" });
  await save(row);
  return copies.place(row, file);
}

test("a download gets its place, with the folders above it, and what it was is known", async () => {
  const row = fileItem("a/b/x.txt");
  await save(fileItem("a/"), fileItem("a/b/"), row);
  expect(await download(row, "one")).toEqual({ hasCopy: true, conflictPath: "" });
  expect(read("a/b/x.txt")).toBe("one");
  const { statIno, mtimeMs } = await Stats.state(at("a/b/x.txt"));
  // The row came with an empty md5, so baseMD5 has to come from the content "one" itself. Size,
  // time and inode number are those of the file at its final place, not of the temporary one.
  expect(await stored(row)).toMatchObject({
    diskPath: "a/b/x.txt",
    baseSize: "3",
    baseStoreId: "one",
    baseMD5: "f97c5d29941bfb1b2fdab0874906ab82",
    localBaseMTime: String(mtimeMs),
    statIno,
    versionState: VersionState.Synced_UpToDate,
  });
  expect(await copies.hasLocalChange(await stored(row))).toBe(false);
});

test("what a colleague deletes just while it gets its place does not get there: it would go up again", async () => {
  const row = fileItem("x.txt");
  const open = tree.openPlace.bind(tree);
  // Deletes the row after the place has been opened but before the download goes on with it. That
  // place must not be relied on without a look at the row, or the file would lie there with no row
  // to explain it.
  vi.spyOn(tree, "openPlace").mockImplementationOnce(async (...asked) => {
    const place = await open(...asked);
    await tables.files.deleteFileItem(row);
    return place;
  });
  await expect(download(row, "one")).rejects.toThrow("gone");
  expect(list()).toEqual([]);
});

/** As mapped databases do that write twice within a moment, and tools that put times back. */
function saveUnnoticed(path: string, text: string): void {
  // The clock file borrows the copy's time, and gives it back after the write. touch -r is used as
  // it keeps the full precision of the time, where a number of milliseconds could round it. The
  // text has to be as long as the old one, as "ONE" is for "one", or the size would give the
  // change away. The clock lies outside the space's folder, so list does not show it.
  const clock = join(tables.member.driveRoot, "clock");
  writeFileSync(clock, "");
  execFileSync("touch", ["-r", at(path), clock]);
  writeFileSync(at(path), text);
  execFileSync("touch", ["-r", clock, at(path)]);
}

/**
 * What happens to the copy "one" before "two" arrives, and the texts that must then lie in
 * conflict copies. An empty kept means that no conflict copy may appear.
 */
const rivals = [
  { name: "as it was", change: () => {}, kept: [] },
  { name: "saved again", change: () => writeFileSync(at("x.txt"), "mine"), kept: ["mine"] },
  {
    name: "saved again by way of another file",
    // The rename puts another file with its own inode number at the path, unlike the case above,
    // where the same file gets new content.
    change: () => {
      writeFileSync(at("draft"), "mine");
      renameSync(at("draft"), at("x.txt"));
    },
    kept: ["mine"],
  },
  { name: "saved again with its old size and time", change: () => saveUnnoticed("x.txt", "ONE"), kept: ["ONE"] },
  { name: "equal to the new one", change: () => writeFileSync(at("x.txt"), "two"), kept: [] },
];
test.each(rivals)("a new version replaces a copy that is $name, and loses nothing", async ({ change, kept }) => {
  const row = fileItem("x.txt");
  await download(row, "one");
  change();
  // The row is read again because the first download has noted its base there, and a local change
  // can be told only against that.
  const { conflictPath } = await download(await stored(row), "two");
  expect(read("x.txt")).toBe("two");
  const others = list().filter((name) => name !== "x.txt");
  expect(others.map(read)).toEqual(kept);
  expect(others.map(at)).toEqual(conflictPath === "" ? [] : [conflictPath]);
  // Where nothing is kept beside the new version, the replaced copy must be in the trash, exactly
  // once. Otherwise the conflict copy carries the member's name and digits for the time before its
  // extension.
  if (kept.length > 0) expect(others[0]).toMatch(/^x \(Ann 冲突版本 \d\d-\d\d \d{6}\)\.txt$/);
  else expect(trashed()).toHaveLength(1);
});

test("a colleague's new version of a script can be run as the old one could", async () => {
  const row = fileItem("run.sh");
  await download(row, "one");
  chmodSync(at("run.sh"), 0o755);
  await download(await stored(row), "two");
  // The mask leaves the nine permission bits and cuts off the file type that mode also holds. The
  // rights come from the old copy, as the temporary file was written without the right to run, and
  // taking them over must not look like a change by the member.
  expect([read("run.sh"), statSync(at("run.sh")).mode & 0o777]).toEqual(["two", 0o755]);
  expect(await copies.hasLocalChange(await stored(row))).toBe(false);
});

test("a copy that has made way for one that did not get there is still to come", async () => {
  const row = fileItem("x.txt");
  await download(row, "one");
  const next = await stored(row);
  // Bound before the spy is set, so that the mock can still reach the real method without calling
  // itself.
  const write = tables.files.updateColumns.bind(tables.files);
  vi.spyOn(tables.files, "updateColumns").mockImplementation(async (rows, columns) => {
    // Fails just the write that notes the new base; other column updates go through. By then the
    // old copy has left its place, so the row must not go on claiming a whole copy, or nobody
    // would fetch the file again.
    if (columns.includes("baseMD5")) throw new Error("the disk is full");
    return write(rows, columns);
  });
  await expect(download(next, "two")).rejects.toThrow("full");
  vi.restoreAllMocks();
  expect(list()).toEqual([]);
  expect((await stored(row)).hasWholeCopy()).toBe(false);
});

test("a place that was looked at while the drive folder was away tells nothing of the copy there", async () => {
  const { driveRoot } = tables.member;
  const row = fileItem("x.txt");
  await download(row, "one");
  // From here on the disk knows which folder is its root, and can tell a missing file from a
  // missing drive.
  disk.root.hold(await disk.root.identify());
  const open = tree.openPlace.bind(tree);
  // The real place is opened first, then the drive folder vanishes and the answer says that
  // nothing was found there. Taken at its word, this would mean that the member had no copy. The
  // placing has to reject instead and leave file and row at "one".
  vi.spyOn(tree, "openPlace").mockImplementationOnce(async (known, own) => {
    const { diskPath } = await open(known, own);
    renameSync(driveRoot, `${driveRoot}-away`);
    return { diskPath, found: undefined };
  });
  await expect(download(await stored(row), "two")).rejects.toThrow("away");
  renameSync(`${driveRoot}-away`, driveRoot);
  expect([read("x.txt"), (await stored(row)).baseStoreId]).toEqual(["one", "one"]);
});

test("what has gone up is the copy here though the drive folder goes away before that is noted", async () => {
  const { driveRoot } = tables.member;
  const row = fileItem("x.txt");
  await save(row);
  writeFileSync(at("x.txt"), "one");
  disk.root.hold(await disk.root.identify());
  const travelled = await Stats.state(at("x.txt"));
  // The drive folder goes away just before the turn begins, after place was called. The file that
  // went up is already at its own place, so the row can be noted without touching the disk, and
  // hasCopy stays true.
  vi.spyOn(disk, "inTurn").mockImplementationOnce(async (task) => {
    renameSync(driveRoot, `${driveRoot}-away`);
    return disk.inTurn(task);
  });
  expect(await copies.place(Object.assign(row, { store_id: "one" }), at("x.txt"), travelled)).toMatchObject({ hasCopy: true });
  renameSync(`${driveRoot}-away`, driveRoot);
  expect(await stored(row)).toMatchObject({ diskPath: "x.txt", baseStoreId: "one", statIno: travelled.statIno });
});

/** A turn in which so many files come to wait for theirs, to get their places, before `act`. */
function holdTurn(count: number, act = async (): Promise<void> => {}): Promise<void> {
  // Counts the files that ask for a place while the turn is taken, and lets go once there are
  // count of them. Call it before starting those files, and await its promise as well, so that the
  // spy is gone before the test ends. The number has to match exactly: a wait for more than come
  // ends with the timeout.
  const adding = vi.spyOn(Placements.prototype, "add");
  const haveCome = () => vi.waitUntil(() => adding.mock.calls.length === count, { timeout: 50_000 });
  return disk.inTurn(() => haveCome().then(act)).finally(() => adding.mockRestore());
}

test("a file that has gone up is known where it made way for a colleague's before that could be noted", async () => {
  const [own, theirs] = [fileItem("x (2).txt"), fileItem("x.txt")];
  await save(own, theirs);
  writeFileSync(at("x.txt"), "mine");
  const travelled = await Stats.state(at("x.txt"));
  const turn = holdTurn(1, async () => {
    renameSync(at("x.txt"), at("x (2).txt"));
    writeFileSync(at("x.txt"), "theirs");
    Object.assign(theirs, { diskPath: "x.txt", statIno: (await Stats.state(at("x.txt"))).statIno });
    // A rename keeps the inode number, so travelled.statIno still fits the file under its new
    // name. The placing below is called with the old path "x.txt", where the colleague's file lies
    // by now. It has to follow the number in the row, not the path, or it would claim the content
    // "theirs".
    const noted = Object.assign(await stored(own), { diskPath: "x (2).txt", statIno: travelled.statIno });
    await tables.files.fastUpdateStatIno([noted, theirs]);
  });
  await copies.place(Object.assign(await stored(own), { store_id: "mine" }), at("x.txt"), travelled);
  await turn;
  expect([(await stored(own)).diskPath, read("x (2).txt"), read("x.txt")]).toEqual(["x (2).txt", "mine", "theirs"]);
});

/** Because it was started twice. Neither end comes before the other. */
async function placeTwice(row: FileItem): Promise<ReadonlyArray<"fulfilled" | "rejected">> {
  await save(row);
  const file = join(await disk.ensureDownloadTempDir(), "x");
  writeFileSync(file, "one");
  const version = { store_id: "one", size: "3", md5: createHash("md5").update("one").digest("hex") };
  // Two objects of the same row, as two downloads that know nothing of each other would hold.
  // Changing one does not show in the other, so the second placing has to learn from the table or
  // the disk that the first was there. Both also share one temporary file.
  const both = [await stored(row), await stored(row)].map((known) => Object.assign(known, version));
  const turn = holdTurn(2);
  const ends = await Promise.allSettled(both.map((known) => copies.place(known, file)));
  await turn;
  // Sorted, since either of the two may come first: "fulfilled" stands before "rejected" in the
  // result.
  return ends.map(({ status }) => status).toSorted();
}

test("a download that ends twice is there once", async () => {
  expect(await placeTwice(fileItem("x.txt"))).toEqual(["fulfilled", "fulfilled"]);
  // The empty trash shows that the second end did not replace the first copy by an equal one.
  expect([list(), read("x.txt"), trashed()]).toEqual([["x.txt"], "one", []]);
});

test("a download that ends twice is not expected back when the member has deleted the file in between", async () => {
  const row = fileItem("x.txt");
  const note = tables.files.noteCopies.bind(tables.files);
  // Once the first copy is noted, the member deletes it and the row is reset. The second placing
  // still holds a row from before. It has to reject rather than bring the file back or mark it as
  // expected again.
  vi.spyOn(tables.files, "noteCopies").mockImplementationOnce(async (rows) => {
    await note(rows);
    rmSync(at("x.txt"));
    const gone = await stored(row);
    gone.resetUnSync();
    await tables.files.fastUpdateStatIno(gone);
    await tables.files.updateVersionState(gone);
  });
  expect(await placeTwice(row)).toEqual(["fulfilled", "rejected"]);
  expect(await stored(row)).toMatchObject({ diskPath: "", versionState: VersionState.Not_Synced_Download });
});

test("downloads get to their folder though that is renamed while they are given their places", async () => {
  const rows = ["f/", "f/one", "f/two"].map((path) => fileItem(path));
  await save(...rows);
  // Both files have to be waiting before either gets its place, so that the rename below falls
  // into their common turn.
  const turn = holdTurn(2);
  const open = tree.openPlace.bind(tree);
  // Renames the folder's row from f to g after the first place was opened below f. In the end both
  // files lie below g, and each diskPath agrees with its relativePath, so no row is left pointing
  // to the old name.
  vi.spyOn(tree, "openPlace").mockImplementationOnce(async (row, own) => {
    const place = await open(row, own);
    await tables.files.renameFileOrFolder(rows[0]!.file_id, { name: "g", mtime: 1 });
    return place;
  });
  await Promise.all([turn, ...rows.slice(1).map((row) => download(row, row.name))]);
  expect(list()).toEqual(["g/one", "g/two"]);
  for (const row of rows) expect((await stored(row)).diskPath).toBe((await stored(row)).relativePath);
});

test("the drive is read once for all folders that the member has taken away while files come into them, and one that was moved is found", async () => {
  const names = Array.from({ length: 9 }, (_, count) => `top/${count}`);
  await save(fileItem("top/"), fileItem("other/"), ...names.map((name) => fileItem(`${name}/`)));
  for (const name of ["other", ...names]) await download(fileItem(`${name}/old.txt`), name);
  // Of nine folders one moves to other/moved within the space. The remaining eight leave the drive
  // together with top, so no search can find them.
  renameSync(at("top/8"), at("other/moved"));
  renameSync(at("top"), join(tables.member.driveRoot, "../gone"));
  const reading = vi.spyOn(disk, "findFolders");
  for (const name of names) await download(fileItem(`${name}/new.txt`), `new ${name}`);
  // Nine downloads follow one another, and two searches have to do for them. One search per
  // missing folder would read the whole drive again and again.
  expect(reading).toHaveBeenCalledTimes(2);
  expect(list()).toContain("other/moved/new.txt");
});

test("a file whose name the disk does not take keeps no other from its place", async () => {
  // Common file systems take names of up to 255 bytes, so 300 letters fail while the other name
  // passes. Both wait for the same turn, where one failure could otherwise take its neighbour
  // along.
  const rows = ["x".repeat(300), "fine.txt"].map((name) => fileItem(name));
  const turn = holdTurn(2);
  const placed = Promise.allSettled(rows.map((row) => download(row, "one")));
  await turn;
  expect((await placed).map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  expect(list()).toEqual(["fine.txt"]);
});

test("when the member signs out nothing stays of copies for uploads that have ended with that", async () => {
  const temp = await disk.ensureDownloadTempDir();
  const sources = ["a.first", "a.second"].map((name) => join(tables.member.driveRoot, "..", name));
  for (const source of sources) {
    // Above the 1,048,576 bytes below which EarlyCopies makes no copy. As copies are made one at a
    // time, the second may still be waiting when the first shows up in the temporary folder.
    writeFileSync(source, Buffer.alloc(2_000_000));
    copies.copyEarly(source, await Stats.state(source));
  }
  const names = (): string[] => readdirSync(temp).filter((name) => /first|second/.test(name));
  await vi.waitUntil(() => names().length > 0);
  // The disk closes first, so closing the copies has to cope with one that is under way or fails
  // because of that. After it returns, neither name may be left.
  await disk.close();
  await copies.close();
  expect(names()).toEqual([]);
});

test("whenever a member saves while new versions come, what they have saved is there afterwards", async () => {
  const digest = (text: string): string => createHash("md5").update(text).digest("hex");
  vi.spyOn(disk.checksum, "md5").mockImplementation(async (filePath) => {
    return { success: true, filePath, checksum: digest(readFileSync(filePath, "utf8")) };
  });
  copies = new LocalCopies(disk, tables.files, tree, tables.member, 0);
  const row = fileItem("x.txt");
  await download(row, "first");
  for (let n = 0; n < 40; n++) {
    const placing = stored(row).then((known) => download(known, `server ${n}`));
    // A random wait of up to ten milliseconds moves the save to another point of the placing in
    // each round. Odd rounds write into the file at its place, even ones put another file there by
    // rename, and the program has to notice both.
    await delay(Math.random() * 10);
    if (n % 2) writeFileSync(at("x.txt"), `mine ${n}`);
    else {
      writeFileSync(join(tables.folder, "draft"), `mine ${n}`);
      renameSync(join(tables.folder, "draft"), at("x.txt"));
    }
    await placing;
    // The save may have been replaced, set aside as a conflict copy or come last, so its text is
    // looked for both in the folder and in the trash. Finding it in neither would mean lost work.
    expect([...list().map(read), ...trashed()]).toContain(`mine ${n}`);
  }
});

test("a program that saves all the time while a new version comes makes one conflict copy, with its last save", async () => {
  const row = fileItem("x.txt");
  await download(row, "first");
  let count = 0;
  // Saves every 12 milliseconds, long before, during and after the arrival of the new version, so
  // a placing that gave way at each save would leave a row of conflict copies.
  const saving = setInterval(() => writeFileSync(at("x.txt"), `mine ${++count}`), 12);
  await delay(50);
  const placing = stored(row).then((known) => download(known, "theirs"));
  await delay(1_500);
  clearInterval(saving);
  await placing;
  // The timer is stopped, so count is the number of the last save. The conflict copy sorts first,
  // as the space in "x (" comes before the dot in "x.txt". Two entries in all prove that there is
  // just one such copy.
  expect(list().map(read)).toEqual([`mine ${count}`, "theirs"]);
});

test("a new version waits for an office program that writes its own beside the old one, and both are there", async () => {
  const row = fileItem("plan.ods");
  await download(row, "one");
  // Stands for an office program at work: a lock file beside the document, and an open draft that
  // will replace it.
  writeFileSync(at(".~lock.plan.ods#"), "");
  const draft = openSync(at("lu1.tmp"), "w");
  const placing = download(await stored(row), "theirs");
  // After a second the old version is still there, so the placing is waiting. The lock file stays
  // to the end of the test; what changes below is that the draft is closed and takes the
  // document's name. Had the new version come earlier, that rename would have overwritten it
  // unseen.
  await delay(1_000);
  expect(read("plan.ods")).toBe("one");
  writeSync(draft, "mine");
  closeSync(draft);
  renameSync(at("lu1.tmp"), at("plan.ods"));
  const { conflictPath } = await placing;
  expect([read("plan.ods"), readFileSync(conflictPath, "utf8")]).toEqual(["theirs", "mine"]);
});

test("an upload from the drive folder stays where it is; later edits count as such; one from elsewhere is copied", async () => {
  const [inside, outside] = [fileItem("new.txt"), fileItem("o.txt")];
  await save(inside, outside);
  writeFileSync(at("new.txt"), "sent");
  const travelled = await Stats.state(at("new.txt"));
  // The state in travelled belongs to "sent" with its 4 bytes, the file now holds "later" with 5.
  // The base must be what went up, so the later text counts as a local change and goes up in its
  // turn.
  writeFileSync(at("new.txt"), "later");
  await copies.place(inside, at("new.txt"), travelled);
  expect(await copies.hasLocalChange(await stored(inside))).toBe(true);

  const source = join(tables.folder, "elsewhere.txt");
  writeFileSync(source, "mine");
  await copies.place(outside, source, await Stats.state(source));
  expect([readFileSync(source, "utf8"), read("o.txt")]).toEqual(["mine", "mine"]);
  // Here the source lies elsewhere and has changed since it went up. A copy made now would hold a
  // text the server does not have, so none is made and hasCopy is false.
  const sent = await Stats.state(source);
  writeFileSync(source, "changed since");
  expect(await copies.place(fileItem("o2.txt"), source, sent)).toMatchObject({ hasCopy: false });
});

test("a copy that was only touched keeps a base that is noted while it is read", async () => {
  const row = fileItem("x.txt");
  await download(row, "one");
  utimesSync(at("x.txt"), 1, 1);
  // Taken off the object before the spy replaces it, which is why it is called with disk.checksum
  // as its this below.
  const { md5 } = disk.checksum;
  vi.spyOn(disk.checksum, "md5").mockImplementationOnce(async (path) => {
    // Another part of the program notes a newer base while the content is being read. When the new
    // time is noted afterwards, it must be written alone: saving the whole row as it was before
    // would put "one" back.
    await tables.files.updateColumns({ local_id: row.local_id!, baseStoreId: "two" }, ["baseStoreId"]);
    return md5.call(disk.checksum, path);
  });
  expect(await copies.hasLocalChange(await stored(row))).toBe(false);
  // The time was set to 1 second, which is noted as "1000" milliseconds.
  expect(await stored(row)).toMatchObject({ baseStoreId: "two", localBaseMTime: "1000" });
});

test("a copy that is made while its file goes up is taken only for just that version, and none is left over", async () => {
  const rows = [fileItem("one.bin"), fileItem("two.bin")] as const;
  await save(...rows);
  const source = join(tables.folder, "large.bin");
  const write = async (letter: string) => {
    // 2,097,152 bytes, twice the least size for an early copy. Versions differ in letter and time
    // but not in size, so the size alone can't tell them apart.
    writeFileSync(source, letter.repeat(2 * 1024 ** 2));
    return Stats.state(source);
  };
  const temp = await disk.ensureDownloadTempDir();
  const copiesLeft = (): string[] => readdirSync(temp).filter((name) => name.endsWith(".bin"));
  const first = await write("a");
  copies.copyEarly(source, first);
  await vi.waitUntil(() => copiesLeft().length === 1);
  await copies.place(rows[0], source, first);
  // The early copy has become the file in the space, so nothing of it remains in the temporary
  // folder.
  expect([read("one.bin")[0], copiesLeft()]).toEqual(["a", []]);

  copies.copyEarly(source, first);
  // The argument is worked out first: the source already holds "b" when place is called, while the
  // early copy was begun for the state of "a". It must be thrown away and a new one made, or the
  // row would get the old content.
  await copies.place(rows[1], source, await write("b"));
  expect(read("two.bin")).toBe("b".repeat(2 * 1024 ** 2));
  await vi.waitUntil(() => copiesLeft().length === 0);
  copies.copyEarly(source, await write("c"));
  await vi.waitUntil(() => copiesLeft().length === 1);
  // The upload does not come to its end, so nobody will ask for this copy and it has to be removed
  // here.
  copies.dropEarly(source);
  await vi.waitUntil(() => copiesLeft().length === 0);
});

test("the disk follows renamed, moved and exchanged rows, and unknown files make way", async () => {
  const [folder, a, b, deep] = [fileItem("f/"), fileItem("a"), fileItem("b"), fileItem("f/deep")];
  await save(folder, a, b, deep);
  for (const row of [a, b, deep]) await download(row, row.name);
  // Changes just the rows; the files stay where they are until follow. The names a and b are
  // exchanged, so neither can move straight to its new place while the other is still there.
  await save(
    Object.assign(await stored(a), { relativePath: "b" }),
    Object.assign(await stored(b), { relativePath: "a" }),
    Object.assign(await stored(folder), { relativePath: "g" }),
    Object.assign(await stored(deep), { relativePath: "g/deeper" }),
  );
  // No row knows this file, and it lies where the folder f has to go. It is moved aside to "g(1)"
  // and keeps its content.
  writeFileSync(at("g"), "a member's");
  await tree.follow({ spaceId: "s" });
  expect(Object.fromEntries(list().map((name) => [name, read(name)]))).toEqual({
    a: "b",
    b: "a",
    "g(1)": "a member's",
    "g/deeper": "deep",
  });
  for (const row of [a, b, folder, deep]) {
    const { diskPath, relativePath } = await stored(row);
    expect(diskPath).toBe(relativePath);
  }
});

test("a document that a program has open keeps its place, and the folders above it, until it is closed", async () => {
  const [folder, deep, plan, other] = [fileItem("f/"), fileItem("f/deep.odt"), fileItem("plan.odt"), fileItem("other.odt")];
  await save(folder, deep, plan, other);
  for (const row of [deep, plan, other]) await download(row, row.name);
  const documents = [at("f/deep.odt"), at("plan.odt")];
  // Two ways in which programs mark a document as open: a lock file around the full name, and one
  // where "~$" replaces the first two letters, so plan.odt gives ~$an.odt.
  const owners = [at("f/.~lock.deep.odt#"), at("plan.odt").replace("plan", "~$an")];
  const open = documents.map((path) => openSync(path, "r+"));
  // The third mark belongs to other.odt, which no program has open. It is still there at the
  // second follow, when that file moves, so a mark alone must not hold a document for good.
  for (const path of [...owners, at(".~lock.other.odt#")]) writeFileSync(path, ""); // one was left by a crash
  await save(
    Object.assign(await stored(folder), { relativePath: "g" }),
    Object.assign(await stored(deep), { relativePath: "g/deep.odt" }),
    Object.assign(await stored(plan), { relativePath: "new.odt" }),
    Object.assign(await stored(other), { relativePath: "plan.odt" }),
  );
  const documentsThere = (): string[] => list().filter((name) => !/[~]/.test(name));
  await tree.follow({ spaceId: "s" });
  // The file other.odt has to wait as well, though it is not open, because plan.odt still takes
  // the place it is to get. Likewise f can't become g while the document in it is open.
  expect(documentsThere()).toEqual(["f/deep.odt", "other.odt", "plan.odt"]);
  open.forEach((file) => closeSync(file));
  owners.forEach((path) => rmSync(path));
  await tree.follow({ spaceId: "s" });
  expect(documentsThere()).toEqual(["g/deep.odt", "new.odt", "plan.odt"]);
  // Each file was filled with its first name, so the contents show which one went where.
  expect([read("new.odt"), read("plan.odt")]).toEqual(["plan.odt", "other.odt"]);
});

test("a copy that comes to the place of one that the member has just taken away is not moved in its stead", async () => {
  const [own, theirs] = [fileItem("z"), fileItem("z(1)")];
  for (const row of [own, theirs]) await download(row, row.name);
  rmSync(at("z"));
  await save(
    Object.assign(await stored(own), { relativePath: "z (2)" }),
    Object.assign(await stored(theirs), { relativePath: "z" }),
  );
  // The colleague's copy moves first, from z(1) to z, where the member's own file was until it was
  // deleted. The row of the own file had z as its place. When its turn comes, following that path
  // blindly would carry the colleague's copy off to "z (2)".
  for (const row of [theirs, own]) await tree.follow([await stored(row)]);
  expect(list()).toEqual(["z"]);
  expect((await stored(theirs)).diskPath).toBe("z");
  expect((await stored(own)).diskPath).not.toBe("z");
});

test("a file that has gone up keeps its place though it is noted as a copy while a colleague's file asks for that", async () => {
  const sent = { uploadFilePath: at("x.txt"), file_type: uploadPlaceholderType, transformSubState: TransformSubState.Uploading };
  const [own, theirs] = [fileItem("x (2).txt", { ...sent, file_id: "" }), fileItem("x.txt")];
  await save(own, theirs);
  writeFileSync(at("x.txt"), "mine");
  await download(theirs, "theirs");
  // The upload has no copy noted yet, but its source lies at x.txt, so the colleague's file has to
  // take a name beside it.
  expect(list()).toEqual(["x(1).txt", "x.txt"]);
  const find = tables.files.getFileItemByDiskPath.bind(tables.files);
  // The owner is looked up while the upload is still under way, and directly afterwards its row
  // becomes that of a finished copy at x.txt. The caller thus goes on with an answer from before.
  // Whatever it decides, the member's text must still be at x.txt.
  vi.spyOn(tables.files, "getFileItemByDiskPath").mockImplementationOnce(async (...place) => {
    const owner = await find(...place);
    await save(
      Object.assign(own, { file_id: "own", file_type: 2, transformSubState: TransformSubState.UploadFail, diskPath: "x.txt" }),
    );
    return owner;
  });
  await tree.follow([await stored(theirs)]);
  expect(read("x.txt")).toBe("mine");
});

test("a copy whose new place can't be noted goes back to the old one", async () => {
  const [a, b] = [fileItem("a"), fileItem("b")];
  await save(a, b);
  for (const row of [a, b]) await download(row, row.name);
  await save(Object.assign(await stored(a), { relativePath: "b" }), Object.assign(await stored(b), { relativePath: "c" }));
  // The files can be moved but no new place can be noted. Each move has to be undone, or the rows
  // would name places where another file lies: a is to become b, and b is to become c.
  vi.spyOn(tables.files, "moveDiskPath").mockRejectedValue(new Error("the disk is full"));
  await tree.follow({ spaceId: "s" });
  expect(list()).toEqual(["a", "b"]);
  vi.restoreAllMocks();
  await tree.follow({ spaceId: "s" });
  // With the table working again, the same call completes both moves, so the failure left nothing
  // that stands in the way. The contents are the first names.
  expect(list().map((name) => [name, read(name)])).toEqual([
    ["b", "a"],
    ["c", "b"],
  ]);
});

test("a folder that was replaced by a link leads nowhere", async () => {
  const row = fileItem("f/x.txt");
  await save(fileItem("f/"), row);
  await download(row, "one");
  const outside = join(tables.folder, "outside");
  mkdirSync(outside);
  // The folder becomes a link to one outside the drive. A write by path would follow it, so the
  // program has to make a real folder here before the new version goes in.
  rmSync(at("f"), { recursive: true });
  symlinkSync(outside, at("f"));
  await download(await stored(row), "two");
  expect(readdirSync(outside)).toEqual([]);
  expect(read("f/x.txt")).toBe("two");
});

test("what has come through a link in the place of its folder, outside the drive folder, is not touched", async () => {
  const rows = ["deleted", "dropped", "renewed"].map((name) => fileItem(`f/${name}`));
  await save(fileItem("f/"), ...rows);
  for (const row of rows) await download(row, "old");
  const outside = join(tables.folder, "outside");
  // Moving the real folder keeps the files with their inode numbers, sizes and times. Through the
  // link they look just like the noted copies, so comparing the files is not enough; the folders
  // on the way have to be looked at too.
  renameSync(at("f"), outside);
  symlinkSync(outside, at("f"));
  const [deleted, dropped, renewed] = await Promise.all(rows.map(stored));
  await copies.withdraw(deleted!);
  await copies.drop(dropped!);
  await download(renewed!, "new");
  const left = rows.map(({ name }) => readFileSync(join(outside, name), "utf8"));
  // The three files outside still say "old" after a withdrawal, a drop and a new version. The new
  // text lies in a folder of its own at f.
  expect([left, read("f/renewed")]).toEqual([["old", "old", "old"], "new"]);
});

test("a folder that the member has put in the place of a file stays there, whatever the server does with the file", async () => {
  const rows = ["renewed", "renamed"].map((name) => fileItem(name));
  for (const row of rows) {
    await download(row, "old");
    rmSync(at(row.name));
    mkdirSync(at(row.name));
    writeFileSync(at(`${row.name}/mine`), "mine");
  }
  const [renewed, renamed] = await Promise.all(rows.map(stored));
  await download(renewed!, "new");
  await save(Object.assign(renamed!, { relativePath: "other" }));
  await tree.follow([renamed!]);
  // The new version takes a free name beside the folder renewed. The folder renamed stays, though
  // its row has moved on to "other", because it is not the file which that row stands for.
  expect(list()).toEqual(["renamed/mine", "renewed(1)", "renewed/mine"]);

  // Even when a folder is what was taken out of its place, a failing task must bring it back with
  // all that lies in it.
  const failing = disk.whileTaken(at("renamed"), () => Promise.reject(new Error("no room"))); // it came in the last moment
  await expect(failing).rejects.toThrow("no room");
  expect(read("renamed/mine")).toBe("mine");
});

test("a new version takes the place of a pipe, which is never read", async () => {
  const row = fileItem("x");
  await download(row, "");
  rmSync(at("x"));
  // Opening a pipe for reading waits until somebody writes to it, and here nobody does. A program
  // that read it for a checksum would hang, and the test would run out of time.
  execFileSync("mkfifo", [at("x")]);
  await download(await stored(row), "new");
  expect(read("x")).toBe("new");
});

test("what was out of its place when the program ended comes back", async () => {
  const row = fileItem("x.txt");
  await download(row, "one");
  // Three ends in the middle of the work are set up here: a file that is simply out of its place,
  // one whose place was filled again meanwhile, and one whose move was finished but for the last
  // step.
  await disk.taken.take(at("x.txt"));
  writeFileSync(at("new.txt"), "new");
  await disk.taken.take(at("new.txt"));
  writeFileSync(at("new.txt"), "newer");
  writeFileSync(at("old name"), "moved");
  // The take returns where the file lies now, and the link gives that same file its new name. As
  // the row of this move was not changed, the old name counts: "moved" must be there once, under
  // "old name".
  linkSync(await disk.taken.take(at("old name")), at("new name")); // all but done
  // A second disk on the same folder plays the next start of the program, which knows only what it
  // finds there.
  const next = openTestDisk(disk.getDriveRoot);
  await new LocalCopies(next, tables.files, tree, tables.member).finishTaken();
  expect(list().map(read).sort()).toEqual(["moved", "new", "newer", "one"]);
  expect(read("old name")).toBe("moved");
  expect(await copies.hasLocalChange(await stored(row))).toBe(false);
  expect(readdirSync(join(disk.getDownloadTempdDir(), ".taken"))).toEqual([]);
});

test("an edit that was out of its place when the program ended is not lost with the name of its folder", async () => {
  const rows = ["edited", "same"].map((name) => fileItem(`f/${name}`));
  await save(fileItem("f/"), ...rows);
  for (const row of rows) await download(row, "old");
  writeFileSync(at("f/edited"), "mine");
  for (const { name } of rows) await disk.taken.take(at(`f/${name}`));
  renameSync(at("f"), at("g"));
  const next = openTestDisk(disk.getDriveRoot);
  await new LocalCopies(next, tables.files, tree, tables.member).finishTaken();
  // The folder f is gone by name, so neither file can go back to its path. The edit is in nobody
  // else's hands and has to come up somewhere in the space; the unchanged one can be had from the
  // server and goes to the trash.
  expect([list().map(read), trashed()]).toEqual([["mine"], ["old"]]);
});

test("an edit that was out of its place waits for the space's folder, which the member has renamed meanwhile", async () => {
  const row = fileItem("x");
  await download(row, "old");
  writeFileSync(at("x"), "mine");
  await disk.taken.take(at("x"));
  renameSync(space, `${space}2`);
  const next = new LocalCopies(openTestDisk(disk.getDriveRoot), tables.files, tree, tables.member);
  // The answer false means that something is still waiting. With the space's folder away there is
  // nowhere to put the edit, and it must be neither dropped nor given up. The same object is asked
  // again once the folder is back.
  expect(await next.finishTaken()).toBe(false);
  renameSync(`${space}2`, space);
  expect(await next.finishTaken()).toBe(true);
  expect(read("x")).toBe("mine");
});

test("a file that was out of its place when the drive folder's disk went away comes back with it", async () => {
  writeFileSync(at("x.txt"), "mine");
  const root = disk.getDriveRoot();
  // The task fails with the drive away, so the file can't return to its place at that moment. It
  // went away together with the drive, and finishTaken puts it back later without a new start.
  const away = disk.whileTaken(at("x.txt"), async () => {
    renameSync(root, `${root}-away`);
    throw new Error("the disk is away");
  });
  await expect(away).rejects.toThrow("away");
  renameSync(`${root}-away`, root);
  await copies.finishTaken();
  expect(list().map(read)).toEqual(["mine"]);
});

test("who stops keeping a file loses nothing that is only here; a file deleted on the server leaves the member's work", async () => {
  const rows = ["same", "edited", "gone", "worked on"].map((name) => fileItem(name));
  for (const row of rows) await download(row, row.name);
  const [same, edited, gone, workedOn] = await Promise.all(rows.map(stored));
  writeFileSync(at("edited"), "mine");
  // As long as the old text, 9 bytes, and with the old time, so a look at size and time would miss
  // it.
  saveUnnoticed("worked on", "MY WORK!!");
  // True says that the copy is gone, false that it stayed because it holds work of the member. The
  // same goes for withdraw.
  expect([await copies.drop(same!), await copies.drop(edited!)]).toEqual([true, false]);
  expect([await copies.withdraw(gone!), await copies.withdraw(workedOn!)]).toEqual([true, false]);
  expect(list()).toEqual(["edited", "worked on"]);
  expect((await stored(same!)).diskPath).toBe("");
});

test("who stops keeping files gets their room back, but for one that a program has open: it writes on", async () => {
  const rows = ["closed", "open"].map((name) => fileItem(name));
  for (const row of rows) await download(row, row.name);
  const program = openSync(at("open"), "a");
  await Promise.all((await Promise.all(rows.map(stored))).map((row) => copies.drop(row)));
  // Polled, since the closed file may be freed a little after drop has returned. What a program
  // has open is kept in the trash instead of being deleted.
  await expect.poll(trashed).toEqual(["open"]);
  // The open handle still leads to the same file, wherever its name has gone. Had the file been
  // deleted, these words would be lost when the program closes it.
  writeSync(program, " and written on");
  closeSync(program);
  expect([list(), trashed()]).toEqual([[], ["open and written on"]]);
});

test("a folder that the member deletes is no burden for a full disk", async () => {
  const [folder, file] = [fileItem("f/"), fileItem("f/served")];
  await save(folder, file);
  await download(file, "served");
  writeFileSync(at("f/mine"), "mine");
  await copies.remove(await stored(folder));
  // Both files go to the trash with the folder. When room is needed the served one goes first, as
  // the server still has it, while "mine" exists nowhere else.
  expect([existsSync(at("f")), trashed().sort()]).toEqual([false, ["mine", "served"]]);
  await disk.trash.makeRoom();
  expect(trashed()).toEqual(["mine"]);
});

test("the private trash keeps what nobody else has for thirty days of use, and makes room of the rest", async () => {
  const day = (n: number): string => join(disk.getDownloadTempdDir(), ".trash", String(n));
  // Forty earlier days of use, so what is removed below falls on day 41.
  for (let n = 1; n <= 40; n++) mkdirSync(join(day(n), "x"), { recursive: true });
  writeFileSync(at("mine"), "mine");
  writeFileSync(at("served"), "served");
  writeFileSync(at("written on"), "served");
  const { size, mtimeMs } = statSync(at("served"));
  await disk.trash.remove(at("mine"));
  // The map tells which size and time the served version had. This file matches, so it can be had
  // again and may make room.
  await disk.trash.remove(at("served"), new Map([[at("served"), { size, mtimeMs }]]));
  // The noted size is 1 but the file has 6 bytes, so it counts as written on by the member and
  // must be kept, although its text is the same as that of the file before.
  await disk.trash.remove(at("written on"), new Map([[at("written on"), { size: 1, mtimeMs }]]));
  await disk.trash.autoClean();
  // Thirty days are kept, 12 to 41, so 41 - 30 = 11 is the last one to go. The three files of day
  // 41 are untouched by this.
  expect([existsSync(day(11)), existsSync(day(12)), trashed().length]).toEqual([false, true, 3]);
  writeFileSync(join(day(41), "date"), "another day");
  await disk.trash.makeRoom();
  // The "served" that is left comes from the file "written on"; the one that matched its map entry
  // has made room.
  expect(trashed().sort()).toEqual(["mine", "served"]);
  expect(dirname(day(41))).toContain(".Temp");
});
