/*
 * Checks that the marks of folders, spaces and companies follow the state of the files below them.
 * A test writes rows through the tables, and the roll-up this starts is not awaited, so most
 * expectations poll with `vi.waitFor` until the marks have settled. Where a test calls `startAll`
 * on a `StateRollUp` of its own, it awaits the result instead. `beforeEach` opens new tables for
 * every test, with space "s" and company "c"; `marks` reads the folders of "s", and `tables.told`
 * holds the messages that were broadcast.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TransformSubState, VersionAction, VersionState } from "@/common/constants/fileItem";
import { BegunUpload } from "./BegunUpload";
import { CorpItem } from "./CorpItem";
import type { FileItem } from "./FileItem";
import { TransferColumns } from "./TransferColumns";
import { RoomItem } from "./RoomItem";
import { StateRollUp } from "./StateRollUp";
import { fileItem, openTestTables, type TestTables } from "./tables.fixture";

const { Not_Synced_Download, Synced_UpToDate } = VersionState;
const { Idle, Downloading, DownloadSuccess } = TransformSubState;

let tables: TestTables;
let room: RoomItem;
beforeEach(async () => {
  tables = await openTestTables();
  room = Object.assign(new RoomItem(), { space_id: "s", corpId: "c" });
  // No test puts files into "t", yet the company is expected to become up to date: an empty second
  // room must not hold it back.
  await tables.rooms.save([room, Object.assign(new RoomItem(), { space_id: "t", corpId: "c", type: 3 })]);
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: "c" }));
});
afterEach(() => tables.close());

/** "<version state>/<step of transfer>" of each folder. */
async function marks(): Promise<Record<string, string>> {
  const folders = (await tables.files.listFileItemBySpaceId("s")).filter((item) => item.isDirectory());
  // Folders are keyed by their own id and not by path, so "a/b/" appears as `b`; two folders of
  // one name would hide each other.
  return Object.fromEntries(folders.map((item) => [item.file_id, `${item.versionState}/${item.transformSubState}`]));
}

const upToDate = `${Synced_UpToDate}/${Idle}`;
const notSynced = `${Not_Synced_Download}/${Idle}`;

/**
 * The actions go first because `fastUpdateFileItemState` writes just the columns in
 * `changedStates`, and skips a row that has none. It returns before the folders are marked.
 */
async function setState(item: FileItem, versionState: number, subState: number): Promise<void> {
  if (versionState === Synced_UpToDate) item.performVersionAction(VersionAction.NotSyncDownload_trigger_UpToDate);
  else item.performVersionAction(VersionAction.MayBeAnyState_trigger_NotSyncDownload);
  item.updateTransformStateAndTransformSubState(null, subState);
  await tables.transfers.fastUpdateFileItemState(item);
}

test("a download marks the folders above it, and its end the space and the company too", async () => {
  const [x, y] = [fileItem("a/b/x"), fileItem("a/y", { versionState: Synced_UpToDate })];
  await tables.files.save([fileItem("a/"), fileItem("a/b/"), fileItem("c/"), x, y], "test");

  // One file in transfer is enough for the whole chain above it: `a` shows the download although
  // `y`, directly in it, is up to date. `c` is not above `x` and keeps its first mark.
  await setState(x, Not_Synced_Download, Downloading);
  const loading = `${Not_Synced_Download}/${Downloading}`;
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: loading, b: loading, c: notSynced }));

  // The file ends with `DownloadSuccess`, but a folder with nothing out of step goes back to
  // `Idle`.
  await setState(x, Synced_UpToDate, DownloadSuccess);
  await vi.waitFor(async () => {
    expect(await marks()).toEqual({ a: upToDate, b: upToDate, c: notSynced });
    expect(await tables.corps.getCorpByCorpId("c")).toMatchObject({ versionState: Synced_UpToDate });
  });
  const folders = ["a", "b"].map((file_id) => ({ file_id, versionState: Synced_UpToDate }));
  // `toMatchObject` compares the length and order of arrays, so both folders have to come in one
  // message, the outer one first.
  await vi.waitFor(() => expect(tables.told.at(-1)).toMatchObject({ type: "MSG_FILE_DIRECTORY_UPDATE", data: folders }));
});

