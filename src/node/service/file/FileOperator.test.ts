/*
 * Drives the file operations of one test member against a server that the tests steer through its
 * control, then compares the rows, the drive folder on disk and what the server holds. The member
 * and its two spaces are opened once and serve the tests in turn, so files left by one test are
 * still there for the next; that is why many expectations look for a name among others. A helper
 * puts a file on the server, lists it to get its row, and gives it a copy on disk. Moments inside
 * an operation are reached by a hook that runs before the server's answer, or by spies that hold
 * back a step of the transfers.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType, Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { SpaceType, Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { PermissionError } from "@/node/service/file/PermissionError";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
let member: TestMember;
let spaceId: string;
let otherId: string;

// Both spaces come into being on the server's side, so the list of rooms has to be fetched after
// that. The mover looks rooms up in the tables to choose its way.
beforeAll(async () => {
  member = await openTestMember();
  [spaceId, otherId] = [await member.control.addSpace(member.vid, "共享"), await member.control.addSpace(member.vid, "资料")];
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(() => member.close());
// Empties the same array in place, so that the sign-in goes on writing to it and a test finds only
// the messages sent since it began.
beforeEach(() => void member.signIn.told.splice(0));

/**
 * The path starts with the name of the space, as in 共享/a.txt, while the paths in the rows leave
 * that out.
 */
const at = (path: string): string => join(member.folder, path);
/**
 * The root of a space has the id of the space itself. A folder of the first space needs one
 * argument, but for another space both are needed: with the id alone the second would still be the
 * first space.
 */
const list = (id = spaceId, space = spaceId) => member.FileListFetcher.listFileInDirByOrderType(space, id, false);
/**
 * The exclamation mark only quiets the types: for an id without a row this answers null, and one
 * test below relies on that.
 */
const row = async (id: string): Promise<FileItem> => (await member.tables.files.getFileItemByRemoteFileId(id))!;
/**
 * One entry for each message of the type, so its length tells how often it was sent. A message
 * without data counts as false.
 */
const told = (type: string): unknown[] =>
  member.signIn.told.filter((one) => one.type === type).map((one) => "data" in one && one.data);
/**
 * Takes in what lies in folders too, not just the root of the space: a file within a moved folder
 * is found here by its bare name.
 */
const namesOnServer = async (id = spaceId): Promise<string[]> =>
  (await member.control.filesOf(member.vid, id)).map(({ name }) => name).sort();
/**
 * Throws when the folder is not there, so it also proves that the folder exists. The entry .Nimbra
 * is left out of the comparison.
 */
const fileIn = (path: string): string[] =>
  readdirSync(at(path))
    .filter((name) => name !== ".Nimbra")
    .sort();

/** A file of the server's with a copy in the drive folder. */
async function keep(name: string, folderId?: string): Promise<string> {
  const id = await member.control.addFile(member.vid, spaceId, name, folderId ? { folderId } : {});
  // Must come before the copy is placed, as that needs the row which the listing brings. Without a
  // folder the argument is undefined, so the default applies and the root is listed.
  await list(folderId);
  // The content is the file's own name, so a test can tell by reading a copy whose it is after
  // moves and renames.
  await place(id, name);
  return id;
}

/**
 * Stands in for a finished download: the content is written to the folder for downloads under the
 * id, and then goes to where the row belongs. The row must exist already.
 */
async function place(id: string, content: string): Promise<void> {
  const { disk, copies } = member.local;
  const path = join(await disk.ensureDownloadTempDir(), id);
  writeFileSync(path, content);
  await copies.place(await row(id), path);
}

test("a new folder appears everywhere at once, and takes what is moved into it; renamed, it takes that along", async () => {
  const { FileOperator, corpId } = member;
  const folder = await FileOperator.createDirectory("计划", corpId, spaceId, spaceId);
  expect(existsSync(at("共享/计划"))).toBe(true);
  // The whole list is compared, so a second message about the same folder would fail here.
  expect(told("MSG_FILE_DIRECTORY_ADD")).toMatchObject([{ fileItems: [{ file_id: folder.file_id }], isCreateByUpload: false }]);

  const file = await keep("a.txt");
  await FileOperator.move([file], corpId, folder.file_id, spaceId);
  await FileOperator.rename(folder.file_id, corpId, "报告");
  expect(readFileSync(at("共享/报告/a.txt"), "utf8")).toBe("a.txt");
  // The folder got its new name after the file had come in, so the file's own row must have been
  // written again for both paths to start with 报告.
  expect(await row(file)).toMatchObject({ relativePath: "报告/a.txt", diskPath: "报告/a.txt", father_id: folder.file_id });
  // One message with one id: the move tells that the file has left its old folder, and renaming
  // the folder adds no such message.
  expect(told("MSG_FILE_FILE_DELETE")).toEqual([[file]]);
  // The rows are looked at as text, since that shows a key at whatever depth it might be.
  expect(JSON.stringify(told("MSG_FILE_FILE_ADD"))).not.toContain("encry_key");
});

