/*
 * Drives a MissionManager through whole transfers and checks what engines, rows, the temp folder
 * and windows see of them. Each test saves rows through `rig`, calls the manager, and then plays
 * the engine's part itself by emitting "Start", "Complete" or "Error" for a mission in `held`.
 * Until such an event a transfer stays where it is, so a test decides the order in which things
 * meet. Rows are often written later than a mission changes, so some checks poll, while others
 * rely on a manager call that settles the rows before it resolves.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setImmediate as nextTurn, setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformState, TransformSubState as SubState, VersionState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/fileRules";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { UploadedFile } from "@/node/service/transfer/engines";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { openTestManager } from "@/node/service/transfer/manager.fixture";

/**
 * Both are replaced before each test, and a test may put a second manager over the same rig, as
 * the one about a restart does. Helpers read `manager` when they are called, so they follow that
 * change.
 */
let rig: Awaited<ReturnType<typeof openTestManager>>;
let manager: MissionManager;

beforeEach(async () => {
  rig = await openTestManager();
  manager = rig.open();
});
// The reset comes first because it still writes rows: it settles those pending and marks what ran
// as failed. With the store closed before it, these writes would have nowhere to go.
afterEach(async () => {
  await manager.tryToStopAllMissionsAndReset();
  await rig.tables.close();
});

/**
 * Keyed by name, so missions of the same name in different folders would fall together. Asking for
 * missions also runs the set-up if none has run since the last reset.
 */
const statesOf = async (): Promise<Record<string, number>> =>
  Object.fromEntries((await manager.getMissions()).map(({ name, transformSubState }) => [name, transformSubState]));
const rowOf = (id: number) => rig.tables.files.getFileItemById(id);

// The second start finds both missions with the engines and passes over them, although only "a"
// has begun. After the stop just "a" is idle, so the last start adds it alone, and "b" keeps its
// first place.
test("a transfer under way is begun once, however often it is asked for", async () => {
  const ids = await rig.addFiles("a", "b");
  await manager.start(await manager.add(ids));
  rig.downloader.emit("Start", rig.downloader.held[0]!);
  await manager.start(ids);
  expect(rig.downloader.calls).toEqual(["add a", "add b"]);
  await manager.stop(ids[0]!);
  await manager.start(ids);
  expect(rig.downloader.calls.slice(2)).toEqual(["cancel a", "add a"]);
});

// `stateOf` asks the mission first and falls back to the row when there is none. `early` was read
// before the download and still gets "waiting". After `del`, `running` still says that it
// downloads, but no mission carries that out, so the answer is "none". A folder's mark is believed
// without a mission, since it tells of what is below it.
test("how a transfer stands is not asked of rows that tell it late, or tell of one that nobody carries out", async () => {
  const [id = 0] = await rig.addFiles("a");
  const early = (await rowOf(id))!;
  await manager.start(await manager.add(id));
  expect(manager.stateOf(early)).toEqual({ direction: "down", step: "waiting" });
  const [mission] = rig.downloader.held;
  rig.downloader.emit("Start", mission!);
  // The row learns of the start later than the mission does, so this polls until the row says so
  // and keeps that copy for the checks below.
  const running = await vi.waitUntil(async () => (await rowOf(id))!.isSyncing && rowOf(id));
  rig.downloader.emit("Complete", mission!);
  expect(manager.stateOf(running)).toEqual({ direction: "down", step: "arriving" });
  await manager.del(id);
  expect(manager.stateOf(running)).toEqual({ step: "none" });
  expect(manager.stateOf(fileItem("f/", { transformSubState: SubState.Downloading })).step).toBe("running"); // something in it
});

test("a folder of a big space, which comes piece by piece, holds up nothing that the member opens", async () => {
  const { tables, downloader } = rig;
  await tables.rooms.save(Object.assign(new RoomItem(), { corpId: "c", space_id: "s", pageRequest: true }));
  const [folder = 0, , opened = 0] = await rig.addFiles("f/", "f/part", "opened");
  await manager.downloadDir(folder);
  // One mission is not more than `mostSingle` (10), so the manager does not hand it to the engines
  // as bulk.
  await manager.start(await manager.add(opened, { openAfterDownload: true }));
  expect(downloader.held.map(({ name, isBulk }) => [name, isBulk])).toEqual([
    ["part", true],
    ["opened", false],
  ]);
});

