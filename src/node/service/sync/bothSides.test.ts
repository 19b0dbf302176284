/*
 * These tests change the same files in the drive folder and on the server at nearly the same time
 * and check that both sides end up agreeing. Each one gets a fresh member with one shared space,
 * usually lets the drive start and settle on common ground, and then lets the member act on the
 * disk and a colleague act through the control. Awkward moments are brought about by wrapping a
 * method so that the other side acts in the middle of it. The result is read as a map from path to
 * number, in which a folder has -1 and a file its size in bytes, so the texts are chosen for their
 * lengths.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { OPERATION_STATUS } from "@/common/constants/transfers";
import { lumiq } from "@/common/lumiq";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { DriveComparison } from "@/node/service/sync/DriveComparison";
import { servedIn, settle, shortTimes, waitUntilQuiet } from "@/node/service/sync/drive.fixture";
import { TakenFiles } from "@/node/service/disk/TakenFiles";
import { HttpError } from "@/node/service/rest/HttpError";
import { openTestMember } from "@/node/service/member.fixture";

/**
 * For waits that end as soon as their condition holds. Without it vi.waitFor and expect.poll give
 * up after a second, which is too short for a round of syncing.
 */
const patience = { timeout: 50_000 };

/**
 * Filled anew before each test, so nothing at the top level of the module may read these. Methods
 * replaced on the member's own objects end with that member, while those on a prototype outlive it
 * and are replaced for one call.
 */
let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // The space's folder comes into being as a result of the listing, but not necessarily by the
  // time that call ends. Reading throws until the file is there, and each throw makes waitFor try
  // again. Tests may therefore write into the folder at once.
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), patience);
});
// The promise is handed back so that the next test does not begin before this member has closed.
afterEach(() => member.close());

/**
 * Paths are relative to the space's folder. Missing parents are made on the way, and a file that
 * is there already is overwritten where it is.
 */
const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};

const read = (path: string): string => readFileSync(join(folder, path), "utf8");
/** But for what the program keeps for itself. */
const namesIn = (path: string): readonly string[] => readdirSync(path).filter((name) => ![".Nimbra", ".Temp"].includes(name));
/**
 * Looks for the bare name anywhere in the space, not for a path, and takes the first hit. Names
 * asked for must be unique in a test, and it has to be the name the server has at that moment: a
 * name it does not have throws.
 */
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;

test("what the server refuses keeps back nothing else, and is not asked for without end", async () => {
  for (const path of ["gone/x.txt", "kept/y.txt", "named"]) write(path, "old");
  await member.drive.start();
  await settle(member);
  const { FileOperator: operator, FileAuthManager: rights } = member;
  const goneId = await idOf("gone");
  const refused: string[] = [];
  // Notes the refusal before it throws. The return type lets a call stand in one arm of a
  // conditional whose other arm answers properly.
  const refuse = (what: string): never => {
    refused.push(what);
    throw new HttpError("refused", { ret: DriveResult.noSuchFile, url: "" });
  };
  // The originals are bound before the spies go in. The replacements call them for everything that
  // is not to be refused, and would call themselves otherwise.
  const [takeDirectory, isUploadableFolder] = [operator.takeDirectory.bind(operator), rights.isUploadableFolder.bind(rights)];
  vi.spyOn(operator, "takeDirectory").mockImplementation(async (path, ...place) =>
    path.endsWith("bad") ? refuse("folder") : takeDirectory(path, ...place),
  );
  vi.spyOn(rights, "isUploadableFolder").mockImplementation(async (id) =>
    id === goneId ? refuse("edit") : isUploadableFolder(id),
  );
  vi.spyOn(operator, "rename").mockImplementation(async () => refuse("name"));

  for (const path of ["bad/x.txt", "fine/z.txt", "new.txt", "gone/x.txt", "kept/y.txt"]) write(path, "newer");
  renameSync(join(folder, "named"), join(folder, "other"));
  mkdirSync(join(folder, "named")); // so that it can't go back
  await settle(member);
  // What was written anew has five bytes. Only gone/x.txt keeps the three of "old", since the
  // right to edit its folder is refused. toMatchObject lets the space hold more than this, such as
  // what becomes of the renamed file.
  const files = { "fine/z.txt": 5, "new.txt": 5, "gone/x.txt": 3, "kept/y.txt": 5 };
  expect(await servedIn(member, spaceId)).toMatchObject(files);
  // The set shows that each of the three kinds of refusal did come up; without that the test could
  // pass with nothing refused.
  expect(new Set(refused)).toEqual(new Set(["folder", "edit", "name"]));
  // Repeats are allowed, but they have to stay bounded: a loop that asks on every round would go
  // past this.
  expect(refused.length).toBeLessThan(20);
});

