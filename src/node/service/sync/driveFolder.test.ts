/*
 * Checks that syncing neither loses, doubles nor misplaces files when the ground under it shifts:
 * the drive folder goes away and comes back, is deleted, renamed, linked or shared by two
 * profiles, or its disk is full or refuses names. The drive folder holds a folder for the company,
 * and that one a folder for each space. Each test starts with a new member and one space whose
 * folder is ready, acts on the real disk and on the test server, waits, and compares the two with
 * the copies in the store. Where the moment matters, a spy on an inner step moves the folder right
 * then, so that the race happens in every run.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { limitFileSize } from "@/common/node/fullDisk.fixture";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import { servedIn, settle, shortTimes, waitUntilQuiet } from "@/node/service/sync/drive.fixture";
import { openMemberAt, openTestMember, type TestMember } from "@/node/service/member.fixture";

const { UploadFail, Uploading } = TransformSubState;
/**
 * For what waits on the program's own timers. 50 seconds replace the short default limit of polls
 * and waits.
 */
const patience = { timeout: 50_000 };

let member: Awaited<ReturnType<typeof openTestMember>>;
let spaceId: string;
let folder: string;

// The drive is not started here, so that a test can prepare disk, server or spies before the first
// comparison.
beforeEach(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  folder = join(member.folder, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")), patience);
});
afterEach(() => member.close());

/**
 * The path is joined to the space's folder, so one that begins with "../" leads into the folder of
 * another space.
 */
const write = (path: string, text: string): void => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};

const fillDisk = (): void => {
  // Registered before the limit is set, so that it is lifted even when the test fails in between.
  onTestFinished(() => limitFileSize("unlimited"));
  limitFileSize(0);
};

const read = (path: string): string => readFileSync(join(folder, path), "utf8");
/**
 * Counts files and folders alike. The tests also use it to see which drive folder the program has
 * before it: the count is 0 when a new, empty one has begun.
 */
const copies = async (): Promise<number> => (await member.tables.files.getKnownCopies(spaceId)).length;
/** But for what the program keeps for itself. */
const namesIn = (path: string): readonly string[] => readdirSync(path).filter((name) => ![".Nimbra", ".Temp"].includes(name));
const idOf = async (name: string): Promise<string> =>
  (await member.control.filesOf(member.vid, spaceId)).find((entry) => entry.name === name)!.id;

test("a drive folder that is away and comes back has lost nothing, here or on the server", async () => {
  const { control, colleague, drive } = member;
  const root = dirname(member.folder);
  for (const name of ["kept", "stale", "edited", "deleted", "folder/inner"]) write(`${name}.txt`, name);
  await drive.start();
  await settle(member);
  // Five files and the folder that holds one of them.
  expect(await copies()).toBe(6);

  renameSync(root, `${root}-away`);
  await expect.poll(copies, patience).toBe(0); // another one has begun
  await control.putVersion(colleague, await idOf("stale.txt"), Buffer.from("theirs"));
  await control.removeFile(colleague, await idOf("deleted.txt"));
  await control.renameFile(colleague, await idOf("folder"), "renamed");
  writeFileSync(join(`${root}-away`, "Acme", "资料", "edited.txt"), "mine!");
  // The server's changes are heard while the other folder stands there, so the store knows them
  // before the first folder is back.
  await member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);
  await settle(member);
  // The folder begun meanwhile has to make way first, as the old one can't be renamed onto a
  // folder that isn't empty.
  renameSync(root, `${root}-between`);
  renameSync(`${root}-away`, root);
  // One fewer than before, because the colleague has removed deleted.txt.
  await expect.poll(copies, patience).toBe(5);
  await settle(member);

  // Each size tells whose content won: "theirs" has 6 bytes, "mine!" has 5, and "folder/inner"
  // still has its 12 under the renamed folder.
  const names = { "kept.txt": 4, "stale.txt": 6, "edited.txt": 5, renamed: -1, "renamed/inner.txt": 12 };
  expect(await servedIn(member, spaceId)).toEqual(names);
  expect(readdirSync(folder, { recursive: true }).filter((name) => !String(name).endsWith(".Nimbra"))).toHaveLength(5);
  expect([read("stale.txt"), read("edited.txt"), read("renamed/inner.txt")]).toEqual(["theirs", "mine!", "folder/inner"]);
});