// The reset flushes the news that is still gathered, so START must be among the names as soon as
// it resolves. The 300 ms then give a late message the time to show itself.
test("windows hear of a transfer before its sign-in ends, and no more afterwards", async () => {
  await manager.start(await manager.add(await rig.addFiles("a")));
  rig.downloader.emit("Start", rig.downloader.held[0]!);
  await manager.tryToStopAllMissionsAndReset();
  const names = rig.heard.map(([name]) => name);
  await delay(300);
  expect(names).toContain(MSG_MISSION.START);
  expect(rig.heard).toHaveLength(names.length);
});

// `listFolder` leaves out "kept", which is up to date, and "other" lies outside the folder. The
// folder has no mission of its own: `cancel` looks up the files inside it, at any depth, and acts
// on their missions.
test("a folder stands for the files in it that are not here yet", async () => {
  const [folder = 0] = await rig.addFiles("f/", "f/a", "f/g/", "f/g/b", "other");
  const kept = fileItem("f/kept", { store_id: "1", versionState: VersionState.Synced_UpToDate });
  await rig.tables.files.save([kept, fileItem("f/empty")], "test");
  await manager.start(await manager.add(folder));
  expect(Object.keys(await statesOf())).toEqual(["a", "b"]);
  await manager.cancel(folder);
  expect(await statesOf()).toEqual({ a: SubState.DownloadCancel, b: SubState.DownloadCancel });
});

// "a" must not be added again, for a new mission would cancel the one under way and throw away its
// parts. With both files still coming, the folder's own row has to go on saying that it is not
// here.
test("a download goes on when the folder around it is to come, too, and the folder is not here before it is", async () => {
  const [folder = 0, a = 0] = await rig.addFiles("f/", "f/a", "f/b");
  await manager.start(await manager.add(a));
  await manager.downloadDir(folder);
  expect(rig.downloader.calls).toEqual(["add a", "add b"]);
  await manager.downloadDir(folder);
  expect(rig.downloader.calls).toHaveLength(2);
  expect((await rowOf(folder))?.versionState).toBe(VersionState.Not_Synced_Download);
});

test("after a restart missions are as their rows say, and what ran has failed", async () => {
  const ids = await rig.addFiles("running", "paused", "new");
  await manager.start(await manager.add(ids.slice(0, 2)));
  await manager.stop(ids[1]!);
  // The next manager knows just what the rows tell. Opened before the pause is stored, it would
  // take this download for one that ran and mark it as failed.
  await vi.waitFor(async () => expect((await rowOf(ids[1]!))?.transformSubState).toBe(SubState.DownloadPause));
  // Gives three names: one that starts with "7-999-" and has no ending, the same with ".decrypt",
  // and one with "8-999-" and ".decrypt". The first two have to go during the set-up; the third
  // stays.
  const parts = ["7-999-", "7-999-", "8-999-"].map((start, at) => `${start}${"0".repeat(32)}${at ? ".decrypt" : ""}`);
  // Names beside the parts of downloads that the new manager still has missions for. The clean-up
  // asks for the mission of an id before it removes anything, so these stay.
  const own = rig.downloader.held.map(({ downloadTmpPath }) => `${downloadTmpPath.slice(rig.temp.length + 1)}.plain`);
  for (const name of [...parts, ...own, "picture"]) writeFileSync(join(rig.temp, name), "");

  manager = rig.open();
  expect(await statesOf()).toEqual({ running: SubState.DownloadFail, paused: SubState.DownloadPause });
  expect(new Set(readdirSync(rig.temp))).toEqual(new Set([...own, parts[2], "picture"]));
});