test("what a colleague has deleted may be made anew, though the server has refused to list that for a moment", async () => {
  const { colleague, control, corpId, drive, FileListFetcher: fetcher } = member;
  for (const path of ["a.txt", "b/x.txt"]) write(path, "old");
  await drive.start();
  await settle(member);
  for (const name of ["a.txt", "b"]) await control.removeFile(colleague, await idOf(name));
  const list = { peer: "drive", name: "disk/newfilemgr", func: Vorlix_NewFileMgrFunc.kGetFileListWithSpace } as const;
  // Three answers to the listing fail, so the news of the deletion has to survive some failed
  // tries before it gets through.
  await control.misbehave({ ...list, times: 3, misdeed: { kind: "ret", ret: -1 } });
  await fetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  // This has to hold before anything is written again. "old" and "new" are both three bytes long,
  // so the sizes below could not tell a leftover from a new file.
  expect(namesIn(folder)).toEqual([]);

  for (const path of ["a.txt", "b/x.txt"]) write(path, "new");
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ "a.txt": 3, b: -1, "b/x.txt": 3 });
});

test("a new folder that is slow to be made is there once when another one beside it gets no answer", async () => {
  await member.drive.start();
  await settle(member);
  const { FileOperator: operator } = member;
  const takeDirectory = operator.takeDirectory.bind(operator);
  // Being a mock, it counts its own calls, and the count is what limits the failure to the first
  // attempt at this folder. The next one goes through to the real method.
  const lost = vi.fn(() => Promise.reject(new HttpError("no answer", { url: "" })));
  vi.spyOn(operator, "takeDirectory").mockImplementation(async (path, ...place) => {
    if (path.endsWith("lost") && lost.mock.calls.length === 0) return lost();
    // Three retry pauses long, so that another try on account of the lost folder can fall due
    // while this one is still being made. If that try made it a second time, the exact comparison
    // below would show one entry too many.
    if (path.endsWith("slow")) await delay(3 * shortTimes.retryMs);
    return takeDirectory(path, ...place);
  });
  for (const name of ["lost", "slow"]) mkdirSync(join(folder, name));
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ lost: -1, slow: -1 });
});

test("a file that is called like a spreadsheet program's draft goes up once it has been quiet for some minutes", async () => {
  for (const name of ["budget.xlsx", "20240101", "20240102"]) write(name, "text");
  // Five minutes back. Both names of eight digits look like drafts, but this one counts as quiet
  // from the start, while 20240102 has just been written and is held back at first.
  const earlier = new Date(Date.now() - 300_000);
  utimesSync(join(folder, "20240101"), earlier, earlier);
  await member.drive.start();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ "20240101": 4, "budget.xlsx": 4 });
  // The content stays as it is. Its age alone has to be enough for the file to go up now.
  utimesSync(join(folder, "20240102"), earlier, earlier);
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ "20240101": 4, "20240102": 4, "budget.xlsx": 4 });
});

test("a folder that a program holds gets a colleague's name for it as soon as it is let go", async () => {
  const { control, colleague, drive, local, corpId } = member;
  write("plans/open.txt", "open");
  await drive.start();
  await settle(member);
  const events = vi.spyOn(lumiq, "onEvent");
  // EPERM is what Windows answers when a folder is renamed while a program has something in it
  // open. Every rename on the disk fails like this until the mock is restored.
  const held = vi.spyOn(local.disk, "rename").mockRejectedValue(Object.assign(new Error("held"), { code: "EPERM" }));
  await control.renameFile(colleague, await idOf("plans"), "later");
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await vi.waitFor(() => expect(held).toHaveBeenCalled(), patience);
  expect(existsSync(join(folder, "plans/open.txt"))).toBe(true);
  // The server has the new name already, so the id has to be looked up by "later" although the
  // folder on the disk is still called "plans".
  expect(events).toHaveBeenCalledWith("down_sync_rename_fail", { fileId: await idOf("later") });
  // No further listing is asked for after this. The drive has to try the rename again of its own
  // accord.
  held.mockRestore();
  await vi.waitFor(() => expect(existsSync(join(folder, "later/open.txt"))).toBe(true), patience);
  expect(await servedIn(member, spaceId)).toEqual({ later: -1, "later/open.txt": 4 });
});