test("a drive folder that comes back in the middle of a comparison is not taken for the one that stood there meanwhile", async () => {
  const { control, colleague, corpId, drive, local, tables, MissionManager: missions } = member;
  const root = dirname(member.folder);
  const hear = () => member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  const folderId = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "early.txt", Buffer.from("early"), { folderId });
  await hear();
  await drive.start();
  await missions.downloadDir((await tables.files.getFileItemByRemoteFileId(folderId))!.local_id!);
  await settle(member);
  renameSync(root, `${root}-away`);
  // The folder that has begun in the meantime fetches early.txt anew, so both drive folders now
  // have it.
  await expect.poll(() => existsSync(join(folder, "plans", "early.txt")), patience).toBe(true);
  await settle(member);
  // Bound before the spy is set, so that the replacement calls the real method. Only the first
  // call is slowed down, by 4 times 500 ms.
  const place = local.copies.place.bind(local.copies);
  vi.spyOn(local.copies, "place").mockImplementationOnce(async (...args) => {
    const placed = await place(...args);
    await delay(4 * shortTimes.watchCheckMs); // the end of the download is noted when the other folder is there
    return placed;
  });
  // Only the folder that stands there now gets late.txt. The one that is away has never had it.
  await control.putFile(colleague, spaceId, "late.txt", Buffer.from("late"), { folderId });
  await hear();
  await expect.poll(() => existsSync(join(folder, "plans", "late.txt")), patience).toBe(true);

  const read = tables.corps.getCorpByCorpId.bind(tables.corps);
  // Swaps the folders after the comparison has read its record but before it goes on, so what it
  // knows belongs to the folder that has just left.
  const reading = vi.spyOn(tables.corps, "getCorpByCorpId").mockImplementationOnce(async (id) => {
    const corp = await read(id);
    renameSync(root, `${root}-between`);
    renameSync(`${root}-away`, root);
    return corp;
  });
  drive.compareAll();
  await expect.poll(() => reading.mock.calls.length, patience).toBeGreaterThan(0);
  // late.txt has to be fetched into the returned folder. Counting it as present there, or as
  // deleted by the member, would leave early.txt alone.
  await expect.poll(() => namesIn(join(folder, "plans")), patience).toEqual(["early.txt", "late.txt"]);
});

test("kept files that are back with their drive folder are not fetched again", async () => {
  const { control, colleague, corpId, drive, tables, MissionManager: missions } = member;
  const root = dirname(member.folder);
  const folderId = await control.addFile(colleague, spaceId, "plans", { kind: 1 });
  const fileId = await control.putFile(colleague, spaceId, "kept.txt", Buffer.from("kept"), { folderId });
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await drive.start();
  await missions.downloadDir((await tables.files.getFileItemByRemoteFileId(folderId))!.local_id!);
  await settle(member);
  // Cut before the folder goes away, so that the new one can't get kept.txt and its download
  // fails.
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  renameSync(root, `${root}-away`);
  const stateOf = async () => (await missions.getMissions()).find(({ fileItemRemoteId: id }) => id === fileId)?.transformSubState;
  await expect.poll(stateOf, patience).toBe(TransformSubState.DownloadFail); // in the one that has begun
  // Spied on only now, as the attempts for the other folder are not to count.
  const adding = vi.spyOn(missions, "add");
  renameSync(root, `${root}-between`);
  renameSync(`${root}-away`, root);
  // The folder plans and the file in it.
  await expect.poll(copies, patience).toBe(2);
  await control.behave();
  await settle(member);
  expect(await stateOf()).toBe(TransformSubState.DownloadSuccess);
  // Looks at the ids and not at the calls, so a call with an empty list would still pass.
  expect(adding.mock.calls.flatMap(([ids]) => ids)).toEqual([]);
});

test("a drive folder that is away for a moment while it is read at a start is watched all the same", async () => {
  const { drive, local, tables } = member;
  const root = dirname(member.folder);
  write("plans/old.txt", "old");
  await drive.start();
  await settle(member);
  await drive.stop();
  const pack = tables.files.packCopies.bind(tables.files);
  // The root vanishes right before the copies are packed and is brought back by the second call of
  // finishTaken, so the start goes on without it in between.
  vi.spyOn(tables.files, "packCopies").mockImplementationOnce(async (...args) => {
    renameSync(root, `${root}-away`);
    return pack(...args);
  });
  vi.spyOn(local.copies, "finishTaken")
    .mockImplementationOnce(async () => false)
    .mockImplementationOnce(async () => (renameSync(`${root}-away`, root), false));
  await drive.start();
  // Not settle, which orders a comparison of its own and could hide that the folder is not
  // watched. The new file below has to be noticed without such help.
  await waitUntilQuiet(member, 300);
  write("plans/new.txt", "new");
  await expect.poll(() => servedIn(member, spaceId), patience).toEqual({ plans: -1, "plans/old.txt": 3, "plans/new.txt": 3 });
});