// The set-up first turns running rows into failed ones, then finds that this row already has its
// copy and notes success instead. The mission tells that at once; its row is saved without
// waiting, hence the poll.
test("a download that had its place when the program ended counts as done, in the list of files, too", async () => {
  const states = { transformState: TransformState.Downloading, transformSubState: SubState.Downloading };
  const here = fileItem("here", { store_id: "1", baseStoreId: "1", versionState: VersionState.Synced_UpToDate, ...states });
  await rig.tables.files.save([here], "test");
  expect(await statesOf()).toEqual({ here: SubState.DownloadSuccess });
  await vi.waitFor(async () => expect((await rowOf(here.local_id!))?.transformSubState).toBe(SubState.DownloadSuccess));
});

test("a reset ends everything before the store closes, and what engines still say is ignored", async () => {
  const ids = await rig.addFiles("a");
  await manager.start(await manager.add(ids));
  const [mission] = rig.downloader.held;
  await manager.tryToStopAllMissionsAndReset();
  expect(rig.downloader.held).toEqual([]);
  // No poll is needed: the reset settles the rows and marks them before it resolves.
  expect((await rowOf(ids[0]!))?.transformSubState).toBe(SubState.DownloadFail);
  // The engine reports on a mission that the manager has let go of. The turn that follows would
  // let a wrongly accepted file reach its place.
  rig.downloader.emit("Complete", mission!);
  await nextTurn();
  expect(rig.placed).toEqual([]);
  expect(await statesOf()).toEqual({ a: SubState.DownloadFail });
});

// The start first waits for "a" alone, since "b" is held only afterwards; the reset waits for
// both. Once "a" is free, the start looks again and finds "b" held. The reset has waited for "b"
// longer, so it gets the missions first and deletes them, and the start finds none when it looks
// anew.
test("a start that waits for its turn during a reset begins nothing", async () => {
  const missions: MissionItem[] = [];
  manager.on(MSG_MISSION.ADD, (added) => missions.push(...added));
  const ids = await manager.add(await rig.addFiles("a", "b"));
  const [a, b] = missions as [MissionItem, MissionItem];
  a.beginUnstoppable();
  const started = manager.start(ids);
  // Lets the start get as far as waiting for "a". If "b" were held before that, the start would
  // wait for both at once and never look again in between.
  await nextTurn();
  b.beginUnstoppable();
  const reset = manager.tryToStopAllMissionsAndReset();
  await nextTurn();
  a.unStoppablePromiseResolve();
  await nextTurn();
  b.unStoppablePromiseResolve();
  await Promise.all([started, reset]);
  expect(rig.downloader.held).toEqual([]);
});

// The second reset waits for the first, and the set-up behind `getMissions` waits for the second.
// A reset waits just for a set-up that began before it, so the two can't wait for each other.
test("who asks while transfers are being reset is answered afterwards", async () => {
  const resets = [manager.tryToStopAllMissionsAndReset(), manager.tryToStopAllMissionsAndReset()];
  expect(await manager.getMissions()).toEqual([]);
  await Promise.all(resets);
});

// Pausing and starting again keep the same mission and its part, so one file is there after the
// second pause. Only `del` removes it.
test("a paused download that is forgotten leaves nothing of it", async () => {
  const [id = 0] = await rig.addFiles("a");
  await manager.start(await manager.add(id));
  const { downloadTmpPath } = rig.downloader.held[0]!;
  writeFileSync(downloadTmpPath, "part");
  await manager.stop(id);
  await manager.start(id);
  await manager.stop(id);
  expect(readdirSync(rig.temp)).toHaveLength(1);
  await manager.del(id);
  expect(readdirSync(rig.temp)).toEqual([]);
});

test("of a file that the member may not have any more nothing is left, of one that failed otherwise all that has come", async () => {
  await manager.start(await manager.add(await rig.addFiles("withheld", "cut")));
  for (const { downloadTmpPath } of rig.downloader.held) writeFileSync(downloadTmpPath, "part");
  const [withheld, cut] = rig.downloader.held as [Download, Download];
  rig.downloader.emit("Error", cut, new Error("cut"));
  // `fail` hands `cgiErrorCode` to `isWithheld` and removes the parts if that says yes. The
  // removal is not awaited, hence the poll. "cut" fails first, so its part has had as much time to
  // vanish.
  rig.downloader.emit("Error", withheld, Object.assign(new Error("refused"), { errorCode: -50005, cgiErrorCode: -28010 }));
  await expect.poll(() => readdirSync(rig.temp)).toEqual([basename(cut.downloadTmpPath)]);
});

