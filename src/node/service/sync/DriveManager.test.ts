/*
 * Runs a test member's drive folder against a server that the tests control: files are changed on
 * disk or by a colleague, `settle` is awaited, and then the disk, the tables and the server's
 * content are compared. The tests share one member, one space and its folder, and what a test
 * leaves there stays for the next. So the first test, which expects nothing but its own files, has
 * to run first, while later ones use names of their own or take a snapshot before they act. A
 * misdeed ordered from the server is limited by `times` or ended by `control.behave`, or it would
 * reach into the next test.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Vorlix_FileCreateFunc } from "@/common/wire/files";
import { findTransfers, servedIn, settle, shortTimes } from "@/node/service/sync/drive.fixture";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

let member: TestMember;
let spaceId: string;
let folder: string;

// The order matters: the space has to exist before the list of spaces is fetched, and its folder
// has to be on the disk before the drive starts. `readFileSync` throws as long as the marker file
// is missing, and `waitFor` tries again until it no longer does.
beforeAll(async () => {
  member = await openTestMember({ times: shortTimes });
  spaceId = await member.control.addSpace(member.colleague, "资料");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  folder = join(member.folder, "资料");
  await vi.waitFor(() => readFileSync(join(folder, ".Nimbra")));
  await member.drive.start();
});
afterAll(() => member.close());

const at = (...names: string[]): string => join(folder, ...names);
/**
 * Makes the missing parent folders too, so a single call can give the drive several new folders
 * and a file at once. An existing file is overwritten in place, which is how the tests edit.
 */
const write = (path: string, text: string): void => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), text);
};

/**
 * Maps each path in the space to its size in bytes, with -1 for a folder: "four" in b/c/d.txt
 * gives b: -1, b/c: -1 and b/c/d.txt: 4. Most expectations below tell texts apart by their length,
 * so a new text should differ in length from the one it replaces.
 */
const served = (): Promise<Record<string, number>> => servedIn(member, spaceId);

test("what a member saves, edits, renames, moves and removes in the drive folder goes to the server", async () => {
  write("a.txt", "one");
  write("b/c/d.txt", "four");
  await settle(member);
  expect(await served()).toEqual({ "a.txt": 3, b: -1, "b/c": -1, "b/c/d.txt": 4 });

  write("a.txt", "seven..");
  renameSync(at("b"), at("e"));
  await settle(member);
  expect(await served()).toEqual({ "a.txt": 7, e: -1, "e/c": -1, "e/c/d.txt": 4 });

  renameSync(at("e/c/d.txt"), at("f.txt"));
  rmSync(at("a.txt"));
  await settle(member);
  // Removing a.txt here leaves it on the server with its 7 bytes, whereas the move takes d.txt
  // away from its old path. The folder e/c stays although it is empty now.
  expect(await served()).toEqual({ "a.txt": 7, e: -1, "e/c": -1, "f.txt": 4 });
});

/** As the shell does when it hears that somebody has changed the space. */
const hear = (): Promise<unknown> =>
  member.FileListFetcher.listFilesInDir(member.corpId, spaceId, spaceId, false, true, 0, 0, false);

const read = (path: string): string => readFileSync(at(path), "utf8");