test("nothing that a link leads to goes up in the place of a file that waits for its upload, as when an archive is unpacked", async () => {
  const { control, drive, tables } = member;
  // Lies outside the drive folder, so its content could get up only through a link.
  const secret = join(dirname(dirname(member.folder)), "secret");
  writeFileSync(secret, "secret");
  write("edited", "old");
  await drive.start();
  await settle(member);
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  for (const name of ["edited", "new"]) write(name, "newer");
  // Both uploads must be waiting in the store before links take the places of their files.
  await expect.poll(() => tables.files.getUploadsFrom(folder), patience).toHaveLength(2);
  for (const name of ["edited", "new"]) {
    rmSync(join(folder, name));
    symlinkSync(secret, join(folder, name));
  }
  await control.behave();
  await settle(member);
  // The 3 bytes are those of "old". Following the link would have given 6, and "new" would have
  // appeared as well.
  expect(await servedIn(member, spaceId)).toEqual({ edited: 3 });
});

test("an upload goes on with the sync drive though the store had no room for its failure", async () => {
  const { control, drive, tables } = member;
  await drive.start();
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  write("new.txt", "new");
  const uploads = () => tables.files.getUploadsFrom(folder);
  await expect.poll(uploads, patience).toMatchObject([{ transformSubState: UploadFail }]);
  await drive.stop();
  const [row] = await uploads();
  // Puts the failed upload back to running, as a program that ended in the middle of it would
  // leave it. The drive is stopped, so nothing else changes the row meanwhile.
  await new TransferColumns(tables.files).updateColumns(Object.assign(row!, { transformSubState: Uploading }), [
    "transformSubState",
  ]);
  await control.behave();
  // Only the first attempt to note the transfer's state fails. The upload must go on all the same.
  vi.spyOn(TransferColumns.prototype, "fastUpdateTransmitSyncingInfo").mockRejectedValueOnce(new Error("the disk is full"));
  await drive.start();
  await expect.poll(() => servedIn(member, spaceId), patience).toEqual({ "new.txt": 3 });
});

test("while the store has no room the member hears of it, and a new folder is made on the server once", async () => {
  const { drive } = member;
  write("old.txt", "old");
  await drive.start();
  await settle(member);
  // Set after old.txt has settled, so that the missing room affects only what comes from here on.
  fillDisk();
  mkdirSync(join(folder, "new"));
  await expect.poll(() => servedIn(member, spaceId), patience).toHaveProperty("new");
  // Three retry periods, 1.5 seconds, in which the folder could be sent again or the message
  // repeated.
  await delay(3 * shortTimes.claimRetryMs);
  limitFileSize("unlimited");
  write("new/plan.txt", "plan");
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ "old.txt": 3, new: -1, "new/plan.txt": 4 });
  // The retries above must not have told the member a second time.
  expect(member.heard.filter((name) => name === "insufficientDiskSpace")).toHaveLength(1);
});

test("a kept file that never got whole to its place comes again, and does not count as removed", async () => {
  const { drive, tables } = member;
  write("plan.txt", "plan");
  write("folder/list.txt", "list");
  await drive.start();
  await settle(member);
  await drive.stop();
  // As if the program had ended right before it gave the file its name.
  for (const name of ["plan.txt", "folder/list.txt"]) rmSync(join(folder, name));
  const row = (await tables.files.getFileItemByRemoteFileId(await idOf("plan.txt")))!;
  // The row now says that the content is still to come, which sets this file apart from one that
  // the member deleted while the program was closed.
  await tables.files.updateColumns(Object.assign(row, { versionState: VersionState.Not_Synced_Download }), ["versionState"]);
  // As if it had ended when a listing had just told of the file, and no mark of the folder did.
  const other = (await tables.files.getFileItemByRemoteFileId(await idOf("list.txt")))!;
  // This row gets the other form of the same gap: its sync state is reset while its flag asks for
  // syncing.
  other.resetUnSync();
  other.syncFlag = SyncFlag.Sync;
  await tables.files.fastUpdateStatIno(other);
  await new TransferColumns(tables.files).updateColumns(other, [
    "syncFlag",
    "versionState",
    "transformState",
    "transformSubState",
  ]);
  await drive.start();
  await settle(member);
  // Had the missing files counted as deleted, they would not have come back with their content.
  expect([read("plan.txt"), read("folder/list.txt")]).toEqual(["plan", "list"]);
});