// `add` compares the `store_id` of the new mission with that of the download that ended early. As
// they differ, the old parts are removed before `add` resolves; with the same id they would stay
// to be gone on with.
test("what has come of a version goes when the next one is fetched in its stead", async () => {
  const [id = 0] = await rig.addFiles("a.docx");
  await manager.start(await manager.add(id));
  const [mission] = rig.downloader.held;
  writeFileSync(mission!.downloadTmpPath, "half of it");
  rig.downloader.emit("Error", mission!, new Error("no network"));
  await rig.tables.files.updateColumns({ local_id: id, store_id: "next" }, ["store_id"]);
  await manager.add(id);
  expect(readdirSync(rig.temp)).toEqual([]);
});

// A rejected set-up clears its own promise, so the `add` below runs a new one instead of getting
// the old failure.
test("a failed set-up fails its callers, not those after them", async () => {
  const [id = 0] = await rig.addFiles("a");
  const { store } = rig.tables;
  rig.tables.store = { query: () => Promise.reject(new Error("locked")) } as never;
  await expect(manager.getMissions()).rejects.toThrow();
  rig.tables.store = store;
  expect(await manager.add(id)).toEqual([id]);
});

// Only the row of the new file goes; the edited one has a file to stand for and merely becomes
// idle. `del` settles the rows at its end, so they can be read directly.
test("an upload that never reached the server leaves no placeholder when it is deleted", async () => {
  const upload = { file_id: "", file_type: uploadPlaceholderType, transformState: TransformState.Uploading };
  const rows = [fileItem("new", upload), fileItem("edited", { transformState: TransformState.Uploading })];
  await rig.tables.files.save(rows, "test");
  const ids = rows.map(({ local_id }) => local_id!);
  await manager.start(await manager.add(ids, { syncType: 1 }, "Client"));
  await manager.del(ids);
  expect(rig.uploader.held).toEqual([]);
  expect(await Promise.all(ids.map(rowOf))).toMatchObject([null, { name: "edited", transformState: TransformState.Idle }]);
});

test("a pause waits for the end of an upload that the server has taken", async () => {
  const [id = 0] = await rig.addFiles("a");
  await manager.start(await manager.add(id, { syncType: 1 }));
  const [mission] = rig.uploader.held;
  mission!.beginUnstoppable();
  // Not awaited here: the mission is held, so the stop can't end before "Complete" is emitted
  // below. By then the upload is done, and there is nothing left to pause.
  const stopped = manager.stop(id);
  mission!.noteOutcome({ file: new Vorlix_FileInfo({ file_id: "a", space_id: "s", father_id: "s", name: "a" }) });
  rig.uploader.emit("Complete", mission!);
  await stopped;
  expect(await statesOf()).toEqual({ a: SubState.UploadSuccess });
  expect(rig.placed).toEqual(["a"]);
});

const follower = (signal: AbortSignal) => ({ signal, counted: () => {}, copied: () => {}, leftOut: () => {}, added: () => {} });

// ADD is emitted inside `add`, so the signal aborts after the mission exists but before it is
// started. Neither an engine call nor the mission itself may remain.
test("a copy that is cancelled while it is prepared does not come", async () => {
  const [id = 0] = await rig.addFiles("a");
  const stopping = new AbortController();
  manager.on(MSG_MISSION.ADD, () => stopping.abort());
  await manager.saveAs(id, rig.temp, follower(stopping.signal));
  await nextTurn();
  expect([rig.downloader.calls, await manager.getMissions()]).toEqual([[], []]);
});