test("kept files follow what colleagues do", async () => {
  const { control, colleague, vid } = member;
  write("plan.txt", "mine");
  write("other/notes.txt", "notes");
  await settle(member);
  // Looks by the bare name, not the path, and takes the first match. The ids are fetched before
  // the colleague acts, because "other" can't be found by that name once it is renamed; the id
  // itself outlasts renames and moves.
  const idOf = async (name: string) => (await control.filesOf(vid, spaceId)).find((entry) => entry.name === name)!.id;
  const [plan, notes, other] = [await idOf("plan.txt"), await idOf("notes.txt"), await idOf("other")];
  await control.putVersion(colleague, plan, Buffer.from("theirs"));
  await control.renameFile(colleague, other, "another");
  // By now plan.txt has a new content, a new parent, and a parent with a new name. The member
  // hears of all three at once through `hear`, so they have to be worked out together:
  // missed.txt's simpler case comes later.
  await control.moveFile(colleague, plan, spaceId, other);
  await hear();
  await settle(member);
  expect([read("another/plan.txt"), read("another/notes.txt")]).toEqual(["theirs", "notes"]);
  expect(existsSync(at("other"))).toBe(false);

  await control.removeFile(colleague, notes);
  await hear();
  await settle(member);
  expect(readdirSync(at("another"))).toEqual(["plan.txt"]);

  // A file that the system put there must not keep the deleted folder alive on this machine.
  write("another/Thumbs.db", "what the system leaves behind");
  await control.removeFile(colleague, other);
  await hear();
  await settle(member);
  expect([existsSync(at("another")), Object.keys(await served())]).toEqual([false, expect.not.arrayContaining(["another"])]);
  const before = await served();
  // A full comparison of disk and server must find nothing to do. If a trace of the deleted folder
  // were left, it would be taken for something new here and go up again.
  member.drive.compareAll();
  await settle(member);
  expect(await served()).toEqual(before);
});

test("kept files follow after a break of the notices, though the server does not answer at once", async () => {
  const { control, colleague, vid, events } = member;
  write("missed.txt", "mine");
  await settle(member);
  const { id } = (await control.filesOf(vid, spaceId)).find(({ name }) => name === "missed.txt")!;
  await control.putVersion(colleague, id, Buffer.from("theirs"));
  // The address is the one `DriveLists` names when a folder can't be listed. The first three
  // requests to it are cut. `DriveLists` drops a listing that failed, so a later attempt asks the
  // server again instead of getting the old failure.
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", times: 3, misdeed: { kind: "cut" } });
  events.emit("NOTICES_MISSED");
  // Nothing calls `hear` here, so the event alone has to bring the new content. Polling for the
  // text itself waits out the cut requests.
  await expect.poll(() => read("missed.txt")).toBe("theirs");
  await settle(member);
});

test("of an edit and a new file whose uploads the member has ended, the rows tell that the server lacks them", async () => {
  const { control, tables, MissionManager: missions, FileOperationManager } = member;
  write("stopped/edit.txt", "old");
  await settle(member);
  // With a silent storage the two uploads start but can't end, so both are still running when they
  // are cancelled.
  await control.misbehave({ peer: "storage", misdeed: { kind: "silence" } });
  write("stopped/edit.txt", "newer");
  write("stopped/new.txt", "new file");
  // The expectation stands inside the callback so that `waitFor` repeats it until both transfers
  // exist. The ids also serve as the ids of the file rows further down.
  const ids = await vi.waitFor(async () => {
    const running = await findTransfers(missions);
    expect(running).toHaveLength(2);
    return running;
  });
  // As "停止并删除所有任务" does it.
  await missions.cancel(ids);
  await missions.del(ids);
  await control.behave();
  await settle(member);
  const rows = await tables.files.getFileItemById(ids);
  expect(rows.map(({ name, transformSubState: step }) => [name, step])).toEqual([
    ["edit.txt", TransformSubState.UploadFail],
    ["new.txt", TransformSubState.UploadFail],
  ]);
  // The server still has "old" with 3 bytes. After the retry below it has "newer" with 5 and "new
  // file" with 8.
  expect(await served()).toMatchObject({ "stopped/edit.txt": 3 });

  await FileOperationManager.uploadByFileItemIds(ids, "Client"); // "重新同步"
  await settle(member);
  expect(await served()).toMatchObject({ "stopped/edit.txt": 5, "stopped/new.txt": 8 });
});