test("a name that is taken gets a number on the server, and the disk follows, also when the member renamed the copy there", async () => {
  const { FileOperator, corpId } = member;
  const [taken, one, two] = [await keep("taken.txt"), await keep("one.txt"), await keep("two.txt")];
  await FileOperator.rename(one, corpId, "taken.txt");
  // The member's own rename comes first on the disk; the call below then brings the server after
  // it, with a last argument that goes with this case.
  renameSync(at("共享/two.txt"), at("共享/three.txt"));
  // Put on the server without listing it here, so only the server can know that the name is taken.
  await member.control.addFile(member.vid, spaceId, "three.txt");
  await FileOperator.rename(two, corpId, "three.txt", true);
  for (const id of [taken, one, two]) {
    const { name, diskPath } = await row(id);
    // Which number the server picks is left open. What counts is that the row's name, its path on
    // disk and the file there agree.
    expect([diskPath, existsSync(at(`共享/${name}`))]).toEqual([name, true]);
  }
  expect([(await row(one)).name, (await row(two)).name]).not.toContain("taken.txt");
});

// Eight rounds of three operations at once, whose order is left to chance. A move that built the
// path from a folder name read earlier would leave a stale path behind; the mover therefore reads
// the rows and builds the paths in one go with the store.
test("what is moved into a folder while either gets another name lies there under that", async () => {
  const { FileOperator, corpId, control, vid } = member;
  const folder = await control.addFile(vid, spaceId, "f", { kind });
  const files = [];
  for (let n = 0; n < 8; n++) files.push(await control.addFile(vid, spaceId, `moving ${n}`));
  await list();
  for (const [n, file] of files.entries())
    await Promise.all([
      FileOperator.move([file], corpId, folder, spaceId),
      FileOperator.rename(folder, corpId, `f${n}`),
      FileOperator.rename(file, corpId, `moved ${n}`),
    ]);
  // The folder ends as f7, and files moved in earlier must have followed it: the one of round 3
  // went in while the folder was becoming f3, yet ends at f7/moved 3.
  const paths = await Promise.all(files.map(async (file) => (await row(file)).relativePath));
  expect(paths).toEqual(files.map((_file, n) => `f7/moved ${n}`));
});

test("what goes to another space takes its copy along", async () => {
  const { FileOperator, corpId, control, vid } = member;
  const folder = await control.addFile(vid, spaceId, "搬家", { kind });
  // Lies within the folder and is not named in the move, so it can only come along with that.
  const inside = await keep("inside.txt", folder);
  const file = await keep("mover.txt");
  await list();
  await FileOperator.move([folder, file], corpId, otherId, otherId);
  expect(await namesOnServer(otherId)).toEqual(["inside.txt", "mover.txt", "搬家"]);
  // The copies are looked for at both levels: the file beside the folder, and the one inside it.
  expect([fileIn("资料"), fileIn("资料/搬家")]).toEqual([["mover.txt", "搬家"], ["inside.txt"]]);
  // The server gives new ids in another space, so the old ones must have no row left. If one
  // stayed, the same file would be known twice.
  expect([await row(inside), await row(file)]).toEqual([null, null]);
  // The new id is not known to the test, so the entry is found by its name in a fresh list.
  const moved = (await list(otherId, otherId))?.fileList.find(({ name }) => name === "mover.txt");
  // The copy came along and is still taken for the current version, so nothing has to be
  // downloaded again.
  expect(await row(moved!.file_id)).toMatchObject({ diskPath: "mover.txt", versionState: VersionState.Synced_UpToDate });
});