test("a file that can't be copied keeps none of its folder from the member, and is told of", async () => {
  const [folder = 0] = await rig.addFiles("f/", "f/away");
  const here = ["lost", "here"].map((name) =>
    fileItem(`f/${name}`, { store_id: "1", versionState: VersionState.Synced_UpToDate }),
  );
  await rig.tables.files.save(here, "test");
  writeFileSync(join(rig.temp, "here"), "");
  vi.spyOn(rig.disk, "copyPath").mockImplementation((row) => join(rig.temp, (row as FileItem).name));
  // Claims that both files are there, though just "here" was written. "lost" therefore fails in
  // the copying itself, with ENOENT, and the other files of the folder must still be handled
  // before `saveAs` rejects.
  vi.spyOn(rig.disk, "exists").mockResolvedValue(true);
  const give = vi.spyOn(rig.disk, "giveFreely");
  await expect(manager.saveAs(folder, rig.temp)).rejects.toMatchObject({ code: "ENOENT" });
  expect(give.mock.calls.map(([, target]) => basename(target))).toEqual(["here"]);
  await vi.waitFor(() => expect(rig.downloader.calls).toEqual(["add away"]));
});

// The second `add` reads the row before the first upload ends, so that row knows nothing of the
// server's file. `add` notices that the last mission ended after its reading began and makes the
// new one a version of it, taking over file id, name and store id.
test("a new file that changes while the server takes it gets a new version, not a second file", async () => {
  const upload = fileItem("new", { file_id: "", file_type: uploadPlaceholderType, transformState: TransformState.Uploading });
  await rig.tables.files.save([upload], "test");
  const id = upload.local_id!;
  await manager.start(await manager.add(id, { syncType: 1 }));
  const [mission] = rig.uploader.held;
  mission!.noteSent({ fileId: "1", size: 10 } as UploadedFile);
  const read = vi.spyOn(rig.tables.files, "getFileItemById");
  const added = manager.add(id, { syncType: 1 });
  // `add` calls the read before its first await, so the result is there already. Waiting for it
  // puts the end of the upload after the reading.
  await read.mock.results[0]!.value;
  const file = new Vorlix_FileInfo({ file_id: "f", store_id: "1", space_id: "s", father_id: "s", name: "new (2)" });
  mission!.noteOutcome({ file });
  rig.uploader.emit("Complete", mission!);
  await manager.start(await added);
  const version = { fileItemRemoteId: "f", name: "new (2)", isOverrideUpload: true, overideUploadStoreId: "1" };
  expect(rig.uploader.held.at(-1)).toMatchObject(version);
});

test("large files come from colleagues, and from the server when those fail", async () => {
  // 10 × 1,024 × 1,024 bytes. A file of exactly this size still comes from the server; one byte
  // more sends it to the peers first.
  const limit = 10_485_760;
  const rows = [limit, limit + 1].map((size) => fileItem(String(size), { store_id: "1", size: String(size) }));
  await rig.tables.files.save(rows, "test");
  await manager.start(await manager.add(rows.map(({ local_id }) => local_id!)));
  expect([rig.downloader.calls, rig.peers.calls]).toEqual([[`add ${limit}`], [`add ${limit + 1}`]]);
  rig.peers.emit("Error", rig.peers.held[0]!, new Error("gone"));
  await vi.waitFor(() => expect(rig.downloader.calls.at(-1)).toBe(`add ${limit + 1}`));
});

test("windows hear of missions in lists, without the keys of their files", async () => {
  const ids = await rig.addFiles(...Array.from({ length: 501 }, (_, at) => `f${at}`));
  await rig.tables.files.updateColumns(
    ids.map((local_id) => ({ local_id, encry_key: "secret-key" })),
    ["encry_key"],
  );
  await manager.start(await manager.add(ids));
  // 501 separate errors are told in one turn, yet they have to reach the windows as two lists.
  for (const mission of rig.downloader.held) rig.downloader.emit("Error", mission, new Error("full"));
  await vi.waitFor(() => expect(rig.heard).toHaveLength(6));
  const counts = rig.heard.map(([name, missions]) => [name, (missions as readonly object[]).length]);
  const { ADD, PEND, ERROR } = MSG_MISSION;
  // At most 500 missions go into a list, so 501 make one of 500 and one of 1. Three kinds of news
  // give the six messages awaited above, in the order ADD, PEND, ERROR.
  expect(counts).toEqual([ADD, PEND, ERROR].flatMap((name) => [500, 1].map((count) => [name, count])));
  expect(JSON.stringify(rig.heard)).not.toContain("secret-key");
});