test("what never goes up for its name stays when a colleague deletes its folder", async () => {
  const { control, colleague, vid } = member;
  write("odd/plan.txt", "served");
  // The name ends in a dot, and such a file is not uploaded. The server therefore has no copy of
  // it, and deleting the folder along with it would lose the only one.
  write("odd/notes.", "mine alone");
  await settle(member);
  const odd = (await control.filesOf(vid, spaceId)).find(({ name }) => name === "odd")!;
  await control.removeFile(colleague, odd.id);
  await hear();
  await settle(member);
  expect([existsSync(at("odd/plan.txt")), read("odd/notes.")]).toEqual([false, "mine alone"]);
});

/**
 * Leaves out the marker file, which lies in the space's own folder and would otherwise spoil exact
 * comparisons.
 */
const namesIn = (path: string): readonly string[] => readdirSync(at(path)).filter((name) => name !== ".Nimbra");
/**
 * Compares contents without regard to names, since the name of a copy kept beside a conflict is
 * not fixed here. The folder must hold files only, as reading a subfolder would throw.
 */
const textsIn = (path: string): readonly string[] =>
  namesIn(path)
    .map((name) => read(join(path, name)))
    .toSorted((one, other) => one.localeCompare(other));

test("what both sides did while the program was closed is all there afterwards", async () => {
  const { control, colleague, vid, drive } = member;
  write("closed/plan.txt", "base");
  write("closed/draft.txt", "draft");
  await settle(member);
  // Earlier tests saved a plan.txt as well, so the last match is taken, not the first as in
  // `idOf`.
  const plan = (await control.filesOf(vid, spaceId)).filter(({ name }) => name === "plan.txt").at(-1)!;
  await drive.stop();
  write("closed/plan.txt", "mine");
  renameSync(at("closed/draft.txt"), at("closed/final.txt"));
  write("closed/new.txt", "new");
  await control.putVersion(colleague, plan.id, Buffer.from("theirs"));
  await drive.start();
  await settle(member);
  // plan.txt was changed on both sides, so both texts survive: "theirs" under the old name and
  // "mine" under another. With the renamed draft and the new file that makes four, and the server
  // must show the same four names.
  expect(textsIn("closed")).toEqual(["draft", "mine", "new", "theirs"]);
  expect(read("closed/plan.txt")).toBe("theirs");
  const names = Object.keys(await served()).filter((path) => path.startsWith("closed/"));
  expect(names.toSorted()).toEqual(
    namesIn("closed")
      .map((name) => `closed/${name}`)
      .toSorted(),
  );
  expect(names).toHaveLength(4);
});

test("a file that is moved where nobody looks for now is not taken for a removed one and a new one", async () => {
  write("looked/at.txt", "moved");
  write("unseen/other.txt", "other");
  await settle(member);
  const { "looked/at.txt": _moved, ...others } = await served();
  // The target is put on the white list every 20 ms, from before the move until a second after it.
  // The 50 ms wait lets the timer fire before the rename; without it the move could come first.
  const hiding = setInterval(() => member.local.disk.whiteList.addFileToWhiteList(at("unseen/at.txt"), at("unseen")), 20);
  await delay(50);
  renameSync(at("looked/at.txt"), at("unseen/at.txt"));
  await delay(1000);
  clearInterval(hiding);
  await settle(member);
  // `others` still has both folders, so just the file may have changed its path. A removal
  // followed by a new upload would leave looked/at.txt on the server, as removing a file here does
  // not delete it there.
  expect(await served()).toEqual({ ...others, "unseen/at.txt": 5 });
});

test("many new folders go up once, also around a file that was moved into them", async () => {
  write("moved.txt", "moved");
  await settle(member);
  const { "moved.txt": _moved, ...before } = await served();
  // The expected content: this folder and the moved file, then three entries for each of the 12
  // subfolders, 38 in all. The exact comparison below fails on a doubled folder under whatever
  // name.
  const unpacked: Record<string, number> = { unpacked: -1, "unpacked/a0/b/moved.txt": 5 };
  for (let n = 0; n < 12; n++) {
    write(`unpacked/a${n}/b/${n}.txt`, "new");
    Object.assign(unpacked, { [`unpacked/a${n}`]: -1, [`unpacked/a${n}/b`]: -1, [`unpacked/a${n}/b/${n}.txt`]: 3 });
  }
  renameSync(at("moved.txt"), at("unpacked/a0/b/moved.txt"));
  await settle(member);
  expect(await served()).toEqual({ ...before, ...unpacked });
});

