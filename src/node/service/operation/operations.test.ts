/*
 * Runs uploads, downloads, replacing copies and their retries through the operation manager of a
 * test member, whose server can be told to refuse, stay silent or lose answers. Results are read
 * from two sides: the records that the sign-in was told, and the entries or local files that are
 * there in the end. One member and one temporary folder are shared throughout, while each test
 * gets a new space and an emptied list of told messages. Where the order of events matters, a bare
 * event emitter stands in for the missions and the task is built directly.
 */
import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { TransformSubState } from "@/common/constants/fileItem";
import { MSG_MISSION, MSG_OPERATION, OPERATE_TYPE, OPERATION_STATUS, UPLOAD_MAX_FILE_SIZE } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { Events } from "@/common/events";
import { Vldiskfilecomm_EntryType, Vorlix_FileCreateFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { BegunUpload } from "@/node/model/db_model/user_domain_model/BegunUpload";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { FileDownloadOperationTask } from "@/node/service/operation/FileDownloadOperationTask";
import { FileOperatorTask, operatorKinds } from "@/node/service/operation/FileOperatorTask";
import { FileUploadOperationTask } from "@/node/service/operation/FileUploadOperationTask";
import type { MissionEvents } from "@/node/service/transfer/missionEvents";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { SaveAsFollower } from "@/node/service/transfer/SaveAs";
import { openMemberAt, openTestMember, type TestMember } from "@/node/service/member.fixture";

/**
 * The folder type is called kind here so that it can be passed to addFile in shorthand.
 */
const { kEntryDir: kind, kEntryWordV2 } = Vldiskfilecomm_EntryType;
const { SUCCESS, FAIL } = OPERATION_STATUS;
let folder: string;
let member: TestMember;
/**
 * Also serves as the id of the space's top folder, which is why it is passed twice wherever
 * something goes to the top level.
 */
let spaceId: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "nb-operations-"));
  member = await openTestMember();
});
afterAll(() => member.close());
// The room list is fetched after the space is added, so that it includes the new space. The told
// messages are emptied last, and in place, because the sign-in keeps adding to that same array.
beforeEach(async () => {
  spaceId = await member.control.addSpace(member.vid, "共享");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  member.signIn.told.splice(0);
});
// Runs after a failed test too, so a misdeed without a limit can't reach the next test through the
// shared member.
afterEach(() => member.control.behave());

const upload = (paths: readonly string[]) => member.FileOperationManager.upload(paths, spaceId, spaceId, "Client");
/**
 * Keeps the order of telling, which lets callers take the last element as the newest. Messages of
 * the type that carry no data are dropped.
 */
const told = (type: string): unknown[] =>
  member.signIn.told.flatMap((one) => (one.type === type && "data" in one ? [one.data] : []));
/**
 * The newest update of whichever card spoke last, or undefined before the first one. Tests that
 * run several operations must therefore tell their cards apart by name, or empty the told messages
 * in between.
 */
const lastRecord = (): OperationRecord | undefined => (told(MSG_OPERATION.UPDATE) as OperationRecord[]).at(-1);
/**
 * Looks at the newest record only, so it is met at once if an earlier operation has already left
 * this status behind.
 */
const ended = (status: number): Promise<void> =>
  vi.waitFor(() => expect(lastRecord()).toMatchObject({ fileStatus: status }), { interval: 100 });

/** Of uploads that have rows already. */
const uploadTask = (missions: object, findRow: (id: number) => unknown = async () => null): FileUploadOperationTask =>
  new FileUploadOperationTask(missions as never, {
    initiator: {} as never,
    files: { getFileItemById: findRow } as never,
    isInDrive: () => false,
    begunUploads: { save: async () => {}, remove: async () => {} },
    noteLoss: () => {},
  });

/** "folder/file" for everything in the space. */
async function pathsOnServer(): Promise<readonly string[]> {
  const entries = await member.control.filesOf(member.vid, spaceId);
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  // Climbs from an entry to its parents until a parent is not among the entries, which is the case
  // for the space itself. A file a.txt in 里 in 慢 becomes 慢/里/a.txt.
  const pathOf = (id: string): string => {
    const { name, parentId } = byId.get(id)!;
    return byId.has(parentId) ? join(pathOf(parentId), name) : name;
  };
  // One path for each entry, without removing duplicates: a folder made twice shows up twice and
  // breaks the comparisons that expect it once.
  return entries.map(({ id }) => pathOf(id)).sort();
}

/** A new local folder with these files. */
function localFolder(name: string, files: readonly string[]): string {
  // The random parent lets several tests use the same folder name, while the last segment stays
  // exactly the name that is expected on the server.
  const path = join(mkdtempSync(join(folder, "from-")), name);
  mkdirSync(path);
  for (const file of files) {
    // The parent of the file is made first, and recursive also accepts one that exists already, as
    // for a second file in the same folder.
    mkdirSync(join(path, file, ".."), { recursive: true });
    // The content is the relative path itself, so none of these files is empty.
    writeFileSync(join(path, file), file);
  }
  return path;
}