// The second case lists the old space after the server has moved the folder but before the mover
// has its answer. The folder is missing from that list, and this must not end the uploads into it.
test.each(["comes later", "is quicker"])(
  "uploads into a folder go on when it goes to another space, and a list %s",
  async (when) => {
    const { FileOperator, FileOperationManager: operations, control, vid, corpId, tables } = member;
    const folder = await control.addFile(vid, spaceId, `收件 ${when}`, { kind });
    await list();
    // Outside the drive folder, so that the files go up by the upload alone and not because they
    // appear in a watched place.
    const from = join(member.folder, "../../from", when);
    mkdirSync(join(from, "in"), { recursive: true });
    for (const name of [`top ${when}`, `in/deep ${when}`]) writeFileSync(join(from, name), name);
    // A storage that does not answer keeps both uploads under way until the move begins.
    await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "silence" } });
    await operations.upload([join(from, `top ${when}`), join(from, "in")], spaceId, folder, "Client");
    // One transfer for the file at the top and one for the file in the subfolder. Moving sooner
    // would test uploads that have not begun.
    await vi.waitFor(async () => expect(await tables.files.getTransfersUnderWay()).toHaveLength(2));
    await control.behave();
    if (when === "is quicker")
      member.beforeAnswer = async ({ func, father_id }) => {
        if (Number(func) !== Vorlix_NewFileMgrFunc.kFileMove || father_id !== otherId) return;
        // The hook takes itself away before it lists, so that it acts just once.
        member.beforeAnswer = async () => {};
        await list();
      };
    await FileOperator.move([folder], corpId, otherId, otherId);
    // Earlier tests have left files in that space, so these two are looked for among others.
    const arrived = expect.arrayContaining([`deep ${when}`, `top ${when}`]);
    await vi.waitFor(async () => expect(await namesOnServer(otherId)).toEqual(arrived));
  },
);

test("an upload that the member has stopped does not begin when its folder goes to another space, and a retry brings it there", async () => {
  const { FileOperator, FileOperationManager: operations, MissionManager: missions, control, vid, corpId, tables } = member;
  const folder = await control.addFile(vid, spaceId, "停", { kind });
  await list();
  const path = join(member.folder, "../../stopped.txt");
  writeFileSync(path, "stopped");
  await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "silence" } });
  await operations.upload([path], spaceId, folder, "Client");
  await vi.waitFor(async () => expect(await tables.files.listFileByParentId(folder)).toMatchObject([{ isSyncing: true }]));
  // An upload keeps its local id through the move, so this finds the same row again in the other
  // space. The defaults are there for the types.
  const [{ local_id: id = 0 } = {}] = await tables.files.listFileByParentId(folder);
  await missions.cancel(id);
  // The storage works again before the move, so an upload started by mistake could succeed. The
  // state expected below shows that it was not started.
  await control.behave();
  await FileOperator.move([folder], corpId, otherId, otherId);
  // Both must hold at once: the row has gone to the new space, and it still counts as stopped by
  // the member.
  const stopped = { space_id: otherId, transformSubState: TransformSubState.UploadCancel };
  await vi.waitFor(async () => expect(await tables.files.getFileItemById(id)).toMatchObject(stopped));
  // Begins the same row anew, which must now go to the new space although it was first meant for
  // the old one.
  await missions.start(id);
  await vi.waitFor(async () => expect(await namesOnServer(otherId)).toContain("stopped.txt"));
});

// Reaches the gap between the row of an upload being written and its start. The start is held back
// and the move begins instead; once the move has stopped the upload, the held start runs, too late
// to be caught by that stop.
test("an upload that is just being handed over goes along when its folder goes to another space", async () => {
  const { FileOperator, FileOperationManager: operations, MissionManager: missions, control, vid, corpId } = member;
  const folder = await control.addFile(vid, spaceId, "递", { kind });
  await list();
  const path = join(member.folder, "../../handed.txt");
  writeFileSync(path, "handed");
  const [start, stop] = [missions.start.bind(missions), missions.stop.bind(missions)];
  let moving: Promise<void> | undefined;
  // Fails the test if the stop comes before a start was held back, as the order under test would
  // then not have happened.
  let begin = (): Promise<void> => Promise.reject(new Error("not handed over yet"));
  vi.spyOn(missions, "stop").mockImplementationOnce(async (...ids) => {
    await stop(...ids);
    await begin();
  });
  vi.spyOn(missions, "start").mockImplementationOnce(async (...ids) => {
    begin = () => start(...ids);
    // Not awaited here, so that the upload call can return while the move is running. The test
    // waits for it further down.
    moving = FileOperator.move([folder], corpId, otherId, otherId);
  });
  await operations.upload([path], spaceId, folder, "Client");
  await moving;
  vi.restoreAllMocks();
  await vi.waitFor(async () => expect(await namesOnServer(otherId)).toContain("handed.txt"));
});