test("a space's folder gets the space's new name as soon as no document in it is open any more", async () => {
  const { control, colleague, drive } = member;
  write("plan.odt", "plan");
  await drive.start();
  await settle(member);
  // An office program puts a lock file of this form beside a document that it has open. Together
  // with the handle below it stands for a document being edited.
  write(".~lock.plan.odt#", "");
  const program = openSync(join(folder, "plan.odt"), "r+");
  const renamed = join(member.folder, "later");
  await control.renameSpace(colleague, spaceId, "later");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // Long enough for the drive to have looked more than once, so that a folder moved too early
  // would show in the next check.
  await delay(2 * shortTimes.watchCheckMs);
  expect([existsSync(join(folder, "plan.odt")), existsSync(renamed)]).toEqual([true, false]);
  // The lock file stays behind, as it does after a crash. The move has to follow all the same once
  // the handle is closed.
  closeSync(program);
  await vi.waitFor(() => expect(existsSync(join(renamed, "plan.odt"))).toBe(true), patience);
});

test("a folder that the member has made where the server has one of that name is the same", async () => {
  const { control, colleague, drive } = member;
  // Kind 1 makes a folder. Both sides have their own "plans" before the drive starts, so it has to
  // recognise them as one by place and name alone.
  const plans = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "theirs.txt", Buffer.from("theirs"), { folderId: plans });
  write("plans/mine.txt", "mine");
  await drive.start();
  await settle(member);
  // The comparison is exact: a second folder under a name with a number would be a surplus key and
  // fail.
  expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/mine.txt": 4, "plans/theirs.txt": 6 });
});

test("a colleague's folder that goes into a new one, with what was just put in and taken out, is there once", async () => {
  const { control, colleague, corpId, drive, tables, MissionManager: missions } = member;
  const plans = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "out.txt", Buffer.from("out"), { folderId: plans });
  const single = await control.putFile(colleague, spaceId, "in.txt", Buffer.from("in"));
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await drive.start();
  // Finds the local key for a server id. The row must be there already, which the listing above
  // takes care of.
  const keyOf = async (id: string) => (await tables.files.getFileItemByRemoteFileId(id))!.local_id!;
  // The contents have to be on the disk before the member can move them about, hence the two
  // downloads before the test proper.
  await missions.downloadDir(await keyOf(plans));
  await missions.start(await missions.add(await keyOf(single)));
  await settle(member);
  // Four changes follow with no wait in between, so that the drive has to work out what happened
  // from where things have ended up. in.txt travels inside plans, and out.txt leaves it before it
  // goes.
  renameSync(join(folder, "in.txt"), join(folder, "plans/in.txt"));
  renameSync(join(folder, "plans/out.txt"), join(folder, "out.txt"));
  mkdirSync(join(folder, "new"));
  renameSync(join(folder, "plans"), join(folder, "new/plans"));
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ new: -1, "new/plans": -1, "new/plans/in.txt": 2, "out.txt": 3 });
});

test("a colleague's file stays where it is though it has got the old name of one that the member has just moved or renamed", async () => {
  const { control, colleague, corpId, drive, FileOperator: operator } = member;
  // Each file gets a length of its own, from one byte to four, so that the size tells which file
  // it is whatever it is called later.
  for (const [at, name] of ["moved", "their first", "renamed", "their second"].entries()) write(name, "x".repeat(at + 1));
  await drive.start();
  await settle(member);
  const takeDirectory = operator.takeDirectory.bind(operator);
  // The order counts: a name has to be given up before another file can get it. The one-byte file
  // becomes "a" on the server first, and then the two-byte one becomes "moved".
  const names = { moved: "a", "their first": "moved", renamed: "b", "their second": "renamed" };
  // The first folder to be made is "new", as the target of the member's move. At that point the
  // moves are done on the disk but not yet told to the server, and the colleague's changes come in
  // right there.
  vi.spyOn(operator, "takeDirectory").mockImplementationOnce(async (...place) => {
    for (const [from, to] of Object.entries(names)) await control.renameFile(colleague, await idOf(from), to);
    await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
    // Waits until the colleague's files have really come to the places that the member's have just
    // left.
    await vi.waitFor(() => ["moved", "renamed"].forEach((name) => readFileSync(join(folder, name))), patience);
    return takeDirectory(...place);
  });
  mkdirSync(join(folder, "new"));
  renameSync(join(folder, "moved"), join(folder, "new/moved"));
  renameSync(join(folder, "renamed"), join(folder, "mine"));
  await settle(member);
  // By the sizes, the member's files of one and three bytes are where the member put them, and the
  // colleague's of two and four bytes kept the names that the colleague gave.
  expect(await servedIn(member, spaceId)).toEqual({ new: -1, "new/moved": 1, moved: 2, mine: 3, renamed: 4 });
});