test("when the last file that was out of step goes, what is above it is in step", async () => {
  const [x, y] = [fileItem("a/b/x", { transformSubState: Downloading }), fileItem("a/y", { versionState: Synced_UpToDate })];
  await tables.files.save([fileItem("a/"), fileItem("a/b/"), x, y], "test");
  // Afterwards `b` is empty. Nothing below it is out of step, which counts as up to date here
  // because this space is not listed by folder.
  await tables.files.deleteFileItem(x);
  const corp = () => tables.corps.getCorpByCorpId("c");
  await vi.waitFor(async () => {
    expect(await marks()).toEqual({ a: upToDate, b: upToDate });
    expect(await corp()).toMatchObject({ versionState: Synced_UpToDate });
  });

  await tables.rooms.save(Object.assign(new RoomItem(), { space_id: "u", corpId: "c" }));
  // The father is the space itself, so no folder is concerned and the change shows in the company
  // alone.
  await tables.files.save(fileItem("z", { space_id: "u", father_id: "u" }), "test");
  await vi.waitFor(async () => expect(await corp()).toMatchObject({ versionState: Not_Synced_Download }));
  // Once the room's row is gone, the roll-up finds no space "u" to mark; it still reaches the
  // company through the `corpId` that a change carries.
  await tables.rooms.deleteByRoomId("u");
  await tables.files.deleteByRoomId("u");
  await vi.waitFor(async () => expect(await corp()).toMatchObject({ versionState: Synced_UpToDate }));
});

test("marks that a killed process has left wrong are found and worked out", async () => {
  await tables.rooms.staticSetPageRequest("s");
  const inStep = { versionState: Synced_UpToDate };
  const listed = { listChildEver: 1 };
  const folders = [
    fileItem("a/", listed),
    fileItem("a/b/", listed),
    fileItem("c/", listed),
    fileItem("d/"),
    fileItem("e/", listed),
    fileItem("empty/", listed),
  ];
  const files = [fileItem("a/b/x", inStep), fileItem("c/y"), fileItem("d/z", inStep), fileItem("e/w", inStep)];
  await tables.files.save([...folders, ...files], "test");
  // In a space listed by folder, `d` is held back by never having been listed itself, though its
  // file is up to date; `e` differs from it just in `listChildEver`. `empty` is no file's father,
  // so no roll-up starts at it and its first mark stays.
  const right = { a: upToDate, b: upToDate, c: notSynced, d: notSynced, e: upToDate, empty: notSynced };
  await vi.waitFor(async () => expect(await marks()).toEqual(right));

  // SQL run directly on the store goes past the table classes, so no roll-up hears of it and the
  // marks stay wrong, as after a killed process.
  await tables.store.exec(`update File set versionState=4-versionState where file_type=1 and file_id not in ('e', 'empty')`);
  // `e` keeps its right version state and gets a wrong step of transfer, so that a search which
  // compares version states alone would miss it.
  await tables.store.exec(`update File set transformSubState=${Downloading} where file_id='e'`);
  for (const table of ["Room", "Corp"]) await tables.store.exec(`update ${table} set versionState=${Synced_UpToDate}`);
  tables.told.length = 0;
  await new StateRollUp(tables, (message) => tables.told.push(message)).startAll();
  expect(await marks()).toEqual(right);
  expect(await tables.corps.getCorpByCorpId("c")).toMatchObject({ versionState: Not_Synced_Download });
  // All folders that were put right are told of together, however many they are.
  expect(tables.told).toHaveLength(1);
});

test("a folder that came after the upload into it had failed is marked by what it lacks", async () => {
  // The file has no row of its own: this list, with `b` as father, is all that tells of it.
  const unsent = JSON.stringify([{ filePath: "/x", roomId: "s", fatherId: "b" }]);
  await tables.begunUploads.save(Object.assign(new BegunUpload(), { unsent, isRunning: false }));
  await tables.files.save([fileItem("a/"), fileItem("a/b/"), fileItem("c/")], "test", false);
  await tables.files.rollUpSpace("s");
  await vi.waitFor(async () => {
    const folders = await tables.files.listFileItemBySpaceId("s");
    // `b` lacks the file and `a` has `b` below it, so both get an error code; `c` keeps 0.
    expect(folders.filter((folder) => folder.transmitErrorCode !== 0).map(({ file_id }) => file_id)).toEqual(["a", "b"]);
  });
});

test("an upload that has failed is still called one after all marks were worked out", async () => {
  const failed = { versionState: VersionState.Not_Synced_Upload, transformSubState: TransformSubState.UploadFail };
  await tables.files.save([fileItem("a/"), fileItem("a/new", { ...failed, file_id: "" })], "test");
  await new StateRollUp(tables, () => {}).startAll();
  const rows = await tables.files.listFileItemBySpaceId("s");
  // `marks` shows folders only, and this row's `file_id` is empty, so it is looked up by name. The
  // roll-up may mark `a`, but must leave the file's own state alone.
  expect(rows.find(({ name }) => name === "new")).toMatchObject(failed);
});