/**
 * Entries that a test puts on the server directly have no local rows yet. The fetch brings them,
 * and only then are the rows of the top level read.
 */
const rowsOf = async (): Promise<readonly FileItem[]> => {
  await member.lists.request.fetch(spaceId, spaceId);
  return member.tables.files.listFileByParentId(spaceId);
};

test("files and folders that are chosen together go up as they lie on the disk, each folder once", async () => {
  const names = Array.from({ length: 12 }, (_, n) => `${n}.txt`);
  const path = localFolder("资料", [...names, "深/更深/a.txt"]);
  mkdirSync(join(path, "空"));
  // The link points to a folder that contains the one being uploaded, so following it would never
  // come to an end. The expected paths have no entry for it.
  symlinkSync(folder, join(path, "loop"));
  const single = join(path, "..", "single.txt");
  writeFileSync(single, "one");
  await upload([path, single]);
  await ended(SUCCESS);
  const inside = ["空", "深", "深/更深", "深/更深/a.txt", ...names].map((name) => join("资料", name));
  expect(await pathsOnServer()).toEqual(["资料", "single.txt", ...inside].sort());
  // The count takes files only: twelve numbered ones, a.txt in the innermost folder and single.txt
  // make 14. The four folders and the link are not in it.
  expect(lastRecord()).toMatchObject({ operateTitle: "上传成功", fileCount: 14, percent: "1.00" });
  // Folders are announced to the windows as they are made. Comparing the flattened names with a
  // plain list of four shows that none is announced twice.
  const folders = told("MSG_FILE_DIRECTORY_ADD") as ReadonlyArray<{ fileItems: readonly FileItem[]; isCreateByUpload: boolean }>;
  expect(folders.flatMap(({ fileItems }) => fileItems.map(({ name }) => name)).sort()).toEqual(
    ["资料", "空", "深", "更深"].sort(),
  );
  expect(folders.every(({ isCreateByUpload }) => isCreateByUpload)).toBe(true);
  // A card that ended well goes away by itself, without a call to remove.
  await vi.waitFor(() => expect(told(MSG_OPERATION.DELETE)).toHaveLength(1));
});

test("a member hears of files that can't go up for their names, but of leftovers only when they have chosen them", async () => {
  const path = localFolder("名", ["a.txt", "notes.", "Thumbs.db"]);
  // The refused file is chosen twice, once through its folder and once by itself, which gives the
  // count of 2 below. Thumbs.db comes only with the folder here and is passed over without a word.
  await upload([path, join(path, "notes.")]);
  await ended(FAIL);
  const errorCode = UploadError.FILE_NAME_REFUSED;
  expect(lastRecord()).toMatchObject({ fileName: "notes.", fileCount: 2, errorCode });
  expect(await pathsOnServer()).toEqual(expect.arrayContaining([join("名", "a.txt")]));
  // The newest record is a failure already, so waiting for the status alone would prove nothing.
  // The wait below also asks for the new file name.
  await upload([join(path, "Thumbs.db")]);
  await vi.waitFor(() =>
    expect(lastRecord()).toMatchObject({ fileStatus: FAIL, fileName: "Thumbs.db", fileCount: 1, errorCode }),
  );
});

test("a file that is named like a draft of the workbook beside it goes up when it has been quiet for some minutes", async () => {
  const path = localFolder("表", ["budget.xlsx", "20240101"]);
  await upload([path]);
  await ended(FAIL);
  expect(lastRecord()).toMatchObject({ fileName: "20240101", errorCode: UploadError.FILE_CHANGE_SIGNING });
  // Both files were written a moment ago, which makes the first attempt fail. Setting the times
  // back by 300 000 ms, five minutes, lets the same file pass on the retry without a real wait.
  const earlier = new Date(Date.now() - 300_000);
  utimesSync(join(path, "20240101"), earlier, earlier);
  await member.FileOperationManager.retry(lastRecord()!.id);
  await ended(SUCCESS);
  expect(await pathsOnServer()).toEqual(["表", "表/20240101", "表/budget.xlsx"]);
});

test("what could not go up is a failure, and a retry brings that alone", async () => {
  const { control, FileOperationManager } = member;
  const path = localFolder("外", ["甲/1.txt", "乙/2.txt", "3.txt"]);
  const missing = join(folder, "missing.txt");
  // Matches only the requests that make folders, so the misdeed can't hit the creation of a file.
  const create = { peer: "drive", name: "disk/filecreate", func: Vorlix_FileCreateFunc.kNewCreateDir } as const;
  // The second folder to be made is one of the two inside 外, since 外 has to exist before them.
  // Each of the two holds one file, so the count of failures is the same whichever is hit.
  await control.misbehave({ ...create, nth: 2, times: 1, misdeed: { kind: "ret", ret: -9003 } });
  await upload([missing, path]);
  await ended(FAIL);
  const { id, operateTitle, fileCount, errorCode } = lastRecord()!;
  // Two failures: the missing file, and what the refused folder kept back. The title and the error
  // code both belong to the first of them.
  expect([operateTitle, fileCount, errorCode]).toEqual(["missing.txt等2个文件上传异常", 2, UploadError.LOCAL_FILE_NOT_EXIST]);

  writeFileSync(missing, "here");
  await FileOperationManager.retry(id);
  await ended(SUCCESS);
  const all = ["missing.txt", "外", "外/甲", "外/甲/1.txt", "外/乙", "外/乙/2.txt", "外/3.txt"];
  // The exact list shows that the retry made up for both failures and did not send again what had
  // already arrived, such as 外/3.txt.
  expect(await pathsOnServer()).toEqual(all.sort());
});