// The first upload hangs so that the move has something to stop. Within that stop the second
// begins, still with the old folder as its target, and no stop was asked for it yet.
test("an upload that begins while its folder is on its way to another space goes along", async () => {
  const { FileOperator, FileOperationManager: operations, MissionManager: missions, control, vid, corpId } = member;
  const folder = await control.addFile(vid, spaceId, "途", { kind });
  await list();
  const paths = ["first.txt", "second.txt"].map((name) => join(member.folder, "../..", name));
  for (const path of paths) writeFileSync(path, path);
  await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "silence" } });
  await operations.upload(paths.slice(0, 1), spaceId, folder, "Client");
  const stop = missions.stop.bind(missions);
  vi.spyOn(missions, "stop").mockImplementationOnce(async (...ended) => {
    await control.behave();
    await operations.upload(paths.slice(1), spaceId, folder, "Client");
    await stop(...ended);
  });
  await FileOperator.move([folder], corpId, otherId, otherId);
  vi.restoreAllMocks();
  const both = expect.arrayContaining(["first.txt", "second.txt"]);
  await vi.waitFor(async () => expect(await namesOnServer(otherId)).toEqual(both));
});

// The copy arrives just before the old missions are removed, when the server has already moved the
// file. The mover reads the old rows again after that step, and so finds a copy that its first
// reading lacked.
test("a file that comes down while it goes to another space goes along", async () => {
  const { FileOperator, MissionManager: missions, control, vid, corpId } = member;
  const file = await control.addFile(vid, spaceId, "late.txt");
  await list();
  const end = missions.del.bind(missions);
  vi.spyOn(missions, "del").mockImplementationOnce(async (...args) => {
    await place(file, "late");
    return end(...args);
  });
  await FileOperator.move([file], corpId, otherId, otherId);
  expect([existsSync(at("共享/late.txt")), existsSync(at("资料/late.txt"))]).toEqual([false, true]);
});

// The mover splits the ids by space: the stranger changes spaces and gets a new id, while the
// neighbour only changes folders. Both must end in the same folder.
test("files of several spaces, as a search finds them, are moved into one of these together", async () => {
  const { FileOperator, corpId, control, vid, tables } = member;
  const folder = await control.addFile(vid, otherId, "新家", { kind });
  const [stranger, neighbour] = [
    await control.addFile(vid, spaceId, "stranger"),
    await control.addFile(vid, otherId, "neighbour"),
  ];
  await list();
  await list(otherId, otherId);
  await FileOperator.move([stranger, neighbour], corpId, folder, otherId);
  const moved = await tables.files.listFileByParentId(folder);
  expect(moved.map(({ name, space_id }) => [name, space_id])).toEqual([
    ["neighbour", otherId],
    ["stranger", otherId],
  ]);
});

test("what the server leaves behind of a move to another space stays in the list", async () => {
  const { FileOperator, corpId, control, vid, signIn, tables } = member;
  const [goer, stayer] = [await control.addFile(vid, spaceId, "goer"), await control.addFile(vid, spaceId, "stayer")];
  await list();
  const post = signIn.rest.post.bind(signIn.rest);
  const isMove = (body: object): boolean => "func" in body && body.func === Vorlix_NewFileMgrFunc.kFileMove;
  const moving = vi.spyOn(signIn.rest, "post");
  // Cuts the request on its way out, so the mover has asked for two files and gets one record
  // back. With 2 asked and 1 come it can't pair old rows with new ones, and lists the old folder
  // again to learn what stayed.
  moving.mockImplementation((url, body, ...more) => post(url, isMove(body) ? { ...body, file_ids: [goer] } : body, ...more));
  await FileOperator.move([goer, stayer], corpId, otherId, otherId);
  moving.mockRestore();
  const left = (await tables.files.listFileByParentId(spaceId)).map(({ file_id }) => file_id);
  expect([left.includes(goer), left.includes(stayer)]).toEqual([false, true]);
  // The pages were told that both had left, so the one that stayed has to be announced again, or
  // it would be missing there until the next list.
  expect(told("MSG_FILE_FILE_ADD").flat()).toContainEqual(expect.objectContaining({ file_id: stayer }));
});