test("a file that takes the place of a folder goes up beside it, and a folder that takes the place of a file", async () => {
  for (const path of ["folder/in", "other/in", "moved/in", "file", "another", "single"]) write(`kinds/${path}`, "served");
  await settle(member);
  const before = await served();
  const inKinds = (name: string): string => at("kinds", name);
  // Four names are freed and taken again before the drive can settle: "folder" by a new file,
  // "other" by a moved file, "file" by a new folder and "another" by a moved folder.
  for (const name of ["folder", "other", "file", "another"]) rmSync(inKinds(name), { recursive: true });
  write("kinds/folder", "new");
  renameSync(inKinds("single"), inKinds("other"));
  write("kinds/file/in", "new");
  renameSync(inKinds("moved"), inKinds("another"));
  await settle(member);
  const { "kinds/single": _single, "kinds/moved": _moved, "kinds/moved/in": _in, ...left } = before;
  // What was removed here stays on the server, so its names are taken there and the newcomers get
  // " (2)". "new" has 3 bytes and "served" has 6. `single` and `moved` were moved, not copied, so
  // their old paths are gone.
  const here = { "folder (2)": 3, "other (2)": 6, "file (2)": -1, "file (2)/in": 3, "another (2)": -1, "another (2)/in": 6 };
  expect(await served()).toEqual({
    ...left,
    ...Object.fromEntries(Object.entries(here).map(([name, size]) => [`kinds/${name}`, size])),
  });
  expect(namesIn("kinds").toSorted()).toEqual(["another (2)", "file (2)", "folder (2)", "other (2)"]);
});

test("files that are moved into new folders which have their old names are there once, as the same files", async () => {
  for (const name of ["own", "one", "other"]) write(`wrapped/${name}`, name);
  await settle(member);
  // Keyed by id, so that a comparison shows whether a file is still the same one and not merely
  // one of the same name.
  const list = async (): Promise<Record<string, string>> =>
    Object.fromEntries((await member.control.filesOf(member.vid, spaceId)).map(({ id, name }) => [id, name]));
  const before = await list();
  const wrapped = async (): Promise<readonly string[]> =>
    Object.keys(await served()).filter((path) => path.startsWith("wrapped/")).toSorted(); // prettier-ignore

  for (const name of ["own", "one", "other"]) renameSync(at("wrapped", name), at(`${name}.part`));
  // Each new folder takes the name of a file that the server still has in this place, while the
  // files wait at the top as .part. Every file then goes into one of these folders.
  for (const folders of ["own/deep", "one", "other"]) mkdirSync(at("wrapped", folders), { recursive: true });
  renameSync(at("own.part"), at("wrapped/own/deep/own"));
  renameSync(at("one.part"), at("wrapped/other/one"));
  renameSync(at("other.part"), at("wrapped/one/other"));
  // Seven paths: the folders own, own/deep, one and other, and the three files in them.
  await expect.poll(wrapped, { timeout: 30_000 }).toHaveLength(7);
  await settle(member);
  // A folder may get "(1)" while a file still holds its name on the server; whether it does is
  // left open. The files have no such freedom, as the last check compares their names by id.
  expect((await wrapped()).map((path) => path.replaceAll("(1)", ""))).toEqual(
    ["one", "one/other", "other", "other/one", "own", "own/deep", "own/deep/own"].map((path) => `wrapped/${path}`),
  );
  expect(await list()).toMatchObject(before);
});