test("files that are to exchange their names keep them on the server when the drive folder goes away in that moment", async () => {
  const { control, colleague, corpId, drive, local } = member;
  const root = dirname(member.folder);
  for (const name of ["one", "two"]) write(name, `once ${name}`);
  await drive.start();
  await settle(member);
  const ids = { one: await idOf("one"), two: await idOf("two") };
  const isAway = vi.fn(() => renameSync(root, `${root}-away`));
  // The drive folder vanishes just when the program asks whether a file is in use, and the answer
  // false lets it go on with the exchange.
  vi.spyOn(local.disk.documents, "isInUse").mockImplementationOnce(async () => (isAway(), false));
  // A name can be taken only when it is free, so the exchange needs a third one. The ids stay with
  // their files.
  await control.renameFile(colleague, ids.one, "between");
  await control.renameFile(colleague, ids.two, "one");
  await control.renameFile(colleague, ids.one, "two");
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await vi.waitUntil(() => isAway.mock.calls.length > 0, patience);
  await delay(shortTimes.watchCheckMs);
  if (existsSync(root)) renameSync(root, `${root}-between`); // the program has begun another one
  renameSync(`${root}-away`, root);
  await delay(2 * shortTimes.watchCheckMs);
  await settle(member);
  // Names and contents must both be exchanged: the id of the first file is now called "two", and
  // "two" reads "once one". Taking the old names on disk for the member's wish would undo this on
  // the server.
  expect([await idOf("two"), await idOf("one"), read("two"), read("one")]).toEqual([ids.one, ids.two, "once one", "once two"]);
});

/** It was mounted above the drive folder, and now there is no mount point. */
async function takeDiskAway(): Promise<void> {
  const root = dirname(member.folder);
  // Stored before the folder is moved, so the program never finds the folder gone without knowing
  // that it belongs to a volume. Otherwise it could make a new one, as it does for a deleted
  // folder.
  await member.tables.corps.updateColumnsByCorpId(member.corpId, { driveVolume: dirname(root) });
  renameSync(root, `${root}-away`);
}

test("a drive folder whose disk is away is not made anew, and what changed on it meanwhile is taken up when it is back", async () => {
  const { drive, tables, corpId } = member;
  const root = dirname(member.folder);
  write("kept.txt", "kept");
  await drive.start();
  await settle(member);
  const before = await copies();
  await takeDiskAway();
  await delay(3 * shortTimes.watchCheckMs);
  // In the setup this call leads to the space's folder being made. Here it must not make one, as
  // the disk is away.
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  const kept = (await tables.files.getFileItemByRemoteFileId(await idOf("kept.txt")))!;
  // Deleted in the window while its copy is out of reach, so the copy can only be cleared away
  // once the disk is back.
  await member.FileOperator.delete([kept.local_id!], corpId);
  await delay(shortTimes.claimRetryMs);
  expect(existsSync(root)).toBe(false);
  // The store must not forget the copies just because they can't be seen.
  expect(await copies()).toBe(before);

  writeFileSync(join(`${root}-away`, "Acme", "资料", "new.txt"), "new");
  renameSync(`${root}-away`, root);
  await expect.poll(() => servedIn(member, spaceId), patience).toEqual({ "new.txt": 3 });
  await settle(member);
  expect(namesIn(folder)).toEqual(["new.txt"]);
  // Looked at again after everything is quiet: kept.txt must not have gone up once more from the
  // disk that came back.
  expect(await servedIn(member, spaceId)).toEqual({ "new.txt": 3 });
});

test("an edit that reaches the server while the drive folder's disk goes away is no conflict afterwards", async () => {
  const { drive } = member;
  const root = dirname(member.folder);
  write("plan.txt", "plan");
  await drive.start();
  await settle(member);
  member.beforeAnswer = async ({ func, store_id: storeId }) => {
    // Other requests pass untouched, and so do upload results without a store_id.
    if (func !== Vorlix_FileCreateFunc.kNewUploadResult || !storeId) return;
    // Taken off first, so that the disk goes away only once.
    member.beforeAnswer = async () => {};
    // The answer waits for this, so the server has the edit before the member can learn that it
    // succeeded.
    await takeDiskAway();
  };
  write("plan.txt", "edited");
  write("new.txt", "new");
  await expect.poll(() => existsSync(root), patience).toBe(false);
  // Matched only in part, as it is open whether new.txt has got up by this time. "edited" has 6
  // bytes, "plan" had 4.
  await expect.poll(() => servedIn(member, spaceId), patience).toMatchObject({ "plan.txt": 6 });
  await delay(2 * shortTimes.claimRetryMs);
  renameSync(`${root}-away`, root);
  await expect.poll(copies, patience).toBe(2);
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ "plan.txt": 6, "new.txt": 3 });
  // A conflict would have left a further file beside these two.
  expect(namesIn(folder)).toEqual(["new.txt", "plan.txt"]);
});