test.each(["while it runs", "while it is closed"])(
  "what a colleague deletes goes though the member moves it in the same moment %s, and their own work stays",
  async (when) => {
    const { control, colleague, corpId, drive } = member;
    for (const path of ["single", "edited", "plans/inner", "plans/deep/inner", "into/kept"]) write(path, "served");
    await drive.start();
    await settle(member);
    if (when === "while it is closed") await drive.stop();
    renameSync(join(folder, "single"), join(folder, "into/other name"));
    renameSync(join(folder, "edited"), join(folder, "moved"));
    // The text differs from what was served, which makes this file the member's own work. "single"
    // is moved just the same but not changed, so it has to go.
    write("moved", "mine");
    renameSync(join(folder, "plans"), join(folder, "into/plans"));
    write("into/plans/deep/own", "my own");
    for (const name of ["single", "edited", "plans"]) await control.removeFile(colleague, await idOf(name));
    if (when === "while it is closed") await drive.start();
    else await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
    await settle(member);
    // Of the deleted folder, what leads to the member's own file stays: into/plans and deep. Both
    // files called "inner" held nothing but what the server had, and are gone.
    const left = { moved: 4, into: -1, "into/kept": 6, "into/plans": -1, "into/plans/deep": -1, "into/plans/deep/own": 6 };
    expect(await servedIn(member, spaceId)).toEqual(left);
    // The disk has to match the server path by path. Both lists are sorted since their order means
    // nothing, and the program's own files are left out.
    const here = readdirSync(folder, { recursive: true }).map(String);
    expect(here.filter((path) => !path.endsWith(".Nimbra")).toSorted()).toEqual(Object.keys(left).toSorted());
  },
);

test("what the member deletes in a window just after they have moved it in the drive folder does not come back", async () => {
  const { corpId, drive, tables, FileOperator: operator } = member;
  for (const path of ["single", "plans/inner"]) write(path, "served");
  await drive.start();
  await settle(member);
  // Read before the renames, since the deletion goes by local ids, as it does from a window that
  // still shows the old places.
  const rows = await tables.files.getFilesInOrder([await idOf("single"), await idOf("plans")]);
  for (const name of ["single", "plans"]) renameSync(join(folder, name), join(folder, `${name} 2`));
  // No settling between the renames and this, so the drive may not have told the server of the new
  // places yet.
  await operator.delete(
    rows.map(({ local_id = 0 }) => local_id),
    corpId,
  );
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  expect([await servedIn(member, spaceId), namesIn(folder)]).toEqual([{}, []]);
});