test("a retry brings what has failed also while another file is still on its way", async () => {
  const { control, FileOperationManager } = member;
  const path = localFolder("在", ["1.txt"]);
  const missing = join(path, "missing.txt");
  // The storage never answers the first transfer. As missing.txt has nothing to send yet, that
  // transfer is the one of 1.txt, and the card stays in progress.
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 1, times: 1, misdeed: { kind: "silence" } });
  await upload([missing, join(path, "1.txt")]);
  await vi.waitFor(() => expect(lastRecord()?.fileTitle).toBe("1.txt"));
  const { id } = lastRecord()!;
  writeFileSync(missing, "here");
  // The retry is asked for again until the file has arrived. The list must hold missing.txt alone,
  // because 1.txt is still waiting for its answer.
  await vi.waitFor(async () => {
    await FileOperationManager.retry(id);
    expect(await pathsOnServer()).toEqual(["missing.txt"]);
  });
  // The silent transfer would otherwise go on in the member that the later tests share.
  await FileOperationManager.cancel(id);
});

test.each(["files", "a folder"])(
  "who may not upload there learns it of %s, and so does the record of transfers",
  async (what) => {
    const { control, colleague, tables } = member;
    const closed = await control.addSpace(colleague, "只读");
    await control.shareSpace(colleague, closed, member.vid, 1);
    // This space was added after the fetch in beforeEach, so the rooms have to be fetched once
    // more before the upload.
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    const path = localFolder("资料", ["a.txt"]);
    await member.FileOperationManager.upload([what === "files" ? join(path, "a.txt") : path], closed, closed, "Client");
    await ended(FAIL);
    const errorCode = UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION;
    expect(lastRecord()).toMatchObject({ errorCode });
    // A single file has a row that carries the error code. A refused folder leaves no row under
    // the space, so the list stays empty for it.
    const codes = async () => (await tables.files.listFileByParentId(closed)).map(({ transmitErrorCode }) => transmitErrorCode);
    await expect.poll(codes).toEqual(what === "files" ? [errorCode] : []); // windows hear of it first
  },
);

test("once its card is closed a failed upload replaces no file by itself, while a new file goes up with the connection", async () => {
  const { control, events, FileManager, FileOperationManager } = member;
  const path = localFolder("外", ["k.txt", "new.txt"]);
  const fileId = await control.putFile(member.vid, spaceId, "k.txt", Buffer.from("first"));
  const [{ local_id: fileItemId = 0, store_id: replacedStoreId }] = (await rowsOf()) as [FileItem];
  // Ties the existing row to a local file and to the server version that this file is to replace.
  // That makes it an upload over an existing file, unlike new.txt, which replaces nothing.
  await FileManager.updateUploadMission([{ fileItemId, filePath: join(path, "k.txt"), replacedStoreId }]);
  await control.misbehave({ peer: "storage", misdeed: { kind: "cut" } });
  for (const begin of [
    () => FileOperationManager.uploadByFileItemIds([fileItemId], "Client"),
    () => upload([join(path, "new.txt")]),
  ]) {
    // Without this, the second round would find the failure of the first and close the wrong card.
    member.signIn.told.splice(0);
    await begin();
    await ended(FAIL);
    await FileOperationManager.remove(lastRecord()!.id);
  }
  await control.behave();
  // Noted before the connection returns, so that the last line can show that the server still
  // holds the same stored content.
  const { storeId } = await control.contentOf(fileId);
  member.signIn.told.splice(0);
  events.emit("SERVER_BACK");
  // Waiting for new.txt first makes sure that the return of the connection has had its effect.
  // Only then does it mean something that the replacing upload is still in its failed state.
  await expect.poll(pathsOnServer).toContain("new.txt");
  await expect
    .poll(async () => (await member.MissionManager.getMissions()).find((one) => one.fileItemId === fileItemId))
    .toMatchObject({ transformSubState: TransformSubState.UploadFail });
  expect(await control.contentOf(fileId)).toMatchObject({ storeId });
});

test("a file that is too large is left out of its folder, and keeps none of the others back", async () => {
  const path = localFolder("影", ["film.mp4", "more.mp4"]);
  // One byte above the limit is the smallest size that must be left out.
  truncateSync(join(path, "film.mp4"), UPLOAD_MAX_FILE_SIZE + 1); // takes no room
  await upload([path]);
  // The file left out does not count as a failure, or the card would end with FAIL here.
  await ended(SUCCESS);
  expect(await pathsOnServer()).toEqual(["影", "影/more.mp4"]);
});