test("a drive folder that the member deletes is made anew, and nothing is deleted on the server", async () => {
  const { drive } = member;
  write("a/b.txt", "b");
  await drive.start();
  await settle(member);
  const before = await servedIn(member, spaceId);
  await drive.stop();
  rmSync(dirname(member.folder), { recursive: true });
  await drive.start();
  await settle(member);
  // The missing folder counts as lost as a whole, not as the deletion of each file in it.
  expect(await servedIn(member, spaceId)).toEqual(before);
  write("a/c.txt", "c");
  await settle(member);
  // The new file joins the folder that the server already has. A second folder for it would show
  // up as a further path.
  expect(await servedIn(member, spaceId)).toEqual({ ...before, "a/c.txt": 1 });

  rmSync(dirname(member.folder), { recursive: true }); // while it runs
  // The program has to make the folder itself. Writing right away would create it through the
  // helper's own mkdir.
  await expect.poll(() => existsSync(folder), patience).toBe(true);
  await settle(member);
  write("d.txt", "d");
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ ...before, "a/c.txt": 1, "d.txt": 1 });
});

test("folders of company and space that the member renames get their names back, with all that is in them", async () => {
  const { drive, boxes } = member;
  const { corps } = member.tables;
  write("a.txt", "a");
  await drive.start();
  await settle(member);
  const company = member.folder;
  const read = corps.getCorpByCorpId.bind(corps);
  // Right when the program looks whether everything is in its place, which must not put it back without a word.
  vi.spyOn(corps, "getCorpByCorpId").mockImplementationOnce((...args) => {
    renameSync(company, `${company}2`);
    return read(...args);
  });
  await expect.poll(() => boxes, patience).toMatchObject([{ detail: "不允许修改企业根文件夹的名称" }]);
  await expect.poll(() => existsSync(folder), patience).toBe(true);
  await settle(member);
  await drive.stop();
  // The inner folder is renamed first, since its path would no longer be valid after the outer one
  // has changed its name.
  renameSync(folder, `${folder}2`);
  renameSync(company, `${company}2`);
  writeFileSync(join(`${company}2`, "资料2", "b.txt"), "b");
  await drive.start();
  await settle(member);
  // Exactly one company folder is left: the renamed one was given its name back, and no new one
  // was made beside it.
  expect(namesIn(dirname(company))).toEqual(["Acme"]);
  expect(namesIn(folder)).toEqual(["a.txt", "b.txt"]);
  expect(await copies()).toBe(2);
  expect(await servedIn(member, spaceId)).toEqual({ "a.txt": 1, "b.txt": 1 });
  // Still the one box from the rename while running. Names changed while the program was closed
  // are put right without another.
  expect(boxes).toHaveLength(1);
});

test("a link that the member puts in the place of a space's folder makes way for a new one", async () => {
  write("a.txt", "a");
  await member.drive.start();
  await settle(member);
  const elsewhere = join(dirname(dirname(member.folder)), "elsewhere");
  // The real folder leaves the drive, and a link to it takes its place, so a.txt could still be
  // read through the old path.
  renameSync(folder, elsewhere);
  symlinkSync(elsewhere, folder);
  await settle(member);
  write("b.txt", "b");
  await settle(member);
  // The link itself now has the name with (1), and a.txt is read through it. b.txt lies in a real
  // folder made under the old name.
  expect([namesIn(folder), namesIn(`${folder}(1)`)]).toEqual([["b.txt"], ["a.txt"]]);
  // That a.txt is missing from the new folder must not delete it on the server.
  expect(await servedIn(member, spaceId)).toEqual({ "a.txt": 1, "b.txt": 1 });
});

test("files that the member moves are there once though links take their old places, and one that a link replaces is not kept", async () => {
  const { drive, tables } = member;
  // Each file contains its own path, so a size on the server tells which file it came from:
  // "moved" has 5 bytes, "renamed" 7, "replaced" 8.
  for (const path of ["moved", "renamed", "replaced", "archive/old"]) write(path, path);
  await drive.start();
  await settle(member);
  // The first two links lead to the moved files themselves, so following them would send the same
  // content twice.
  const links = { moved: "archive/moved", renamed: "other", replaced: "/etc/hosts" };
  for (const [name, target] of Object.entries(links)) {
    if (name === "replaced") rmSync(join(folder, name));
    else renameSync(join(folder, name), join(folder, target));
    symlinkSync(target, join(folder, name));
  }
  await settle(member);
  expect(await servedIn(member, spaceId)).toEqual({ archive: -1, "archive/old": 11, "archive/moved": 5, other: 7, replaced: 8 });
  // The server keeps the old content of replaced, but the link on disk must not count as its copy.
  expect((await tables.files.getKnownCopies(spaceId)).map(({ diskPath }) => diskPath)).not.toContain("replaced");
});

test("the copies of an earlier store are known again as soon as their folder is listed", async () => {
  const { control, colleague, corpId, tables } = member;
  // Written while the drive is not started, so the listing alone has to tie this file to the one
  // on the server that has the same name.
  write("plan", "plan");
  const id = await control.putFile(colleague, spaceId, "plan", Buffer.from("plan"));
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  const known = { diskPath: "plan", versionState: VersionState.Synced_UpToDate };
  await vi.waitFor(async () => expect(await tables.files.getFileItemByRemoteFileId(id)).toMatchObject(known), patience);
});