test("what a colleague has deleted goes, though it is out of its place at a start, its disk away, or its new place just noted", async () => {
  const { control, colleague, corpId, drive, local } = member;
  for (const name of ["taken", "away", "noted/inner"]) write(name, "served");
  await drive.start();
  await settle(member);
  await drive.stop();
  // Takes the file out of its place while the drive is stopped, so that the next start finds
  // nothing under its name.
  await local.disk.taken.take(join(folder, "taken"));
  await control.removeFile(colleague, await idOf("taken"));
  vi.spyOn(local.disk.taken, "list").mockImplementationOnce(async () => new TakenFiles(local.disk.root).list()); // as after a sudden end
  await drive.start();
  await settle(member);

  // The second case: the copy cannot be withdrawn for as long as this fails. The news of the
  // deletion must not be lost over it, for the file is still expected to go once the mock is
  // restored.
  const withdraw = vi.spyOn(local.copies, "withdraw").mockRejectedValue(new Error("the disk is away"));
  await control.removeFile(colleague, await idOf("away"));
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  withdraw.mockRestore();

  const noted = (await member.tables.files.getFileItemByRemoteFileId(await idOf("noted")))!;
  // The third case: the new place is noted just before the comparison looks for unknown files. The
  // replacement holds for one call, so the call inside it reaches the real method.
  vi.spyOn(DriveComparison.prototype, "findUnknown").mockImplementationOnce(async function (this: DriveComparison, room) {
    await local.tree.noteMove(noted, join(folder, "moved"));
    return this.findUnknown(room);
  });
  renameSync(join(folder, "noted"), join(folder, "moved"));
  await control.removeFile(colleague, noted.file_id);
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  // Stands for all three cases at once: anything left over from one of them would show here, on
  // the server or on the disk.
  expect([await servedIn(member, spaceId), namesIn(folder)]).toEqual([{}, []]);
});

test("a file that was out of its place when the program was killed was not removed by the member, and a newer version takes its place", async () => {
  const { control, colleague, drive, local } = member;
  write("plan", "old");
  await drive.start();
  await settle(member);
  await drive.stop();
  await local.disk.taken.take(join(folder, "plan"));
  await control.putVersion(colleague, await idOf("plan"), Buffer.from("newer"));
  vi.spyOn(local.disk.taken, "list").mockImplementation(async () => new TakenFiles(local.disk.root).list()); // as after a sudden end
  await drive.start();
  await settle(member);
  // Five bytes are the colleague's version. The single name on the disk shows that the older copy
  // did not come back beside it.
  expect([await servedIn(member, spaceId), namesIn(folder)]).toEqual([{ plan: 5 }, ["plan"]]);
});

test("a file that was making way for another one when the program was killed keeps its name on the server", async () => {
  const { control, colleague, corpId, drive, local } = member;
  // Each file holds its own first name, so that its text tells later which of the two it is.
  for (const name of ["one.txt", "two.txt"]) write(name, name);
  await drive.start();
  await settle(member);
  await drive.stop();
  const ids = { one: await idOf("one.txt"), two: await idOf("two.txt") };
  // The names are swapped by way of a third one, since each is taken until the other file has
  // given it up.
  await control.renameFile(colleague, ids.one, "between");
  await control.renameFile(colleague, ids.two, "one.txt");
  await control.renameFile(colleague, ids.one, "two.txt");
  const follow = vi.spyOn(local.tree, "follow").mockResolvedValue(); // the kill
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  // The state halfway through the swap: two.txt has stepped aside, and one.txt has not yet taken
  // its place. The drive must not take the name with the number for a rename by the member.
  renameSync(join(folder, "two.txt"), join(folder, "two(1).txt"));
  follow.mockRestore();
  await drive.start();
  await settle(member);
  expect([await idOf("two.txt"), await idOf("one.txt"), read("two.txt"), read("one.txt")]).toEqual([
    ids.one,
    ids.two,
    "one.txt",
    "two.txt",
  ]);
});

test("what a colleague has deleted goes though only a refused download has told of that, and the member moves it", async () => {
  const { control, colleague, drive, local, tables, MissionManager: missions } = member;
  write("old", "served");
  await drive.start();
  await settle(member);
  // Fetched while the file still exists, as its id can no longer be looked up by name after the
  // deletion.
  const row = (await tables.files.getFileItemByRemoteFileId(await idOf("old")))!;
  await control.removeFile(colleague, row.file_id);
  const withdraw = local.copies.withdraw.bind(local.copies);
  // The member's move falls right between the decision to withdraw the copy and the withdrawal,
  // which then finds nothing at the old place.
  vi.spyOn(local.copies, "withdraw").mockImplementationOnce((gone) => {
    renameSync(join(folder, "old"), join(folder, "moved"));
    return withdraw(gone);
  });
  // No listing is asked for here. The refusal of this download is what first tells of the
  // deletion.
  await missions.download([row], "Client");
  await vi.waitFor(async () => expect(await tables.files.getFileItemByRemoteFileId(row.file_id)).toBeNull(), patience);
  await expect.poll(() => namesIn(folder)).toEqual([]);
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({});
});