test("a pipe is named as what can't go up: nobody waits for its end", async () => {
  const pipe = join(folder, "pipe");
  // Node has no call of its own for making a pipe, hence the command. Opening a pipe to read
  // blocks until somebody writes to it, so an upload that tried would hang instead of failing.
  execFileSync("mkfifo", [pipe]);
  await upload([pipe]);
  await ended(FAIL);
  expect(lastRecord()?.fileName).toBe("pipe");
});

test("when the store refuses a batch, all that has not gone up is named and goes up with a retry", async () => {
  const { tables, FileOperationManager } = member;
  const path = localFolder("大", [...Array.from({ length: 110 }, (_, n) => `${n}.txt`), "里/a.txt"]);
  // The original is bound before the spy replaces it. Calling tables.files.save from inside the
  // replacement would lead back into the replacement without end.
  const save = tables.files.save.bind(tables.files);
  const failing = vi.spyOn(tables.files, "save").mockImplementation(async (rows, reason, ...rest) => {
    // Only the saves with this reason fail. Rows that are written for other reasons still reach
    // the store, so the upload gets partway.
    if (reason === "MissionInitiator") throw new Error("database or disk is full");
    return save(rows, reason, ...rest);
  });
  await upload([path]);
  await ended(FAIL);
  // The store has to work again before the retry, which writes the rows that were refused.
  failing.mockRestore();
  await FileOperationManager.retry(lastRecord()!.id);
  await ended(SUCCESS);
  // The recursive listing holds folders as well as files, relative to the top folder, so 里 and
  // 里/a.txt are both expected.
  const names = readdirSync(path, { recursive: true }).map((name) => join("大", String(name)));
  expect(await pathsOnServer()).toEqual(["大", ...names].sort());
});

test("a retry learns of the folders that the server has made while the store had no room for them", async () => {
  const { lists, FileOperationManager } = member;
  const path = localFolder("满", ["里/深/a.txt", "b.txt"]);
  // The server makes the folders, but their rows can't be written here. The retry can't rely on
  // local rows for them, and the exact list at the end shows that it doesn't make them a second
  // time.
  const failing = vi.spyOn(lists.saver, "saveUpdateFileInfoListInQueue").mockRejectedValue(new Error("database or disk is full"));
  await upload([path]);
  await ended(FAIL);
  failing.mockRestore();
  await FileOperationManager.retry(lastRecord()!.id);
  await ended(SUCCESS);
  const names = readdirSync(path, { recursive: true }).map((name) => join("满", String(name)));
  expect(await pathsOnServer()).toEqual(["满", ...names].sort());
});

test("a folder whose making the server did not confirm is there once when its upload goes on", async () => {
  const path = localFolder("慢", ["里/a.txt", "b.txt"]);
  const create = { peer: "drive", name: "disk/filecreate", func: Vorlix_FileCreateFunc.kNewCreateDir } as const;
  // The request gets no confirmation for the first two folder creations. The test calls no retry,
  // so the upload itself has to find out what is there and go on.
  await member.control.misbehave({ ...create, times: 2, misdeed: { kind: "lost" } });
  await upload([path]);
  await ended(SUCCESS);
  expect(await pathsOnServer()).toEqual(["慢", "慢/b.txt", "慢/里", "慢/里/a.txt"]);
});

test("folders within one another that the server has made before a sudden end are there once after a retry", async () => {
  const { control, vid, FileOperationManager, tables } = member;
  const path = localFolder("断", ["里/深/a.txt", "b.txt"]);
  let folderId = spaceId;
  // Each id becomes the parent of the next folder, which gives 断/里/深 on the server while nothing
  // here knows of it.
  for (const name of ["断", "里", "深"]) folderId = await control.addFile(vid, spaceId, name, { kind, folderId });
  // What a broken-off upload leaves in the store: the local path and its destination, with no
  // folder ids. The folders made above must be found by their names.
  const unsent = JSON.stringify([{ filePath: path, roomId: spaceId, fatherId: spaceId }]);
  await tables.begunUploads.save(Object.assign(new BegunUpload(), { unsent }));
  await FileOperationManager.restore();
  // A restored card is announced with ADD and not with an update, so its id is taken from there.
  await FileOperationManager.retry((told(MSG_OPERATION.ADD) as OperationRecord[]).at(-1)!.id);
  await ended(SUCCESS);
  expect(await pathsOnServer()).toEqual(["断", "断/b.txt", "断/里", "断/里/深", "断/里/深/a.txt"]);
});

test("a cancelled upload leaves what is finished, and no rows of the rest", async () => {
  const { control, FileOperationManager, tables } = member;
  // One transfer of the five gets no answer. The other four finish, which is the 0.80 that is
  // waited for below.
  await control.misbehave({ peer: "storage", name: "cargon_handler", nth: 3, misdeed: { kind: "silence" } });
  const path = localFolder("停", ["1.txt", "2.txt", "3.txt", "4.txt", "5.txt"]);
  const files = readdirSync(path).map((name) => join(path, name));
  await upload(files);
  await vi.waitFor(() => expect(lastRecord()?.percent).toBe("0.80"));
  const { id } = lastRecord()!;
  await FileOperationManager.cancel(id);
  await control.behave();
  const left = await pathsOnServer();
  expect(left).toHaveLength(4);
  // The rows match the server's list exactly, so the unfinished file has neither an entry there
  // nor a row here.
  expect((await tables.files.listFileByParentId(spaceId)).map(({ name }) => name).sort()).toEqual(left);
  expect((await FileOperationManager.getTasks()).map((task) => task.id)).not.toContain(id);
});