test("a program that writes in a space's folder all the time keeps back nothing that is saved beside", async () => {
  await member.drive.start();
  // Writes every 20 ms, five times within whiteListMs, so the space's folder never comes to rest.
  const writing = setInterval(() => write("draft.swp", String(Math.random())), shortTimes.whiteListMs / 5);
  onTestFinished(() => clearInterval(writing));
  await delay(3 * shortTimes.whiteListMs);
  write("plan", "plan");
  // A poll without the long patience: plan has to get up soon although the writing goes on, and
  // draft.swp must not go up at all.
  await expect.poll(() => servedIn(member, spaceId)).toEqual({ plan: 4 });
});

test("a drive folder that the member moves to another place, with a link to it, is synced there", async () => {
  const root = dirname(member.folder);
  await member.drive.start();
  await settle(member);
  renameSync(root, `${root}-moved`);
  // Unlike a link in place of a space's folder, one in place of the whole drive folder is
  // followed.
  symlinkSync(`${root}-moved`, root);
  write("plan", "plan");
  await expect.poll(() => servedIn(member, spaceId)).toEqual({ plan: 4 });
});

test("what some program saves under a space's old name stays there, and the member hears once where it belongs, until it is cleared away", async () => {
  const { control, colleague, boxes, drive, RoomManager: rooms } = member;
  await drive.start();
  write("report", "first");
  await settle(member);
  await control.renameSpace(colleague, spaceId, "项目资料");
  await rooms.getRoomListExceptTrashRoom({}, false);
  await expect.poll(() => existsSync(join(member.folder, "项目资料/report")), patience).toBe(true);
  // The helper makes the folder with the old name again, as a program with a remembered path
  // would. The second save must not bring a second message.
  for (const name of ["second", "third"]) {
    write(name, name);
    await settle(member);
  }
  const box = { message: "部分内容未上传", values: { x: "资料", y: "项目资料" } };
  expect(boxes).toMatchObject([box]);
  expect(namesIn(folder)).toEqual(["second", "third"]);
  rmSync(folder, { recursive: true });
  // Gives the program time to see that the old folder is gone. Only after that does a new save
  // count as a new occasion for the message.
  await settle(member);
  write("fourth", "fourth");
  await expect.poll(() => boxes, patience).toMatchObject([box, box]);
});

test("what the member has put beside the spaces' folders is named in one message", async () => {
  const { boxes, drive } = member;
  await drive.start();
  await settle(member);
  for (const name of ["a.txt", "b.txt"]) writeFileSync(join(member.folder, name), name);
  drive.compareAll();
  // The array must match in length too, so both names have to come in a single box, one to a line.
  await expect.poll(() => boxes, patience).toMatchObject([{ values: { x: "a.txt\nb.txt" } }]);
});

test("a folder of the member's own is not sent into a new space that is called the same", async () => {
  const { control, colleague, drive, vid } = member;
  await drive.start();
  const own = join(member.folder, "private");
  mkdirSync(own);
  writeFileSync(join(own, "diary.txt"), "secret");
  const space = await control.addSpace(colleague, "private");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  drive.compareAll();
  // The mark appears at the old path only when the space's new folder stands there, so plan.txt
  // below is sure to go into the space.
  await expect.poll(() => existsSync(join(own, ".Nimbra")), patience).toBe(true);
  writeFileSync(join(own, "plan.txt"), "plan");
  await settle(member);
  // The diary must not be on the server. It stays on disk in the folder that was moved aside.
  expect((await control.filesOf(vid, space)).map(({ name }) => name)).toEqual(["plan.txt"]);
  expect(namesIn(`${own}(1)`)).toEqual(["diary.txt"]);
});

test("the folder of a space that was lost while the drive folder was away is not sent into the next one of its name", async () => {
  const { control, colleague, drive, RoomManager: rooms, vid } = member;
  write("a.txt", "a");
  await drive.start();
  await settle(member);
  // No wait follows before the folder goes away, so this file may not have got up.
  write("secret.txt", "secret");
  const root = dirname(member.folder);
  renameSync(root, `${root}-away`);
  await expect.poll(() => existsSync(member.folder), patience).toBe(true); // another one has begun
  await control.removeSpace(colleague, spaceId);
  await rooms.getRoomListExceptTrashRoom({}, false);
  // Has the same name as the removed space but another id, so a returning folder can't be matched
  // to it by name alone.
  const next = await control.addSpace(colleague, "资料");
  await rooms.getRoomListExceptTrashRoom({}, false);
  await settle(member);
  renameSync(root, `${root}-between`);
  renameSync(`${root}-away`, root);
  await expect.poll(() => existsSync(`${folder}(1)`), patience).toBe(true);
  write("b.txt", "b");
  await settle(member);
  expect((await control.filesOf(vid, next)).map(({ name }) => name)).toEqual(["b.txt"]);
  // Everything from the lost space stays together on disk, whether it had gone up before or not.
  expect(namesIn(`${folder}(1)`)).toEqual(["a.txt", "secret.txt"]);
});