test("nothing stays of a download that had failed when a colleague deletes its file", async () => {
  const { control, colleague, corpId, drive, local, tables, MissionManager: missions } = member;
  write("plans/x.txt", "old");
  await drive.start();
  await settle(member);
  const plans = await tables.files.getFileItemByRemoteFileId(await idOf("plans"));
  await missions.downloadDir(plans!.local_id!);
  await settle(member);
  const hear = (): Promise<unknown> => member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  // Counts the files in the download folder whose names begin with a digit, which leaves out
  // anything else kept there.
  const partsOf = (): string[] => readdirSync(local.disk.getDownloadTempdDir()).filter((name) => /^\d/.test(name));
  // The connection breaks after one of nine million bytes, so the failed download leaves a partial
  // file behind.
  await control.misbehave({ peer: "storage", name: "download", misdeed: { kind: "cut", afterBytes: 1_000_000 } });
  const id = await control.putFile(colleague, spaceId, "large", Buffer.alloc(9_000_000), { folderId: plans!.file_id });
  await hear();
  const row = await vi.waitFor(async () => (await tables.files.getFileItemByRemoteFileId(id))!, patience);
  // Both have to be true before the colleague deletes the file: otherwise the empty list at the
  // end would prove nothing.
  await vi.waitFor(() => expect([partsOf().length, missions.stateOf(row).step]).toEqual([1, "failed"]), patience);
  await control.removeFile(colleague, id);
  await hear();
  await settle(member);
  expect(partsOf()).toEqual([]);
});

test("a file that the member saves again while its deletion is dealt with stays, and is a new version", async () => {
  const { drive, MissionManager: missions } = member;
  write("plan.txt", "old");
  await drive.start();
  await settle(member);
  const end = missions.del.bind(missions);
  // The deletion is already being carried out when the file appears again, so a check made before
  // this moment would have missed it.
  const ending = vi.spyOn(missions, "del").mockImplementationOnce(async (...args) => {
    write("plan.txt", "newer");
    return end(...args);
  });
  rmSync(join(folder, "plan.txt"));
  await settle(member);
  // Makes sure that the save did fall into the deletion. If del were not called, the rest could
  // hold for the wrong reason.
  expect(ending).toHaveBeenCalled();
  expect(read("plan.txt")).toBe("newer");
  expect(await servedIn(member, spaceId)).toEqual({ "plan.txt": 5 });
});

test("a new file on its way up stays when a colleague deletes its folder, and goes up with a new one", async () => {
  const { control, colleague, corpId, drive, tables } = member;
  write("plans/old.txt", "old");
  await drive.start();
  await settle(member);
  // Gives the test a handle on the promise: the server's answer for new.txt is held until this is
  // called. The empty function is there because the compiler cannot see that the promise sets it
  // at once.
  let answer = (): void => {};
  const answered = new Promise<void>((done) => (answer = done));
  const asked = vi.fn();
  member.beforeAnswer = async ({ name }) => {
    if (name !== "new.txt") return;
    asked();
    await answered;
  };
  write("plans/new.txt", "new");
  await vi.waitFor(() => expect(asked).toHaveBeenCalled(), patience);
  const id = await idOf("plans");
  // The colleague's deletion has to meet an upload that the folder's row already shows as under
  // way.
  await expect.poll(async () => (await tables.files.getFileItemByRemoteFileId(id))!.isSyncing, patience).toBe(true);
  await control.removeFile(colleague, id);
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  // The copy of what the server had goes with the folder, while the file that exists nowhere else
  // stays.
  await expect.poll(() => namesIn(join(folder, "plans")), patience).toEqual(["new.txt"]);
  // The answer is held a while longer, so that a late clean-up would have time to do its harm.
  await delay(500);
  answer();
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/new.txt": 3 });
});