test("while the drive folder's disk is away files are renamed, moved and copied all the same", async () => {
  const { FileOperator, control, vid, corpId, local } = member;
  const [file, mover, folder] = [
    await keep("plan.txt"),
    await keep("box.txt"),
    await control.addFile(vid, spaceId, "box", { kind }),
  ];
  await list();
  const root = dirname(member.folder);
  // The folder is identified while it can still be reached; the rename after this takes it away.
  local.disk.root.hold(await local.disk.root.identify());
  renameSync(root, `${root}-away`);
  await FileOperator.rename(file, corpId, "plan 2.txt");
  await FileOperator.move([file], corpId, folder, spaceId);
  await FileOperator.move([mover], corpId, otherId, otherId);
  await FileOperator.copy([folder], corpId, otherId, otherId);
  // None of the four operations may make the folder anew, as the real one could then not come back
  // to its place.
  expect(existsSync(root)).toBe(false);
  renameSync(`${root}-away`, root);
  // The rename and the move are caught up in one step: the copy is still called plan.txt in the
  // space's root, and goes straight to box/plan 2.txt.
  await local.tree.follow({ spaceId });
  expect(fileIn("共享/box")).toEqual(["plan 2.txt"]);
  expect(await namesOnServer(otherId)).toEqual(expect.arrayContaining(["box", "box.txt", "plan 2.txt"]));
});