test("in a space listed by folder, a folder with one that was never listed is not up to date", async () => {
  await tables.rooms.staticSetPageRequest("s");
  const x = fileItem("a/x", { versionState: Synced_UpToDate });
  const [a, b] = [fileItem("a/", { listChildEver: 1 }), fileItem("a/b/")];
  await tables.files.save(
    [a, b, fileItem("c/", { listChildEver: 1 }), x, fileItem("c/z", { versionState: Synced_UpToDate })],
    "test",
  );
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: notSynced, b: notSynced, c: upToDate }));
  await tables.files.fastUpdateDirRequestSeq(b);
  // A change is rolled up from its father: `a` is worked out again and no longer has an unlisted
  // folder below it, while `b` itself is not, and keeps its mark.
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: upToDate, b: notSynced, c: upToDate }));
});

test("what a transaction has written marks the folders once it is stored", async () => {
  await tables.files.save([fileItem("a/"), fileItem("a/x", { versionState: Synced_UpToDate })], "test");
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: upToDate }));
  await tables.store.runInTransaction(async () => {
    await tables.files.save(fileItem("a/y"), "test");
    for (let n = 0; n < 50; n += 1) await marks(); // time for marks that come too early
    await tables.files.updateColumns(fileItem("a/z"), ["name"]); // takes part in the transaction
  });
  // `x` alone had made `a` up to date, so this mark can only come from `y`, read after the
  // transaction.
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: notSynced }));
});

test("save-as copies and files at the top of a space change no folder", async () => {
  await tables.files.save([fileItem("a/"), fileItem("a/x", { versionState: Synced_UpToDate })], "test");
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: upToDate }));
  tables.told.length = 0;
  const copy = { isSaveAs: 1, file_status: 100, transformSubState: Downloading };
  await tables.files.save([fileItem("a/x", copy), fileItem("top")], "test");
  // A run marks folders before spaces and companies. Once the company has changed, the folder step
  // for these rows is over, and the next line can tell that nothing happened in it.
  await vi.waitFor(async () => expect((await tables.corps.getCorpByCorpId("c"))?.versionState).toBe(Not_Synced_Download));
  expect([await marks(), tables.told]).toEqual([{ a: upToDate }, []]);
});

test("a mark that was computed before a later write does not outlast it", async () => {
  const x = fileItem("a/x");
  await tables.files.save([fileItem("a/"), x], "test");
  const [computed, goOn, written] = [gate(), gate(), gate()];
  // Taken before the spy is set, since afterwards the prototype holds the spy and `write` would
  // call itself.
  const write = Reflect.get(TransferColumns.prototype, "fastUpdateFileItemState") as (...args: unknown[]) => Promise<void>;
  const spy = vi.spyOn(TransferColumns.prototype, "fastUpdateFileItemState");
  spy.mockImplementation(async function (this: TransferColumns, rows, isRolledUp) {
    // The roll-up passes `false` when it writes marks; `setState` passes nothing, so its writes go
    // straight through.
    if (isRolledUp !== false) return write.call(this, rows, isRolledUp);
    // Only the first write of marks is held up; later ones find the real method again.
    spy.mockRestore();
    computed.open();
    await goOn.passed;
    await write.call(this, rows, isRolledUp);
    written.open();
  });
  await setState(x, Synced_UpToDate, DownloadSuccess);
  await computed.passed;
  // The first run now holds "up to date" for `a`, not yet stored, while `x` falls out of step.
  // This change has to wait for the next round of the same run, which reads the store anew.
  await setState(x, Not_Synced_Download, Idle);
  for (let n = 0; n < 50; n += 1) await marks(); // time for a second run, if it did not wait for the first
  goOn.open();
  // `a` was not synced to begin with, so without this wait the last expectation could pass before
  // the outdated mark is even written.
  await written.passed;
  await vi.waitFor(async () => expect(await marks()).toEqual({ a: notSynced }));
});

function gate(): { readonly passed: Promise<void>; open(): void } {
  let open = (): void => {};
  // The executor runs at once, so `open` is already the promise's `resolve` when `gate` returns. A
  // gate opened before anybody waits stays open.
  const passed = new Promise<void>((resolve) => (open = resolve));
  return { passed, open: () => open() };
}