test("an upload from elsewhere has failed, and is not forgotten, when a colleague deletes its folder meanwhile", async () => {
  const { control, colleague, corpId, drive, tables, FileOperationManager: operations } = member;
  write("plans/old.txt", "old");
  await drive.start();
  await settle(member);
  let answer = (): void => {};
  const answered = new Promise<void>((done) => (answer = done));
  const asked = vi.fn();
  member.beforeAnswer = async ({ name }) => {
    if (name !== "new.txt") return;
    asked();
    await answered;
  };
  // Two levels above the member's folder, so the drive does not see it as one of its own files.
  const outside = join(dirname(dirname(member.folder)), "new.txt");
  writeFileSync(outside, "new");
  const id = await idOf("plans");
  await operations.upload([outside], spaceId, id, "Client");
  await vi.waitFor(() => expect(asked).toHaveBeenCalled(), patience);
  await expect.poll(async () => (await tables.files.getFileItemByRemoteFileId(id))!.isSyncing, patience).toBe(true);
  await control.removeFile(colleague, id);
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  // Unlike in the test before, the folder goes altogether: the file on its way up lies elsewhere
  // and is not lost with it.
  await expect.poll(() => existsSync(join(folder, "plans")), patience).toBe(false);
  answer();
  // The list must hold exactly this one task, failed. An empty list would mean that the upload had
  // been dropped without a word.
  await expect
    .poll(() => operations.getTasks(), patience)
    .toMatchObject([{ fileStatus: OPERATION_STATUS.FAIL, fileName: "new.txt" }]);
});

test("folders that the member puts in the place of files stay, though newer versions of these come at the same start", async () => {
  const { control, colleague, drive } = member;
  const names = ["one", "two", "three", "four"];
  for (const name of names) write(name, "old");
  await drive.start();
  await settle(member);
  await drive.stop();
  for (const name of names) {
    await control.putVersion(colleague, await idOf(name), Buffer.from("theirs"));
    rmSync(join(folder, name));
    write(`${name}/mine`, "my own");
  }
  const { tree } = member.local;
  const whileReserved = tree.whileReserved.bind(tree);
  vi.spyOn(tree, "whileReserved").mockImplementationOnce(async (...reserved) => {
    // Four files that come and four folders that step aside make eight names. The real call goes
    // ahead only once all of them are there.
    await vi.waitFor(() => expect(namesIn(folder)).toHaveLength(2 * names.length), patience);
    await tree.follow({ spaceId }); // they come to their places, and the folders step aside
    return whileReserved(...reserved);
  });
  await drive.start();
  await settle(member);
  const served = Object.entries(await servedIn(member, spaceId));
  expect(served.filter(([path]) => path.endsWith("/mine"))).toHaveLength(names.length);
  // Twelve entries: for each of the four names the colleague's file, the member's folder and the
  // file in it.
  expect(served).toHaveLength(3 * names.length);
});

test("a folder that the member renames over a deleted file is there once though others follow the server before its place is noted", async () => {
  const { drive, FileOperator: operator, local } = member;
  write("folder/in", "in");
  write("file", "file");
  await drive.start();
  await settle(member);
  const rename = operator.rename.bind(operator);
  // The server has the new name, but the caller does not know yet, when the disk is made to
  // follow. The folder could be taken for another one in this gap.
  vi.spyOn(operator, "rename").mockImplementation(async (...name) => {
    await rename(...name);
    await local.tree.follow({ spaceId });
  });
  rmSync(join(folder, "file"));
  renameSync(join(folder, "folder"), join(folder, "file"));
  await settle(member);
  // The file of four bytes is still served under its name, and the folder is there once, beside
  // it, with a number.
  expect(await servedIn(member, spaceId)).toEqual({ file: 4, "file (2)": -1, "file (2)/in": 2 });
});

test.each(["", ", though a listing has put another in its place", ", though a listing has read its row before that was noted"])(
  "a new folder that the member renames while the server makes it is there once%s",
  async (listing) => {
    const { drive, FileOperator: operator } = member;
    await drive.start();
    const takeDirectory = operator.takeDirectory.bind(operator);
    vi.spyOn(operator, "takeDirectory").mockImplementationOnce(async (...place) => {
      const { paths, tree } = member.local;
      const claimFolder = tree.claimFolder.bind(tree);
      // Set up inside the call that makes the folder on the server, so the rename comes after the
      // server's answer and before the folder on the disk is tied to it.
      vi.spyOn(tree, "claimFolder").mockImplementationOnce(async (...claim) => {
        renameSync(join(folder, "new"), join(folder, "plans"));
        // The row's folder is made before the claim here, so that the claim finds another one in
        // its place. The third case does the same after the claim instead, and the first leaves
        // both out.
        if (listing.includes("another")) await paths.mkdirForFileItem(claim[0]);
        await claimFolder(...claim);
        if (listing.includes("before")) await paths.mkdirForFileItem(claim[0]);
      });
      return takeDirectory(...place);
    });
    write("new/a.txt", "a");
    await settle(member);
    expect(await servedIn(member, spaceId)).toEqual({ plans: -1, "plans/a.txt": 1 });
  },
);