test("an upload that a member deletes on its way leaves the card to the others", async () => {
  const { control, tables, FileOperationManager, MissionManager } = member;
  // No transfer can finish, so both files are still on the card when one of them is deleted.
  await control.misbehave({ peer: "storage", name: "cargon_handler", misdeed: { kind: "silence" } });
  const path = localFolder("半", ["1.txt", "2.txt"]);
  await upload([join(path, "1.txt"), join(path, "2.txt")]);
  await vi.waitFor(() => expect(lastRecord()?.fileTitle).toBe("1.txt 等 2 个文件"));
  const first = (await tables.files.listFileByParentId(spaceId)).find(({ name }) => name === "1.txt")!;
  await MissionManager.del(first.local_id!);
  // The card drops the deleted file from its name and its count, and goes on with the one that is
  // left.
  await vi.waitFor(() => expect(lastRecord()?.fileTitle).toBe("2.txt"));
  await FileOperationManager.cancel(lastRecord()!.id);
});

test("a card names the first of those that are left, also when the store answers late for one that has gone", async () => {
  // The least that a task needs of the missions: events to listen to, an add that accepts every id
  // and a start that does nothing. The test sends the events itself.
  const missions = Object.assign(new Events<MissionEvents>(), {
    add: async (ids: readonly number[]) => ids,
    start: async () => {},
  });
  // Holds the resolver of each row lookup, so that the test decides when and in which order the
  // store answers.
  const answers = new Map<number, (row: object) => void>();
  const task = uploadTask(missions, (id) => new Promise((answer) => answers.set(id, answer)));
  await task.uploadByFileItemIds([1, 2], "Client");
  missions.emit(MSG_MISSION.DELETE, [{ fileItemId: 1, transmitErrorCode: 0 } as MissionItem]);
  // File 2 is answered first and the deleted file 1 last. A card that simply took the latest
  // answer would now be called 1.txt.
  for (const id of [2, 1]) answers.get(id)!({ name: `${id}.txt` });
  // Lets the continuations of the answered lookups run before the title is read.
  await delay(0);
  expect(task.toJSON().fileTitle).toBe("2.txt");
});

test("a file that was complete and then fails is counted once: the card goes on with the others", async () => {
  const missions = Object.assign(new Events<MissionEvents>(), {
    add: async (ids: readonly number[]) => ids,
    start: async () => {},
  });
  const task = uploadTask(missions);
  await task.uploadByFileItemIds([1, 2], "Client");
  const first = { fileItemId: 1, name: "1.txt" } as MissionItem;
  missions.emit(MSG_MISSION.COMPLETE, [first]);
  // The same file has now been reported as complete and as failed. Counted twice, it would make
  // two of two and end the card, although file 2 is still on its way.
  missions.emit(MSG_MISSION.ERROR, first, new Error("offline"));
  expect(task.status).toBe(OPERATION_STATUS.ACTION);
});

test("a card that is cancelled while its transfers are prepared begins none of them", async () => {
  const begun = vi.fn(async () => {});
  const deleted = vi.fn(async () => {});
  // Cancels the task while it is waiting for this very call, then returns the ids as if nothing
  // had happened. The task is declared further down, which works because this runs only after
  // that.
  const whileAsked = async (ids: readonly number[]) => (await task.cancel(), ids);
  // The same for a download: the first saveAs cancels the card that called it.
  const saveAs = vi.fn(() => download.cancel());
  const missions = Object.assign(new Events<MissionEvents>(), {
    add: whileAsked,
    start: begun,
    cancel: async () => {},
    del: deleted,
    saveAs,
  });
  const task = uploadTask(missions);
  await task.uploadByFileItemIds([1, 2], "Client");
  expect(begun).not.toHaveBeenCalled();
  // Both ids were added before the cancelling took effect, so both must be deleted again.
  expect(deleted).toHaveBeenLastCalledWith([1, 2]);

  const download = new FileDownloadOperationTask(missions as never, {
    files: { getFileItemById: async () => [] } as never,
    begunDownloads: { save: async () => {}, remove: async () => {} },
  });
  await download.save([fileItem("a/"), fileItem("b/")], folder);
  // Two entries were to be saved. The card was cancelled during the first, so the second is never
  // asked for.
  expect(saveAs).toHaveBeenCalledTimes(1);
});