test("a member who has lost spaces while the program was closed hears where files are that had not gone up, and of no others", async () => {
  const { control, colleague, drive, MissionManager: missions, RoomManager: rooms } = member;
  const sent = await control.addSpace(colleague, "已传");
  await rooms.getRoomListExceptTrashRoom({}, false);
  // The folder of the second space has to be set up by the program before the test writes into it.
  await rooms.ensureDirOfAllRoom();
  write("a.txt", "old");
  write("../已传/below/b.txt", "b");
  await drive.start();
  await settle(member);
  await drive.stop();
  // Changed while the drive is stopped, so the first space has something that is not on the
  // server, while the second has nothing of the kind.
  write("a.txt", "new");
  for (const space of [spaceId, sent]) await control.removeSpace(colleague, space);
  // While a start shows no other message.
  vi.spyOn(missions, "storeEnded").mockImplementationOnce(async () => {
    await rooms.getRoomListExceptTrashRoom({}, false);
    await rooms.ensureDirOfAllRoom();
  });
  await drive.start();
  await settle(member);
  const kept = `${folder}（已退出）`;
  expect(readFileSync(join(kept, "a.txt"), "utf8")).toBe("new");
  // This folder is kept under a new name as well, though the message below doesn't name it.
  expect(existsSync(join(member.folder, "已传（已退出）/below/b.txt"))).toBe(true);
  // Only the folder with the unsent edit is named, and under the name that it has now.
  expect(member.boxes.map(({ values }) => values)).toEqual([{ x: kept }]);
});

test("a removable disk can be ejected while the drive on it is synced, and only one profile at a time syncs it", async () => {
  vi.stubEnv("HOME", dirname(dirname(member.folder)));
  const disk = mkdtempSync("/dev/shm/nb-drive-");
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(disk, { recursive: true });
  });
  const open = (name: string) => {
    const profile = join(dirname(dirname(member.folder)), name);
    mkdirSync(profile);
    // Both profiles get the same drive path on the disk but separate folders for their own data.
    return openMemberAt(profile, member.standins, shortTimes, undefined, join(disk, "drive"));
  };
  const [first, second] = [await open("first"), await open("second")];
  await first.drive.start();
  // Reads the process's own open files from /proc, so it works on Linux only. The check before
  // readlinkSync passes over handles that were closed since the listing.
  const findOpenFiles = () =>
    readdirSync("/proc/self/fd")
      .map((name) => join("/proc/self/fd", name))
      .map((path) => (existsSync(path) ? readlinkSync(path) : ""))
      .filter((path) => path.startsWith(disk));
  await expect.poll(findOpenFiles, patience).toEqual([]); // it may be reading at this moment
  // The test takes the first call of fitNames as the sign that the second profile has begun to
  // sync.
  const watched = vi.spyOn(second.local.paths, "fitNames");
  await second.drive.start();
  expect(watched).not.toHaveBeenCalled();
  await first.close();
  // Nobody starts the second drive again, so it has to notice by itself that the folder has become
  // free.
  await expect.poll(() => watched.mock.calls.length, patience).toBe(1);
  await second.close();
});

test("a second profile on the same folder syncs it only when the first one has ended", async () => {
  const { drive, standins } = member;
  await drive.start();
  const profile = join(dirname(dirname(member.folder)), "second");
  mkdirSync(profile);
  const second = await openMemberAt(profile, standins, shortTimes, undefined, dirname(member.folder));
  onTestFinished(() => second.close());
  await second.RoomManager.getRoomListExceptTrashRoom({}, false);
  await second.drive.start();
  write("a.txt", "a");
  await settle(member);
  // Two claim periods, in which the second profile could wrongly take the folder over.
  await delay(2 * shortTimes.claimRetryMs);
  const copiesOf = async ({ tables }: TestMember) => (await tables.files.getKnownCopies(spaceId)).length;
  // The second profile knows the space too, but must not have taken a single copy while the first
  // one syncs.
  expect([await copiesOf(member), await copiesOf(second)]).toEqual([1, 0]);
  await drive.stop();
  await expect.poll(() => copiesOf(second), patience).toBe(1);
  write("b.txt", "b");
  await settle(second);
  // Read from the server, so it works though this member's own drive is stopped. Each file is
  // there once.
  expect(await servedIn(member, spaceId)).toEqual({ "a.txt": 1, "b.txt": 1 });
});