test("the server moves as a task what may take long", async () => {
  const { FileOperator, corpId, control, vid, tables } = member;
  const [folder, file] = [await control.addFile(vid, spaceId, "深", { kind }), await control.addFile(vid, spaceId, "flat.txt")];
  await control.addFile(vid, spaceId, "unlisted", { kind, folderId: folder });
  await list();
  // With this mark on the space the mover also asks whether a folder holds something never listed.
  // The few entries here are far below its limit of 500, so that answer alone decides.
  await tables.rooms.staticSetPageRequest(spaceId);
  // Moved one by one, because a single request for both would make the file part of the folder's
  // task.
  for (const id of [file, folder]) await FileOperator.move([id], corpId, otherId, otherId);
  const requests = await control.requests({ peer: "drive", name: "disk/newfilemgr" });
  const moves = requests.map(({ sent }) => JSON.stringify(sent)).filter((sent) => sent.includes(`"father_id":"${otherId}"`));
  // Accepts the flag as true or 1, with or without quotes, so the test does not depend on how the
  // request writes it.
  const isTask = (id: string): boolean => moves.some((sent) => sent.includes(id) && /"async":"?(?:true|1)/.test(sent));
  expect([isTask(file), isTask(folder)]).toEqual([false, true]);
  expect(await namesOnServer(otherId)).toContain("unlisted");
});

test("a copy made by the server is here as rows and folders", async () => {
  const { FileOperator, corpId, control, vid } = member;
  const folder = await control.addFile(vid, spaceId, "原件", { kind });
  await control.addFile(vid, spaceId, "x", { folderId: folder });
  await list();
  // Asking how the task is going fails four times, and the copy must still come to its end without
  // naming failed files.
  await control.misbehave({ peer: "drive", name: "disk/querytaskresult", times: 4, misdeed: { kind: "cut" } }); // no network for a while
  const { copy_fail_files } = await FileOperator.copy([folder], corpId, otherId, otherId);
  expect(copy_fail_files).toEqual([]);
  expect(existsSync(at("资料/原件"))).toBe(true);
  const replace = (id: string) => FileOperator.copyAndCutReplace([id], corpId, otherId, otherId, true);
  // The folder already has its like in the other space from the copy above, so this one has
  // something to replace. An id unknown to the server gives an answer with an error in it, not an
  // exception.
  expect(await replace(folder)).toEqual({ copy_fail_files: [] });
  expect(await replace("gone")).toMatchObject({ error: { ret: DriveResult.noSuchFile } });
});

test("what the server leaves out of a copy is named, without the keys of contents", async () => {
  const { FileOperationManager: operations, corpId, control, colleague, tables, vid } = member;
  const theirs = await control.addSpace(colleague, "只能看");
  const closed = await control.putFile(colleague, theirs, "closed.txt", Buffer.from("closed"));
  // The member can list the colleague's file but not copy it, which makes the server leave out one
  // of two.
  await control.shareSpace(colleague, theirs, vid, Vldiskfilecomm_AuthType.kPreviewOnly);
  const open = await control.putFile(vid, spaceId, "open.txt", Buffer.from("open"));
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await list();
  await list(theirs, theirs);
  // The first comparison is exact, so any field besides the id and the name, such as a key, would
  // fail it.
  const leftOut = [{ file_id: closed, name: "closed.txt" }];
  expect((await operations.copy([open, closed], corpId, otherId, otherId)).copy_fail_files).toEqual(leftOut);
  await control.putFile(vid, otherId, "closed.txt", Buffer.from("old"));
  await list(otherId, otherId);
  // Maps each file in the target to the version that the member has seen, which is what the
  // replacing call is given.
  const shown = Object.fromEntries((await tables.files.listFileByParentId(otherId)).map((one) => [one.file_id, one.store_id]));
  expect(await operations.copyReplace([open, closed], corpId, otherId, otherId, shown)).toMatchObject({
    copy_fail_files: leftOut,
  });
});

test.each(["this space", "another space"])(
  "what is cut takes the place of its like in %s with its copy and what has not gone up, but never of what the member has not seen",
  async (where) => {
    const { FileOperationManager: operations, corpId, control, vid, folder } = member;
    const space = where === "this space" ? spaceId : otherId;
    const target = await control.addFile(vid, space, "落脚处", { kind });
    const old = await control.putFile(vid, space, "cut.txt", Buffer.from("old"), { folderId: target });
    const seen = await control.putFile(vid, space, "newer.txt", Buffer.from("seen"), { folderId: target });
    await list(space, space);
    await list(target, space);
    // Taken before the new version is put on the server, so for newer.txt it names a version that
    // is no longer the current one.
    const shown = { [old]: (await row(old)).store_id, [seen]: (await row(seen)).store_id };
    await control.putVersion(vid, seen, Buffer.from("saved while the dialog asked"));

    const cut = [await keep("cut.txt"), await keep("newer.txt")];
    // Changes only the copy on disk. The server does not have this content, so it survives only if
    // this very copy goes along.
    writeFileSync(at("共享/cut.txt"), "edited");
    expect(await operations.cutReplace(cut, corpId, target, space, shown)).toMatchObject({ kept: ["newer.txt"] });
    const inTarget = (await control.filesOf(vid, space)).filter(({ parentId }) => parentId === target);
    // The seen cut.txt gives way. The unseen version of newer.txt stays under its name, and the
    // file that was cut comes in beside it as newer (2).txt.
    expect(inTarget.map(({ name }) => name).sort()).toEqual(["cut.txt", "newer (2).txt", "newer.txt"]);
    expect(inTarget.map(({ id }) => id)).not.toContain(old);
    const place = join(folder, where === "this space" ? "共享" : "资料", "落脚处");
    expect(readFileSync(join(place, "cut.txt"), "utf8")).toBe("edited");
  },
);

test.each(["deleted", "no longer kept here"])(
  "an upload that the server has just taken is a file when it is %s",
  async (what) => {
    const { FileOperator, FileManager: manager, corpId, tables } = member;
    const path = join(member.folder, "../../sent.txt");
    writeFileSync(path, "sent");
    const isEnded = new Promise<unknown>((resolve, reject) => {
      member.beforeAnswer = async ({ func, store_id: reported }) => {
        // Picks the report that the content has arrived. Other requests, and those of this kind
        // without a store id, pass untouched.
        if (Number(func) !== Vorlix_FileCreateFunc.kNewUploadResult || reported === undefined) return;
        member.beforeAnswer = async () => {};
        const { local_id: id = 0 } = (await tables.files.listFileByParentId(spaceId)).find(({ name }) => name === "sent.txt")!;
        const end = what === "deleted" ? FileOperator.delete([id], corpId) : manager.stopSyncFileItem(id);
        // Not awaited inside the hook, since that would hold back the answer to the upload until
        // the end is done. Its outcome goes to the promise that the test awaits later.
        end.then(resolve, reject);
        await delay(50); // it begins before the upload hears of its end
      };
    });
    await manager.newUploadFileWithPaths(path, spaceId, spaceId, "Client");
    await isEnded;
    const isLeft = what !== "deleted";
    expect((await namesOnServer()).includes("sent.txt")).toBe(isLeft);
    expect((await tables.files.listFileByParentId(spaceId)).some(({ name }) => name === "sent.txt")).toBe(isLeft);
  },
);

test("deleting takes only what the server no longer has; the copies go into the private trash", async () => {
  const { FileOperator, corpId, control, vid } = member;
  const ids = [await keep("gone.txt"), await keep("left.txt"), await keep("refused.txt")];
  // Deleting takes local ids, unlike moving and renaming, which take those of the server.
  const keys = await Promise.all(ids.map(async (id) => (await row(id)).local_id!));
  const func = Vorlix_NewFileMgrFunc.kFileDelete;
  const refuse = (nth: number, ret: number) =>
    control.misbehave({ peer: "drive", name: "disk/newfilemgr", func, nth, times: 1, misdeed: { kind: "ret", ret } });
  await control.removeFile(vid, ids[0]!);
  // The first delete request is told that a file does not exist, though this is true of just one
  // of the three. The other two must not be taken for gone because of it.
  await refuse(1, DriveResult.noSuchFile);
  await refuse(4, DriveResult.holdsForbidden);
  await expect(FileOperator.delete(keys, corpId)).rejects.toMatchObject({ ret: DriveResult.holdsForbidden });
  await control.behave();

  const [error] = told("file_delete_error") as [{ err: object; fileItems: FileItem[] }];
  // Just these four fields of the failure may reach the pages, and nothing else of the request.
  expect(Object.keys(error.err).sort()).toEqual(["code", "message", "ret", "url"]);
  expect(error.fileItems).toHaveLength(1);
  // Which file gets refused is not assumed: its name is read from the message, and that one alone
  // must still be on disk.
  const left = error.fileItems[0]!.name;
  expect(fileIn("共享").filter((name) => ["gone.txt", "left.txt", "refused.txt"].includes(name))).toEqual([left]);
  const trash = readdirSync(join(dirname(member.folder), ".Temp/.trash"), { recursive: true }).map(String);
  // The path in the trash has folders before the name, so only its end is compared.
  expect(trash.filter((path) => path.endsWith("gone.txt"))).toHaveLength(1);
  expect(await namesOnServer()).toContain(left);
});

test("uploads into a folder end when that is deleted, and only then", async () => {
  const { FileOperator, FileOperationManager: operations, control, vid, corpId, tables } = member;
  const folder = await control.addFile(vid, spaceId, "留下", { kind });
  await list();
  const path = join(member.folder, "../../wanted.txt");
  writeFileSync(path, "wanted");
  // Slow by a second rather than silent: the upload is still under way when the delete comes, and
  // can finish by itself when that is refused.
  await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "delay", delayMs: 1_000 } });
  const func = Vorlix_NewFileMgrFunc.kFileDelete;
  const misdeed = { kind: "ret", ret: DriveResult.notAllowed } as const;
  // Holds for one request, so the first delete is refused and the second goes through.
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", func, times: 1, misdeed });
  const remove = async () => FileOperator.delete([(await row(folder)).local_id!], corpId);
  // Exactly one, which also shows that no transfer of an earlier test or of the first round is
  // still running.
  const isOnItsWay = () => vi.waitFor(async () => expect(await tables.files.getTransfersUnderWay()).toHaveLength(1));

  await operations.upload([path], spaceId, folder, "Client");
  await isOnItsWay();
  await expect(remove()).rejects.toMatchObject({ ret: DriveResult.notAllowed });
  await vi.waitFor(async () => expect(await namesOnServer()).toContain("wanted.txt"));
  await operations.upload([path], spaceId, folder, "Client");
  await isOnItsWay();
  await remove();
  expect(await tables.files.getTransfersUnderWay()).toEqual([]);
  await control.behave();
});