test("copies for the member count those that were here, and name the one that failed", async () => {
  const { control, vid, FileOperationManager, MissionManager } = member;
  const ids: string[] = [];
  for (const name of ["1.txt", "2.txt", "3.txt"]) ids.push(await control.putFile(vid, spaceId, name, Buffer.from(name)));
  const here = (await rowsOf()).find(({ name }) => name === "1.txt")!;
  // Fetches 1.txt beforehand, so that the download below finds one of its files here already.
  await MissionManager.start(await MissionManager.add(here.local_id!, {}, "Client"));
  const isHere = async (): Promise<boolean> =>
    (await member.tables.files.getFileItemById(here.local_id!))?.transformSubState === TransformSubState.DownloadSuccess;
  await vi.waitFor(async () => expect(await isHere()).toBe(true));
  const target = mkdtempSync(join(folder, "to-"));
  // Refuses one request out of those for 2.txt and 3.txt. Which of them comes first is left open,
  // and the pattern for the title accepts either.
  await control.misbehave({ peer: "drive", name: "disk/download", nth: 1, times: 1, misdeed: { kind: "ret", ret: -28010 } });
  const begun = FileOperationManager.download([...ids, "gone"], target);
  // The unknown id makes the call reject, yet the three known files are still copied. That is why
  // the record is examined after the rejection.
  await expect(begun).rejects.toMatchObject({ ret: DriveResult.noSuchFile });
  await ended(FAIL);
  const errorCode = DownloadError.FILE_FORBIDDEN;
  // The unknown id is not part of the total: of three files, 1.txt and one of the other two are
  // done, hence 2/3 and one failure.
  expect(lastRecord()).toMatchObject({ operateTitle: "正在下载 [2/3]", percent: "0.50", fileCount: 1, errorCode });
  expect(lastRecord()!.fileTitle).toMatch(/^[23].txt 等 1 个文件下载异常$/);
  expect(readdirSync(target)).toHaveLength(2);
});

test("a folder's online documents are named when it has been copied, and the card waits to be read", async () => {
  const { control, vid, FileOperationManager } = member;
  const folderId = await control.addFile(vid, spaceId, "资料", { kind });
  await control.addFile(vid, spaceId, "计划", { folderId, kind: kEntryWordV2 });
  await control.putFile(vid, spaceId, "a.txt", Buffer.from("a"), { folderId });
  await rowsOf();
  await FileOperationManager.download([folderId], mkdtempSync(join(folder, "to-")));
  await ended(SUCCESS);
  // A document that is left out is no failure. The card ends well at 1.00 and lists its name.
  expect(lastRecord()).toMatchObject({ leftOut: ["计划"], percent: "1.00" });
  const { id } = lastRecord()!;
  await delay(3_500); // others have gone by then
  expect((await FileOperationManager.getTasks()).map((task) => task.id)).toContain(id);
  await FileOperationManager.remove(id);
});

test("a copy that has broken off comes with what a colleague has saved since", async () => {
  const { control, vid, colleague, FileOperationManager } = member;
  const fileId = await control.putFile(vid, spaceId, "报价.txt", Buffer.from("old"));
  await rowsOf();
  const target = mkdtempSync(join(folder, "to-"));
  await control.misbehave({ peer: "storage", misdeed: { kind: "status", status: 403 } });
  await FileOperationManager.download([fileId], target);
  await ended(FAIL);
  await control.putVersion(colleague, fileId, Buffer.from("the newer one"));
  await control.behave();
  // Now the storage works again but the drive can't be asked about versions. The retry has to fail
  // instead of fetching the content it knew before.
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "status", status: 503 } });
  await FileOperationManager.retry(lastRecord()!.id); // nobody can say which version is the newest
  expect(lastRecord()).toMatchObject({ fileStatus: FAIL });
  await control.behave();
  await FileOperationManager.retry(lastRecord()!.id);
  await ended(SUCCESS);
  expect(readFileSync(join(target, "报价.txt"), "utf8")).toBe("the newer one");
});

test("a copy that the member has stopped is not counted as done", async () => {
  const missions = Object.assign(new Events<MissionEvents>(), {
    // Stands in for a copy that has been announced and has its mission, but never finishes. The id
    // of the mission is the remote id as a number, 1 or 2.
    async saveAs(id: string, _path: string, { counted, added }: SaveAsFollower) {
      counted(1);
      added([Number(id)]);
    },
  });
  const task = new FileDownloadOperationTask(missions as never, {
    files: { getFileItemById: async () => [] } as never,
    begunDownloads: { save: async () => {}, remove: async () => {} },
  });
  await task.save(["1", "2"].map((file_id) => Object.assign(fileItem(file_id), { file_id, name: `${file_id}.txt` })), folder); // prettier-ignore
  missions.emit(MSG_MISSION.DELETE, [{ fileItemId: 1, fileItemRemoteId: "1", transmitErrorCode: 0 } as MissionItem]);
  // Deleting the first file lowers the total from two to one and leaves the finished ones at none.
  // Counted as done, it would show 1/2.
  expect(task.toJSON()).toMatchObject({ operateTitle: "正在下载 [0/1]", fileTitle: "2.txt" });
});