test("a program that saves by a new file in the old one's place makes no second file", async () => {
  write("saved.txt", "one");
  await settle(member);
  const { "saved.txt": _saved, ...others } = await served();
  // "two!" has 4 bytes and "three" has 5. In each round the temporary file is already on the
  // server when it replaces saved.txt, and afterwards no trace of it may remain there.
  for (const text of ["two!", "three"]) {
    write("saved.txt.part", text);
    await settle(member); // it was slow, and its temporary file went up
    renameSync(at("saved.txt.part"), at("saved.txt"));
    await settle(member);
  }
  expect(await served()).toEqual({ ...others, "saved.txt": 5 });

  write("saved.txt.part", "four");
  await settle(member);
  renameSync(at("saved.txt.part"), at("saved.txt"));
  // The size is enough to tell: "four" has 4 bytes, and each addition brings 10 more, so the new
  // text never has the 5 bytes of "three".
  const isOld = (files: Record<string, number>): boolean => files["saved.txt"] === 5;
  // The file grows between any two looks, so it keeps changing while its upload is due. As long as
  // saved.txt is old on the server, the temporary file must not be removed there.
  for (let files = await served(); isOld(files); files = await served()) {
    expect(Object.keys(files)).toContain("saved.txt.part"); // nothing else there has the new text
    appendFileSync(at("saved.txt"), ", and more");
    await delay(20);
  }
  await settle(member);
  // Only the names are compared, because the final size depends on how often the loop ran.
  expect(Object.keys(await served()).toSorted()).toEqual([...Object.keys(others), "saved.txt"].toSorted());
});

test("a change that can't reach the server is made later, one that it refuses is undone", async () => {
  const { control } = member;
  write("way/a.txt", "a");
  await settle(member);
  const rename = { peer: "drive", name: "disk/newfilemgr", func: 6 } as const;
  // The cut hits one request only, so a second attempt gets through and the new name arrives. The
  // two refusals below are answers, and after them the old name returns on the disk.
  await control.misbehave({ ...rename, times: 1, misdeed: { kind: "cut" } });
  renameSync(at("way/a.txt"), at("way/b.txt"));
  await settle(member);
  expect(await served()).toMatchObject({ "way/b.txt": 1 });

  await control.misbehave({ ...rename, times: 1, misdeed: { kind: "ret", ret: -28010 } });
  renameSync(at("way/b.txt"), at("way/c.txt"));
  await settle(member);
  await control.behave();
  expect(namesIn("way")).toEqual(["b.txt"]);
  expect(member.boxes.at(-1)).toMatchObject({ detail: "当前权限无法进行该操作" });

  await control.misbehave({ ...rename, times: 1, misdeed: { kind: "ret", ret: -9048 } });
  renameSync(at("way/b.txt"), at("way/c.txt"));
  await settle(member);
  await control.behave();
  expect(namesIn("way")).toEqual(["b.txt"]);
  expect(member.boxes.at(-1)).toMatchObject({ detail: "已恢复原来的名称和位置：{x}", values: { x: "way/b.txt" } });
});

test("the member is told once of a new folder that the server refuses, and it goes up with what was moved into it when the server takes it", async () => {
  const { control, boxes, drive } = member;
  write("moved.txt", "moved");
  await settle(member);
  const create = { peer: "drive", name: "disk/filecreate", func: Vorlix_FileCreateFunc.kNewCreateDir } as const;
  // Without `times` the refusal lasts until `behave`, so every attempt to make the folder fails,
  // including the one after `compareAll`.
  await control.misbehave({ ...create, misdeed: { kind: "ret", ret: -9003 } });
  const count = boxes.length;
  write("full/a.txt", "a");
  renameSync(at("moved.txt"), at("full/moved.txt"));
  await settle(member);
  drive.compareAll();
  await settle(member);
  // Matching against an array also checks its length: two rounds of refusals may show one box, not
  // two. Afterwards no further change on the disk is needed for the folder to go up.
  expect(boxes.slice(count)).toMatchObject([{ message: "上传失败", values: { x: "资料/full" } }]);
  await control.behave();
  await settle(member);
  expect(await served()).toMatchObject({ "full/a.txt": 1, "full/moved.txt": 5 });
});