test.each(["a file", "its folder"])("an edit on its way up gets there when the server refuses to delete %s", async (what) => {
  const { FileOperator, MissionManager: missions, control, vid, corpId, tables } = member;
  const folder = await control.addFile(vid, spaceId, `改 ${what}`, { kind });
  const file = await control.putFile(vid, spaceId, "edit.txt", Buffer.from("old"), { folderId: folder });
  await list();
  await list(folder);
  await missions.download([await row(file)], "Client");
  const path = at(`共享/改 ${what}/edit.txt`);
  await vi.waitFor(() => expect(existsSync(path)).toBe(true));
  // The file can be on disk before its row says so. Editing it sooner might mix the edit with the
  // end of the download.
  await vi.waitFor(async () => expect(await row(file)).toMatchObject({ versionState: VersionState.Synced_UpToDate }));
  writeFileSync(path, "edited");
  await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "delay", delayMs: 1_000 } });
  const [func, misdeed] = [Vorlix_NewFileMgrFunc.kFileDelete, { kind: "ret", ret: DriveResult.notAllowed } as const];
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", func, times: 1, misdeed });
  await missions.noteSources([{ fileItemId: (await row(file)).local_id!, filePath: path }]);
  await missions.upload([await row(file)], "Client");
  await vi.waitFor(async () => expect(await tables.files.getTransfersUnderWay()).toHaveLength(1));
  const { local_id = 0 } = await row(what === "a file" ? file : folder);
  await expect(FileOperator.delete([local_id], corpId)).rejects.toMatchObject({ ret: DriveResult.notAllowed });
  await control.behave();
  // The text edited has 6 bytes and old has 3, so the size tells which version the server holds.
  await vi.waitFor(async () => expect(await control.contentOf(file)).toMatchObject({ sizeBytes: 6 }));
});