test("a file whose name the disk does not take is fetched once, and comes when it is called otherwise", async () => {
  const { control, colleague, corpId, drive, local, tables } = member;
  const { taken } = local.disk;
  const give = taken.give.bind(taken);
  // Stays in force for the whole test and refuses just this one name. Other names go to the real
  // method.
  const refused = vi.spyOn(taken, "give").mockImplementation(async (file, to) => {
    if (to.endsWith("a:b.txt")) throw Object.assign(new Error("no such name here"), { code: "EINVAL" });
    return give(file, to);
  });
  const tries = (): number => refused.mock.calls.filter(([, to]) => to.endsWith("a:b.txt")).length;
  const list = () => member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await drive.start();
  const id = await control.putFile(colleague, spaceId, "a:b.txt", Buffer.from("theirs"));
  await list();
  const row = (await tables.files.getFileItemByRemoteFileId(id))!;
  // Marks the file as one to be kept on disk, so that the next start fetches it.
  await tables.files.updateColumns(Object.assign(row, { syncFlag: SyncFlag.Sync }), ["syncFlag"]);
  await drive.stop();
  await drive.start();
  await expect.poll(tries, patience).toBe(1);
  await delay(3 * shortTimes.retryMs);
  await settle(member);
  // Three retry periods have passed, so the refusal counts as final for this name and not as a
  // failure to be repeated.
  expect(tries()).toBe(1);
  expect(await tables.files.getFileItemByRemoteFileId(id)).toMatchObject({ transmitErrorCode: -50030, diskPath: "" });
  // The name no longer ends as the spy refuses it, so the same file can now get its place.
  await control.renameFile(colleague, id, "a-b.txt");
  await list();
  await expect.poll(() => namesIn(folder), patience).toEqual(["a-b.txt"]);
});

test("on a disk for Windows files have names that it takes, and the server's stay as they are whatever the member does", async () => {
  const { control, colleague, corpId, drive, local, tables, MissionManager: missions } = member;
  // Set before the drive starts, so that names are fitted from the first download on. The disk
  // itself is not one for Windows.
  vi.spyOn(local.disk.names, "read").mockResolvedValue({ foldsNames: true, platform: "win32" });
  const plans = await control.addFile(colleague, spaceId, "Q3: plans", { kind: 1 });
  await control.putFile(colleague, spaceId, "what?.txt", Buffer.from("theirs"), { folderId: plans });
  await member.FileListFetcher.listFilesInDir(corpId, spaceId, spaceId, false, true, 0, 0, false);
  await drive.start();
  await missions.downloadDir((await tables.files.getFileItemByRemoteFileId(plans))!.local_id!);
  await settle(member);
  // On disk the colon and the question mark have become underscores, so the member edits under
  // these names.
  write("Q3_ plans/what_.txt", "mine!");
  mkdirSync(join(folder, "new"));
  renameSync(join(folder, "Q3_ plans"), join(folder, "new/Q3_ plans"));
  await settle(member);
  // The ties between disk names and server names must last over a restart. Otherwise the fitted
  // names could go up as renames.
  await drive.stop();
  await drive.start();
  await settle(member);
  // Only the place of the folder and the size of the file have changed, while both names are still
  // those the server had.
  expect(await servedIn(member, spaceId)).toEqual({ new: -1, "new/Q3: plans": -1, "new/Q3: plans/what?.txt": 5 });
  expect(read("new/Q3_ plans/what_.txt")).toBe("mine!");
});

/**
 * The byte 0xFF never occurs in valid UTF-8, so the first name can be shown only with the
 * replacement character U+FFFD.
 */
const unfitNames = [
  { what: "is no text", name: Buffer.from("b\xff.txt", "latin1"), shown: "b\uFFFD.txt" },
  { what: "ends in a dot", name: Buffer.from("notes."), shown: "notes." },
];

test.each(unfitNames)("the member hears once of a file that can't go up because its name $what", async ({ name, shown }) => {
  const { boxes, drive } = member;
  await drive.start();
  write("a.txt", "a");
  await settle(member);
  // Joined as bytes, because a string would be encoded as valid UTF-8 and name another file.
  const path = Buffer.concat([Buffer.from(`${folder}/`), name]);
  writeFileSync(path, "b");
  // Removed by the same bytes, as a path made from the shown name would not find the first of
  // these files.
  onTestFinished(() => rmSync(path, { force: true }));
  await settle(member);
  // Each settle includes a full comparison, so the second one would bring a second box if the
  // member were told each time.
  await settle(member);
  expect(boxes).toMatchObject([{ message: "上传失败", values: { x: `资料/${shown}` } }]);
});