test("where the member may only read, the server's version comes back and the edit stays beside it", async () => {
  const { control, colleague, vid } = member;
  const closed = await control.addSpace(colleague, "只读");
  const file = await control.putFile(colleague, closed, "rule.txt", Buffer.from("rule"));
  await control.shareSpace(colleague, closed, vid, 1);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await member.FileListFetcher.listFilesInDir(member.corpId, closed, closed, false, true, 0, 0, false);
  const row = (await member.tables.files.getFileItemByRemoteFileId(file))!;
  // The file is known from the listing but not kept here yet. It has to be downloaded first, or
  // there would be nothing to edit.
  await member.MissionManager.start(await member.MissionManager.add(row.local_id!));
  await settle(member);
  const place = join(member.folder, "只读");
  writeFileSync(join(place, "rule.txt"), "my own");
  writeFileSync(join(place, "mine.txt"), "mine");
  await settle(member);
  const names = readdirSync(place).filter((name) => name !== ".Nimbra");
  // rule.txt as the server has it, the member's edit beside it, and mine.txt, which can't go up
  // but is not removed either.
  expect(names).toHaveLength(3);
  expect(readFileSync(join(place, "rule.txt"), "utf8")).toBe("rule");
  expect(
    readFileSync(
      join(
        place,
        names.find((name) => name.includes("冲突版本"))!,
      ),
      "utf8",
    ),
  ).toBe("my own");
  expect(await control.filesOf(vid, closed)).toHaveLength(1);
  const own = join(
    "只读",
    names.find((name) => name.includes("冲突版本"))!,
  );
  expect(member.boxes).toContainEqual(
    expect.objectContaining({ message: "当前权限无法修改该文件", values: { x: own }, buttons: ["确认", "查看文件位置"] }),
  );
  expect(member.boxes).toContainEqual(
    expect.objectContaining({ message: "当前权限无法进行该操作", values: { x: join("只读", "mine.txt") } }),
  );

  await control.shareSpace(colleague, closed, vid, 4); // may look at them here, and not even download
  await member.RoomManager.updateRoomInfoByRoomIdForAuthResult(closed);
  writeFileSync(join(place, "rule.txt"), "once more");
  await settle(member);
  const { versionState, diskPath } = (await member.tables.files.getFileItemByRemoteFileId(file))!;
  expect([versionState, diskPath]).toEqual([VersionState.Not_Synced_Download, ""]); // a window must not open what is not there
  // Once the share lets the member write, everything held back goes up without being saved again,
  // and rule.txt returns to the disk.
  await control.shareSpace(colleague, closed, vid, 2);
  await member.RoomManager.updateRoomInfoByRoomIdForAuthResult(closed);
  await settle(member);
  expect(readFileSync(join(place, "rule.txt"), "utf8")).toBe("rule");
  const sizes = Object.values(await servedIn(member, closed)).toSorted((one, other) => one - other);
  expect(sizes).toEqual([4, 4, 6, 9]); // the rule, "mine", and both edits
});

test("a new file that is not on the server yet stays and goes up when its folder is no longer kept here", async () => {
  const { control, tables, FileManager: manager } = member;
  write("unkept/old.txt", "old");
  await settle(member);
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  write("unkept/new.txt", "new");
  // The stop must come while the upload is pending, so the test waits until the row for new.txt
  // exists. Storage is cut, so the upload can't finish in the meantime.
  await expect.poll(async () => (await tables.files.getUploadsFrom(at("unkept"))).length).toBe(1);
  const rows = await tables.files.getKnownCopies(spaceId, ["unkept"]);
  await manager.stopSyncFileItem(rows[0]!.local_id);
  await control.behave();
  await settle(member);
  expect(namesIn("unkept")).toEqual(["new.txt"]);
  expect(await served()).toMatchObject({ "unkept/old.txt": 3, "unkept/new.txt": 3 });
});