test("a folder that is to be kept here tells of a file only when the member may not have it", async () => {
  const { control, vid, colleague, tables, FileOperationManager } = member;
  const theirs = await control.addSpace(colleague, "他们的");
  const ids: number[] = [];
  for (const name of ["open", "partly"]) {
    const folderId = await control.addFile(colleague, theirs, name, { kind });
    const fileId = await control.putFile(colleague, theirs, `${name}.txt`, Buffer.from(name), { folderId });
    // Only the file in the second folder is limited to a preview. The first folder serves as the
    // case that must stay quiet.
    if (name === "partly") await control.limitFile(colleague, fileId, { [vid]: Vldiskfilecomm_AuthType.kPreviewOnly });
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    await member.lists.request.fetch(theirs, theirs);
    ids.push((await tables.files.getFileItemByRemoteFileId(folderId))!.local_id!);
  }
  member.signIn.told.splice(0);
  await FileOperationManager.keepFolders(ids);
  // Two folders are kept but just one card appears, and it is a failure from its first
  // announcement.
  await expect.poll(() => told(MSG_OPERATION.ADD)).toHaveLength(1);
  const errorCode = DownloadError.FILE_FORBIDDEN;
  expect(told(MSG_OPERATION.ADD)).toMatchObject([{ fileStatus: FAIL, fileName: "partly.txt", fileCount: 1, errorCode }]);
});

test("of copies that the end of the program has cut off the next start tells until a retry has brought them", async () => {
  // This test ends its member and opens it again, which the shared one would not survive. Closing
  // is registered at once, so it also happens when an expectation fails.
  const own = await openTestMember();
  onTestFinished(() => own.close());
  const { control, vid, lists, RoomManager: rooms, standins } = own;
  const space = await control.addSpace(vid, "共享");
  await rooms.getRoomListExceptTrashRoom({}, false);
  const ids: string[] = [];
  for (const name of ["here.txt", "lost.txt"]) ids.push(await control.putFile(vid, space, name, Buffer.from(name)));
  await lists.request.fetch(space, space);
  const target = mkdtempSync(join(folder, "cut-"));
  await own.FileOperationManager.download([ids[0]!], target);
  await vi.waitFor(() => expect(readdirSync(target)).toEqual(["here.txt"]));
  // The second copy is never answered, so it is still under way when the member ends. The first
  // has finished by then and must not be told of later.
  await control.misbehave({ peer: "drive", name: "disk/download", misdeed: { kind: "silence" } });
  await own.FileOperationManager.download([ids[1]!], target);
  await own.end();
  await control.behave();

  const lost = { fileName: "lost.txt", operateTitle: "正在下载 [0/1]" };
  const profile = dirname(dirname(own.folder));
  // Two starts in a row. The first finds the card of the lost copy and retries it. The second
  // expects no card at all, which shows that the successful retry has cleared the record of it.
  for (const cards of [[expect.objectContaining({ ...lost, fileStatus: FAIL, canRetry: true })], []]) {
    // Opens the same profile against the same servers, so what was stored before the end is found
    // again.
    const next = await openMemberAt(profile, standins);
    await next.MissionManager.setupMissions();
    await next.FileOperationManager.restore();
    const tasks = await next.FileOperationManager.getTasks();
    expect(tasks).toEqual(cards);
    for (const { id } of tasks) await next.FileOperationManager.retry(id);
    await vi.waitFor(() => expect(readdirSync(target).sort()).toEqual(["here.txt", "lost.txt"]));
    await next.end();
  }
});

test("who saves to a folder that is gone learns why, and nothing is fetched for it", async () => {
  const { control, vid, FileOperationManager, MissionManager } = member;
  const id = await control.putFile(vid, spaceId, "1.txt", Buffer.from("one"));
  await rowsOf();
  // Counts the drive's download requests, so that equal numbers before and after prove that the
  // missing folder was noticed before the server was asked.
  const countRequests = async () => (await control.requests({ peer: "drive", name: "disk/download" })).length;
  const before = await countRequests();
  const gone = join(folder, "gone");
  await FileOperationManager.download([id], gone);
  await ended(FAIL);
  expect(lastRecord()).toMatchObject({ fileName: "1.txt", errorCode: DownloadError.SAVE_PLACE_GONE });
  expect(await countRequests()).toBe(before);
  // The missions refuse the folder themselves too, with the same code, also when no card is
  // involved.
  await expect(MissionManager.saveAs(id, gone)).rejects.toMatchObject({ ret: DownloadError.SAVE_PLACE_GONE });
  // It may go while the file comes.
  member.signIn.told.splice(0);
  const going = mkdtempSync(join(folder, "going-"));
  const { disk } = member.local;
  const giveFreely = disk.giveFreely.bind(disk);
  // Removes the folder at the last moment, when the content has come and is about to be put in its
  // place, then carries on with the real call. This holds for one call only, later ones use the
  // original.
  vi.spyOn(disk, "giveFreely").mockImplementationOnce(
    async (...args) => (rmSync(going, { recursive: true }), giveFreely(...args)),
  );
  await FileOperationManager.download([id], going);
  await vi.waitFor(() => expect(lastRecord()).toMatchObject({ fileStatus: FAIL, fileName: "1.txt" }));
  expect(lastRecord()).toMatchObject({ errorCode: DownloadError.SAVE_PLACE_GONE });
});