test.each([
  ["renamed", "drafts"],
  ["moved", "archive/drafts"],
])("a colleague's new file gets into a folder that the member has just %s, and the folder stays the same", async (_how, to) => {
  const { control, colleague, corpId, drive, tables, MissionManager: missions } = member;
  for (const path of ["plans/inner/x.txt", "archive/y.txt"]) write(path, "x");
  await drive.start();
  await settle(member);
  const [id, folderId] = [await idOf("plans"), await idOf("inner")];
  await missions.downloadDir((await tables.files.getFileItemByRemoteFileId(id))!.local_id!);
  await settle(member);
  // Holds back the comparison until the colleague's file has arrived under the new place. The
  // download has to find the moved folder before the drive has compared anything.
  vi.spyOn(DriveComparison.prototype, "run").mockImplementationOnce(async function (this: DriveComparison, scope) {
    await vi.waitFor(() => read(join(to, "inner/new.txt")), patience);
    return this.run(scope);
  });
  renameSync(join(folder, "plans"), join(folder, to));
  await control.putFile(colleague, spaceId, "new.txt", Buffer.from("new"), { folderId });
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  const files = { [to]: -1, [`${to}/inner`]: -1, [`${to}/inner/new.txt`]: 3, [`${to}/inner/x.txt`]: 1 };
  expect(await servedIn(member, spaceId)).toEqual({ archive: -1, "archive/y.txt": 1, ...files });
  // The sizes cannot tell a moved folder from one that was deleted and made anew. The ids can.
  expect([await idOf("drafts"), await idOf("inner")]).toEqual([id, folderId]);
});

test("what is on its way to another space keeps its copies when the old space is listed meanwhile", async () => {
  const { control, colleague, corpId, drive, FileOperator, MissionManager: missions } = member;
  const archive = await control.addSpace(colleague, "归档");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  write("plans/inner.txt", "inner");
  write("single.txt", "single");
  await drive.start();
  await settle(member);
  const end = missions.del.bind(missions);
  // The move is in progress when its old space is listed, and the wait gives the listing time to
  // take effect on the disk before the move goes on.
  vi.spyOn(missions, "del").mockImplementationOnce(async (...args) => {
    await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
    await waitUntilQuiet(member, 300);
    return end(...args);
  });
  await FileOperator.move([await idOf("plans"), await idOf("single.txt")], corpId, archive, archive);
  const there = join(member.folder, "归档");
  // Read without waiting: the copies have to be in the new space by the time the move ends, not
  // fetched again later.
  expect([readFileSync(join(there, "plans/inner.txt"), "utf8"), readFileSync(join(there, "single.txt"), "utf8")]).toEqual([
    "inner",
    "single",
  ]);
});

test("in a space listed folder by folder, a kept folder that is deleted keeps back no versions of others", async () => {
  const { control, colleague, drive, tables } = member;
  await tables.rooms.staticSetPageRequest(spaceId);
  const names = Array.from({ length: 10 }, (_, at) => `file ${at}`); // more than are listed at once
  // Each file has a folder of its own, such as "of file 0/file 0", so that there are ten folders
  // to list one by one.
  for (const name of names) write(join(`of ${name}`, name), "old");
  await drive.start();
  await settle(member);
  await drive.stop();
  // One kept folder is deleted and the remaining ones get newer versions, all while the drive is
  // stopped. The next start then meets a listing that fails among those that bring news.
  const [first = "", ...others] = await tables.files.getKeptFolderIds(spaceId);
  const files = (await control.filesOf(colleague, spaceId)).filter(({ parentId }) => others.includes(parentId));
  for (const { id } of files) await control.putVersion(colleague, id, Buffer.from("theirs"));
  await control.removeFile(colleague, first);
  await drive.start();
  await settle(member);
  // The length counts too: there has to be one updated file for each folder that was not deleted.
  expect(files.map(({ name }) => read(join(`of ${name}`, name)))).toEqual(others.map(() => "theirs"));
});