test("what the server refuses changes nothing here, and says why", async () => {
  const { FileOperator, corpId, control } = member;
  const file = await keep("mine.txt");
  // Has no limit on how often, so the rename, the move and the star are refused alike until the
  // server behaves again.
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
  await expect(FileOperator.rename(file, corpId, "yours.txt")).rejects.toThrow(PermissionError);
  await expect(FileOperator.move([file], corpId, otherId, otherId)).rejects.toMatchObject({ ret: DriveResult.notAllowed });
  await expect(FileOperator.star(file, corpId, true)).rejects.toThrow();
  await control.behave();
  await expect(FileOperator.rename("gone", corpId, "yours.txt")).rejects.toMatchObject({ ret: DriveResult.noSuchFile });
  // One message for three refusals: the move is what sends this type, and the list must hold no
  // more.
  expect(told("file_move_error")).toMatchObject([{ fileIdList: [file], err: { ret: DriveResult.notAllowed } }]);
  expect(await row(file)).toMatchObject({ name: "mine.txt", star: false, diskPath: "mine.txt" });
  // The mark that the mover sets for the watcher must be gone after a failure too; a mark left
  // behind would have later changes to this file taken for part of a move.
  expect(member.local.watchEvents.hasMoveOrRenameEven(file)).toBe(false);
});

test("documents open before they are stored, also from a template", async () => {
  const { FileOperator, corpId } = member;
  const word = await FileOperator.createWord("会议", corpId, spaceId, spaceId);
  expect(word).toMatchObject({ name: "会议", versionState: VersionState.Synced_UpToDate });
  expect(word.doc_url).toContain("https://");
  // Goes through JSON because that is the form in which pages get a row. This path begins with the
  // space's name, unlike the relative path below.
  expect(JSON.parse(JSON.stringify(word))).toMatchObject({ doc_path: "共享/会议" });
  await expect(FileOperator.createExcel("表", corpId, spaceId, spaceId, "no such", 4)).rejects.toThrow();
  // Only now is the space listed, so the document was usable before. The list must keep its row.
  await list();
  expect(await row(word.file_id)).toMatchObject({ relativePath: "会议" });
});

test("a document that gets a place from the list of documents stays in that list", async () => {
  const { FileOperator, RoomManager, control, vid, corpId, tables } = member;
  const folder = await control.addFile(vid, otherId, "归档", { kind });
  await FileOperator.createWord("周报", corpId, spaceId, spaceId, "", 1);
  // Fetched again so that the space with the opened documents is among the rooms, where the next
  // line looks for it by its type.
  await RoomManager.getRoomListExceptTrashRoom({}, false);
  const opened = (await tables.rooms.getAllRooms()).find((room) => room.type === SpaceType.spaceDocOpen)!.space_id;
  const names = async (id: string, space: string) => (await list(id, space))?.fileList.map(({ name }) => name);
  const listed = (await list(opened, opened))?.fileList.find(({ name }) => name === "周报");
  // The entry is taken by its id in the list of documents, not by the one in the space where it
  // was made.
  await FileOperator.move([listed!.file_id], corpId, folder, otherId);
  expect(await names(folder, otherId)).toEqual(["周报"]);
  expect(await names(opened, opened)).toContain("周报");
});

test("the recycle bin gives back and removes for good", async () => {
  const { FileOperator, corpId, control, vid } = member;
  mkdirSync(at("共享"), { recursive: true });
  const [back, away] = [await control.addFile(vid, spaceId, "back"), await control.addFile(vid, spaceId, "away")];
  await list();
  await FileOperator.delete(await Promise.all([back, away].map(async (id) => (await row(id)).local_id!)), corpId);
  expect(await FileOperator.getRestorePathInRecycle(back)).toEqual({ restore_path: "共享", father_delete: false });
  await FileOperator.restoreDirectoryOrFileInRecycle(back);
  // One file is given back and the other removed, so each way out of the bin is tried on an entry
  // of its own. The count of 1 shows that the removal touched nothing else.
  expect(await FileOperator.deleteDirectoryOrFileInRecycle(away)).toMatchObject({ affected: 1, req_cnt: 1 });
  expect(await namesOnServer()).toContain("back");
});