test("entries of the same name and kind are replaced, others come beside them", async () => {
  const { control, vid, corpId, FileOperationManager } = member;
  const from = await control.addFile(vid, spaceId, "from", { kind });
  const to = await control.addFile(vid, spaceId, "to", { kind });
  // Differs from the plan.txt in the target only in its capital letter, and still counts as the
  // same name.
  const mine = await control.putFile(vid, spaceId, "Plan.txt", Buffer.from("new"), { folderId: from });
  // Shares its name with a folder in the target. The kinds differ, so it is not a replacement and
  // gets the name other (2).
  const other = await control.putFile(vid, spaceId, "other", Buffer.from("file"), { folderId: from });
  const old = await control.putFile(vid, spaceId, "plan.txt", Buffer.from("old"), { folderId: to });
  await control.addFile(vid, spaceId, "other", { folderId: to, kind });
  await rowsOf();
  // For each entry to be replaced, the version that the member was shown when asked.
  const shown = { [old]: (await member.tables.files.getFileItemByRemoteFileId(old))!.store_id };
  await FileOperationManager.copyReplace([mine, other], corpId, to, spaceId, shown);
  const inTarget = (await control.filesOf(vid, spaceId)).filter(({ parentId }) => parentId === to);
  // Compared in lower case, since the test leaves open which spelling of plan.txt remains.
  expect(inTarget.map(({ name }) => name.toLowerCase()).sort()).toEqual(["other", "other (2)", "plan.txt"]);
  const { id } = inTarget.find(({ name }) => name.toLowerCase() === "plan.txt")!;
  expect(await control.contentOf(id)).toMatchObject({ sizeBytes: 3 });

  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "ret", ret: -28010 } });
  await expect(FileOperationManager.cutReplace([mine], corpId, to, spaceId, shown)).rejects.toThrow();
  await ended(FAIL);
  expect(lastRecord()).toMatchObject({ operateTitle: "正在剪切", operateType: OPERATE_TYPE.CUT, fileTitle: "Plan.txt" });
});

test.each([
  { what: "nothing", add: async () => {}, kept: [] },
  {
    what: "a file",
    add: (folderId: string) => member.control.addFile(member.colleague, spaceId, "later.txt", { folderId }),
    kept: ["资料"],
  },
  {
    what: "a document",
    add: (folderId: string) => member.control.addFile(member.colleague, spaceId, "later", { folderId, kind: kEntryWordV2 }),
    kept: ["资料"],
  },
])("a folder gives way to a copied one when a colleague has added $what while the member was asked", async ({ add, kept }) => {
  const { control, vid, corpId, FileManager, FileOperationManager } = member;
  const from = await control.addFile(vid, spaceId, "from", { kind });
  const mine = await control.addFile(vid, spaceId, "资料", { kind, folderId: from });
  const old = await control.addFile(vid, spaceId, "资料", { kind });
  await control.putFile(vid, spaceId, "old.txt", Buffer.from("old"), { folderId: old });
  await rowsOf();
  // The state at the moment of asking. Its store id is handed over below, after the colleague's
  // change, so it can be out of date by then.
  const [asked] = await FileManager.getNamesakes(spaceId, ["资料"]);
  await add(old);
  const shown = { [old]: asked!.store_id };
  expect(await FileOperationManager.copyReplace([mine], corpId, spaceId, spaceId, shown)).toMatchObject({ kept });
  // A folder that was kept still has its old file. With nothing added it is replaced, and old.txt
  // goes with it.
  expect((await pathsOnServer()).includes("资料/old.txt")).toBe(kept.length > 0);
});

test.each([
  { kind: "copy", count: 19, folderCount: 0, isLarge: false },
  { kind: "copy", count: 19, folderCount: 1, isLarge: true },
  { kind: "move", count: 20, folderCount: 0, isLarge: true },
  { kind: "delete", count: 199, folderCount: 9, isLarge: false },
  { kind: "delete", count: 10, folderCount: 10, isLarge: true },
] as const)("$kind of $count entries with $folderCount folders is large: $isLarge", ({ kind: name, isLarge, ...chosen }) => {
  // For copying and moving, 19 entries are few and 20 are many, but a single folder is enough to
  // make a copy large. Deleting bears more: 199 entries with 9 folders stay small, while 10
  // folders make even 10 entries large.
  expect(new FileOperatorTask(operatorKinds[name], { ...chosen, first: null }).toJSON().showProgress).toBe(isLarge);
});

test("a failed upload whose space is gone by now has failed after a retry, too", async () => {
  const missions = Object.assign(new Events<MissionEvents>(), {
    add: vi.fn(async (ids: readonly number[]) => ids),
    start: async () => {},
  });
  const task = uploadTask(missions);
  await task.uploadByFileItemIds([1], "Client");
  missions.emit(MSG_MISSION.ERROR, { fileItemId: 1, name: "1.txt" } as MissionItem, new Error("no such space"));
  // From now on no id is accepted, as when the space of the rows is gone. With nothing to start,
  // no event will ever arrive, so the task must keep the earlier failure with its name and count
  // instead of waiting or ending well.
  missions.add.mockResolvedValue([]);
  await task.retry();
  expect(task.toJSON()).toMatchObject({ fileStatus: FAIL, fileName: "1.txt", fileCount: 1 });
});