test("a file that is no longer to be kept here is on the server once though the member has just moved it", async () => {
  write("left.txt", "left");
  write("into/other.txt", "other");
  await settle(member);
  // The row is looked up by the old path, so this has to precede the move. There is no `settle`
  // between the move and the stop, so the stop meets a row whose file has already gone elsewhere.
  const [row] = await member.tables.files.getKnownCopies(spaceId, ["left.txt"]);
  renameSync(at("left.txt"), at("into/left.txt"));
  await member.FileManager.stopSyncFileItem(row!.local_id);
  await settle(member);
  expect(Object.keys(await served()).filter((path) => path.endsWith("left.txt"))).toEqual(["into/left.txt"]);
});

test("what is in a folder that goes to another space is there once, though no notice has told of it", async () => {
  const { control, colleague, corpId, tables, FileOperationManager: operations } = member;
  write("there.txt", "so that the space has been listed");
  const from = await control.addSpace(colleague, "来源");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  const top = join(member.folder, "来源");
  await vi.waitFor(() => readFileSync(join(top, ".Nimbra")));
  mkdirSync(join(top, "arriving/deep"), { recursive: true });
  for (const path of ["arriving/a.txt", "arriving/deep/b.txt"]) writeFileSync(join(top, path), "arrived");
  await settle(member);
  const [folderRow] = await tables.files.listFoldersByParentId(from);
  await operations.move([folderRow!.file_id], corpId, spaceId, spaceId);
  await settle(member);
  // The prefix would also catch a second copy under a changed name, such as one with a number
  // added to "arriving".
  const arrived = Object.entries(await served()).filter(([path]) => path.startsWith("arriving"));
  const expected = { arriving: -1, "arriving/a.txt": 7, "arriving/deep": -1, "arriving/deep/b.txt": 7 };
  expect(Object.fromEntries(arrived)).toEqual(expected);
});

test("a space's folder keeps its name and place", async () => {
  const count = member.boxes.length;
  const before = await served();
  // The folder of the space itself is renamed, not something in it. It must come back under its
  // old name with one message, and the server must see no change.
  renameSync(folder, `${folder}2`);
  await settle(member);
  expect(existsSync(`${folder}2`)).toBe(false);
  expect(member.boxes.slice(count)).toMatchObject([{ message: "重命名失败", detail: "该操作须在客户端进行" }]);
  expect(await served()).toEqual(before);
});

// The last one: whoever looks at the space after it has to look at all of them.
test("what a member saves while many new files are handed over does not wait for them, and all are there once", async () => {
  const { control, vid } = member;
  write("saved.txt", "one");
  await settle(member);
  const before = await served();
  const count = 800;
  const many = basename(mkdtempSync(at("many-")));
  for (let n = 0; n < count; n++) write(`${many}/${n}.txt`, "new");
  const countServed = async () => (await control.filesOf(vid, spaceId)).length - Object.keys(before).length;
  // The new folder counts as one entry, so more than one means that at least one of its files has
  // arrived and the handover is under way.
  await vi.waitUntil(async () => (await countServed()) > 1);
  write("saved.txt", "edited");
  write(`${many}/late.txt`, "late");
  const { id = "" } = (await control.filesOf(vid, spaceId)).find(({ name }) => name === "saved.txt") ?? {};
  await vi.waitUntil(async () => (await control.contentOf(id)).sizeBytes === 6, 60_000);
  // When "edited" with its 6 bytes is there, fewer than 800 new entries may be, which proves that
  // the edit did not queue behind them. A much smaller `count` could be through before the edit
  // and make this fail.
  expect(await countServed()).toBeLessThan(count);
  await settle(member);
  const all = Object.fromEntries(Array.from({ length: count }, (_, n) => [`${many}/${n}.txt`, 3]));
  expect(await served()).toEqual({ ...before, "saved.txt": 6, [many]: -1, ...all, [`${many}/late.txt`]: 4 });
});
