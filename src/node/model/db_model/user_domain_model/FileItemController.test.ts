/*
 * Exercises the table of files against an SQLite store that is opened anew before each test and
 * closed after it. Rows are built in memory, saved, changed through the controllers for files,
 * transfers or spaces, and then read back, so that the assertions concern what the store holds and
 * not what the objects remember. Saving also gives a row its local_id, and later calls on the same
 * object rely on that. The last test records the statements that the queries send and asks SQLite
 * for their plans, which ties the wording of the queries to the indexes.
 */
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FILELIST_SORTTYPE, TransformSubState, VersionAction, VersionState } from "@/common/constants/fileItem";
import { FileItem } from "./FileItem";
import { RoomItem } from "./RoomItem";
import { fileItem, openTestTables, type TestTables } from "./tables.fixture";

const { NAME, SIZE } = FILELIST_SORTTYPE;

let tables: TestTables;
/**
 * Hands over a list even for one row. The single-row form is reached by calling tables.files.save
 * directly, as some tests do on purpose.
 */
const save = (...rows: FileItem[]): Promise<void> => tables.files.save(rows, "test");
const idsOf = (rows: readonly FileItem[]): string[] => rows.map(({ file_id }) => file_id);
/**
 * Sorted, so that assertions don't depend on the order in which the store lists rows.
 */
const idsLeft = async (): Promise<string[]> => idsOf(await tables.files.listFileItemBySpaceId("s")).sort();

beforeEach(async () => {
  tables = await openTestTables();
});
afterEach(() => tables.close());

test("a row comes back as it was saved, booleans and long sizes included, and is replaced from then on", async () => {
  // The size is above 2^53, so a trip through a JavaScript number would change its last digits.
  // The quotes in the key would break a statement that had values pasted into it, and 1.5 would
  // lose its fraction in a whole-number conversion.
  const item = fileItem("a.txt", { star: true, size: "9007199254740993123", encry_key: "k'\"", ctime: 1.5 });
  await save(item);
  item.name = "b.txt";
  // The first save has put the new local_id into the item, so this one replaces row 1. Without it
  // there would be two rows, and the list below would not equal [item].
  await tables.files.save(item, "test");
  expect(await tables.files.listFileItemBySpaceId("s")).toEqual([item]);
  expect(item.local_id).toBe(1);
});

test("the rows of a long list come back as they were saved, and replace what was there", async () => {
  const old = fileItem("0", { star: true, uploadFilePath: "/old" });
  await save(old);
  const { local_id } = old;
  // Row 0 takes over the key of the old row but neither its star nor its path: those must be
  // reset, not merged. Row 199 alone has an md5, which would get lost if the columns of a batch
  // were taken from its first rows.
  const rows = Array.from({ length: 200 }, (_, n) =>
    fileItem(String(n), n === 0 ? { local_id } : n === 199 ? { md5: "last" } : {}),
  );
  await save(...rows);
  const stored = await tables.files.listFileItemBySpaceId("s");
  // Compared by number, since as text "10" comes before "2".
  expect(stored.toSorted((one, other) => Number(one.name) - Number(other.name))).toEqual(rows);
});

test("a store to which a later version of the program has added a column takes new rows", async () => {
  const { store, files } = tables;
  await store.exec("alter table File add column later text not null default('later')");
  await store.loadTableColumns(); // as at the next start
  // One row and several are saved in separate calls, because both must name the columns they fill.
  // A statement that counted on the number of columns would fail here, and the new column must get
  // its default.
  await files.save(fileItem("single"), "test");
  await save(fileItem("one"), fileItem("other"));
  expect(await store.query("select name, later from File")).toEqual(
    ["single", "one", "other"].map((name) => ({ name, later: "later" })),
  );
});

test("a page gets a row whatever numbers the server gives", async () => {
  // Number() already rounds this to the nearest double, which prints as 1688850000000000000. The
  // test is about the kind of value that comes back, not about the lost digits.
  await save(fileItem("x", { id: Number("1688850000000000123") }));
  const rows = await tables.files.listFileFieldsByParentId(["id", "name"], "s");
  // JSON.stringify throws on a bigint, so this passes only if the id arrives as a plain number.
  expect(JSON.stringify(rows)).toBe('[{"id":1688850000000000000,"name":"x"}]');
});

test("rows that are asked for side by side come together, each caller's own; a transaction sees what it has written", async () => {
  const { files, store } = tables;
  const [a, b] = [fileItem("a"), fileItem("b", { diskPath: "b" })];
  await save(a, b);
  // Set up after the save, so that only the lookups are counted.
  const query = vi.spyOn(store, "query");
  // All four calls start before any is awaited, which is what lets them share a statement. Row a
  // is asked for twice, and 99 belongs to no row and must give null without disturbing the others.
  const [first, second, other, none] = await Promise.all(
    [a, a, b, fileItem("c", { local_id: 99 })].map((row) => files.getFileItemById(row.local_id!)),
  );
  expect(query.mock.calls.filter(([sql]) => sql.includes("local_id in (select"))).toHaveLength(1);
  expect([first, second, other, none]).toEqual([a, a, b, null]);
  // Equal but separate objects: a caller that changes its row must not change the one another
  // caller holds.
  expect(first).not.toBe(second);
  // Only the first place fits. Row b lies in s and not in t, and a has that name but was given no
  // diskPath.
  const places = [
    ["s", "b"],
    ["t", "b"],
    ["s", "a"],
  ] as const;
  expect(await Promise.all(places.map(([spaceId, place]) => files.getFileItemByDiskPath(spaceId, place)))).toEqual([
    b,
    null,
    null,
  ]);
  // The lookup runs before the transaction is committed, so it must go through the same
  // transaction as the write. Otherwise it would still find the name "a".
  await store.runInTransaction(async () => {
    await files.updateColumns(Object.assign(a, { name: "new" }), ["name"]);
    expect(await files.getFileItemByRemoteFileId("a")).toMatchObject({ name: "new" });
  });
});

// Removal

test("removing a folder takes all below it, and neither its neighbours nor other uploads", async () => {
  // Rows without a file_id, as uploads have before the server knows them. They share the empty id,
  // so they can be told apart only by local_id.
  const placeholder = (name: string): FileItem => fileItem(`a1/${name}`, { file_id: "", file_type: -100, relativeIds: "a1!" });
  const [folder, first] = [fileItem("a/"), placeholder("1")];
  // The ids a1 and a begin alike, so a range over relativeIds that ignored the separator would
  // take the neighbour too.
  await save(folder, fileItem("a/b/"), fileItem("a/b/x"), fileItem("a1/"), fileItem("a1/y"), first, placeholder("2"));
  await tables.files.deleteFileItem([folder, first]);
  // Gone are a, b and x by id and range, and the first placeholder by its local_id. The empty id
  // that is left is the second placeholder; deleting by file_id would have taken both.
  expect(await idsLeft()).toEqual(["", "a1", "y"]);
});

test("the key of a removed row is never given again", async () => {
  const [first, second] = [fileItem("x"), fileItem("y")];
  await save(first);
  await tables.files.deleteFileItem(first);
  // A plain integer key in SQLite is the largest one present plus one, so with the table empty
  // again y would get the key of x. Whoever still held the old key would then reach the wrong row.
  await save(second);
  expect(second.local_id).not.toBe(first.local_id);
});

test("removing a save-as copy leaves the file and its other copies", async () => {
  // A copy has the file_id of its original, so removal has to go by local_id for rows with
  // isSaveAs set.
  const copy = (): FileItem => fileItem("x", { isSaveAs: 1, file_status: 100, relativeIds: "save_as_x", father_id: "save_as_s" });
  const [first, second] = [copy(), copy()];
  await save(fileItem("x"), first, second);
  await tables.files.deleteFileItem(first);
  expect((await tables.files.listFileItemBySpaceId("s")).map(({ isSaveAs }) => isSaveAs)).toEqual([0, 1]);
  // The id is shared with the copy that is left, yet the lookup must give the file itself.
  expect(await tables.files.getFileItemByRemoteFileId("x")).toMatchObject({ isSaveAs: 0 });
});

// Names and paths

test("a renamed folder takes the paths below it along, with a name that the disk can hold", async () => {
  // The rename moves paths from "a/" up to, but not including, "a0", the separator raised by one.
  // The emoji falls within that range, while it would lie beyond an end such as "a/" plus U+FFFF.
  // "ba/x2" and "c/a2" contain the old name further on and must stay as they are.
  await save(...["a/", "a/😀/", "a/😀/x", "ba/", "ba/x2", "c/", "c/a2/"].map((path) => fileItem(path)));
  await tables.files.renameFileOrFolder("a", { name: "../b", mtime: 9 });
  const rows = await tables.files.listFileItemBySpaceId("s");
  expect(rows.map(({ relativePath }) => relativePath)).toEqual([".._b", ".._b/😀", ".._b/😀/x", "ba", "ba/x2", "c", "c/a2"]);
  // The name keeps its slash, and only the path uses the form for the disk, ".._b". The sort key
  // is made from the name as well, not from the path.
  expect(rows[0]).toMatchObject({ name: "../b", mtime: 9, update_name: "Ann", newSortedFilename: "../b" });
});

test("a local path finds its row, one outside of the drive folder nothing", async () => {
  const item = fileItem("a/x");
  await save(item);
  expect(item.drivePath).toBe("Acme/Space/a/x");
  expect(await tables.files.getFileByLocalPath(`${tables.member.driveRoot}/Acme/Space/a/x`)).toEqual(item);
  // The last of these lies in the drive folder but is the space itself, for which there is no row
  // among the files.
  for (const path of [tables.folder, "/", `${tables.member.driveRoot}/Acme/Space`]) {
    expect(await tables.files.getFileByLocalPath(path)).toBeNull();
  }
});

test("the way to a folder starts with the space and is told only when it is whole", async () => {
  await tables.rooms.save(Object.assign(new RoomItem(), { space_id: "s", name: "Plans" }));
  // Two folders that name each other as parent. The way up must end here instead of going round
  // for good.
  const ring = [fileItem("r1/", { father_id: "r2" }), fileItem("r2/", { father_id: "r1" })];
  // "2026/27" shows that the names come from the rows: splitting a path at its separators would
  // make two segments of it. "lost" has a parent, "gone", that was not saved.
  await save(fileItem("a/", { name: "2026/27" }), fileItem("a/b/"), fileItem("gone/lost/"), ...ring);
  const segment = (folderid: string, name = folderid): object => ({ topId: "s", name, folderid });
  expect(await tables.files.getAllParentSegments("b")).toEqual([segment("s", "Plans"), segment("a", "2026/27"), segment("b")]);
  expect(await tables.files.getAllParentSegments("s")).toEqual([segment("s", "Plans")]);
  // A broken way gives null, while an id without a row gives an empty list, so callers can tell
  // the two apart.
  for (const id of ["lost", "r1"]) expect(await tables.files.getAllParentSegments(id)).toBeNull();
  expect(await tables.files.getAllParentSegments("unknown")).toEqual([]);
});

// Lists

const orders = [
  { order: "name ascending", sort: NAME, isAscending: true, ids: ["f1", "f2", "9", "10", "100"] },
  { order: "name descending, folders still first", sort: NAME, isAscending: false, ids: ["f2", "f1", "100", "10", "9"] },
  { order: "size ascending by value", sort: SIZE, isAscending: true, ids: ["f1", "f2", "9", "10", "100"] },
  { order: "size descending, folders last", sort: SIZE, isAscending: false, ids: ["100", "10", "9", "f2", "f1"] },
];
test.each(orders)("a folder's entries in order of $order", async ({ sort, isAscending, ids }) => {
  // The padding makes the sort keys of numbers compare as text in the order of their values:
  // 000000009, 000000010, 000000100. A folder's path ends in a slash, so the pattern finds no
  // digits and its size is empty. As text, size "100" would come before "9".
  const named = (path: string): FileItem =>
    fileItem(path, { newSortedFilename: path.padStart(9, "0"), size: /\d+$/.exec(path)?.[0] ?? "" });
  // Two rows must not show up: one with file_status 2, and one that lies in f1 and not directly in
  // the space.
  await save(...["100", "f2/", "9", "f1/", "10"].map(named), fileItem("gone", { file_status: 2 }), fileItem("f1/below"));
  expect(await tables.files.listFileRemoteIdByParentIdAndCondition("s", sort, isAscending)).toEqual(ids);
});

test("many ids are looked up in lists; an empty id finds no placeholder", async () => {
  const items = Array.from({ length: 120 }, (_, n) => fileItem(`x${n}`));
  // The placeholder has the empty id that is also asked for below. It must not be found, neither
  // in the list nor alone.
  await save(...items, fileItem("up", { file_id: "" }));
  const found = await tables.files.getFileItemByRemoteFileIds([...idsOf(items), ""]);
  expect(idsOf(found).sort()).toEqual(idsOf(items).sort());
  expect(await tables.files.getFileItemByRemoteFileId("")).toBeNull();
});

test("names of columns reach a statement only when the table has them", async () => {
  const item = fileItem("x");
  await save(item);
  // The cast gets past the type, which leaves the check at run time as the only thing between this
  // text and the statement.
  const names = ["name from File; drop table File; --"] as unknown as ["name"];
  await expect(tables.files.listFileFieldsByParentId(names, "s")).rejects.toThrow("no column");
  await expect(tables.files.updateColumns(item, names)).rejects.toThrow("no column");
  await expect(tables.corps.updateColumnsByCorpId("c", { "name=1 --": "" } as object)).rejects.toThrow("no column");
  // Shows that the table is still there after the refused calls, and that single columns also come
  // back as booleans where they are such.
  expect(await tables.files.listFileFieldsByParentId(["name", "star"], "s")).toEqual([{ name: "x", star: false }]);
});

test("documents are found where they lie in the drive, not in the recycle bin or a document space", async () => {
  const trash = Object.assign(new RoomItem(), { space_id: "t", type: 3, corpId: "c" });
  const inSpace = (path: string, space_id: string): FileItem => fileItem(path, { doc_id: "d1", space_id });
  await save(inSpace("1", "s"), inSpace("2", "t"), inSpace("3", "d.x"), fileItem("4"));
  // As long as no space of type 3 is stored, the answer is empty, even for the document in s.
  expect(await tables.files.getDocPathListByDocId("d1")).toEqual([]);
  await tables.rooms.save(trash);
  expect(idsOf(await tables.files.getDocPathListByDocId("d1"))).toEqual(["1"]);
  // For a list of ids the answer is keyed by id. Those without a document, the empty one included,
  // get an empty list instead of being left out.
  const byId = await tables.files.getDocPathListByDocId(["d1", "", "d2"]);
  expect(Object.entries(byId).map(([id, items]) => [id, items.length])).toEqual([
    ["d1", 1],
    ["", 0],
    ["d2", 0],
  ]);
});

// States

test("only the changed columns of a state are written", async () => {
  const item = fileItem("x");
  await save(item);
  // Read before the version changes, so this object still holds the old versionState when it is
  // written below.
  const stale = (await tables.files.getFileItemByRemoteFileId("x"))!;
  item.performVersionAction(VersionAction.NotSyncDownload_trigger_UpToDate);
  await tables.transfers.fastUpdateFileItemState(item);
  stale.updateTransformStateAndTransformSubState(null, TransformSubState.DownloadPause);
  // Were all state columns written here, the stale version would undo the one that was just
  // stored.
  await tables.transfers.fastUpdateTransmitSyncingInfo(Object.assign(stale, { syncByteCount: 5 }), "test");
  expect(await tables.files.getFileItemByRemoteFileId("x")).toMatchObject({
    versionState: VersionState.Synced_UpToDate,
    transformSubState: TransformSubState.DownloadPause,
    syncByteCount: 5,
  });
});

test("a version that is noted leaves a transfer where it stands by now", async () => {
  const early = fileItem("x");
  await save(early);
  // Shares the local_id of the early row, so saving it moves the stored transfer on while the
  // early object keeps the older state.
  const transfer = Object.assign(fileItem("x", { local_id: early.local_id }), { transformState: 2, transformSubState: 3 });
  await save(transfer);
  early.versionState = VersionState.Synced_OutOfDate;
  await tables.files.updateVersionState(early);
  const { Synced_OutOfDate: versionState } = VersionState;
  expect(await tables.files.getFileItemByRemoteFileId("x")).toMatchObject({
    versionState,
    transformState: 2,
    transformSubState: 3,
  });
});

test("transfers that were under way have failed after a restart, and are listed still", async () => {
  // The numbers are what transformSubState must be after the reset. Both Downloading and
  // DownloadPending end as 5, while UploadSigning gets 12, so downloads and uploads fail
  // differently.
  const states = { Idle: 1, Downloading: 5, DownloadPause: 4, UploadSigning: 12, DownloadPending: 5 } as const;
  const rows = Object.keys(states).map((name) =>
    fileItem(name, {
      transformState: name === "Idle" ? 1 : 2,
      transformSubState: TransformSubState[name as keyof typeof states],
    }),
  );
  await save(...rows);
  await tables.transfers.fastResetAllFileItemTransiformSubState("test");
  const found = await tables.files.getSyncingFileItems("c");
  // The idle row was saved too, but is no transfer and must be missing from the list.
  const { Idle: _, ...expected } = states;
  expect(Object.fromEntries(found.map(({ name, transformSubState }) => [name, transformSubState]))).toEqual(expected);
});

test("a listed folder no longer counts as one to list", async () => {
  const folders = [fileItem("a/b/"), fileItem("a/")];
  await save(...folders, fileItem("a1/"));
  // The folder itself counts as inside, and comes before b although it was saved after it. The
  // neighbour a1 does not belong to it.
  expect(idsOf(await tables.files.getUnFetchDirInsideCertainFolder("a", 10))).toEqual(["a", "b"]);
  // Also sets listChildEver, and it is this that takes a out of both lists and makes hasFetched()
  // true below.
  await tables.files.fastUpdateDirRequestSeq(Object.assign(folders[1]!, { dirReqSequence: 4 }));
  expect(idsOf(await tables.files.getUnFetchDirInsideCertainFolder("a", 10))).toEqual(["b"]);
  expect(idsOf(await tables.files.getNeedPreLoadDirsByRoomId("s", 1))).toEqual(["a1"]);
  expect((await tables.files.getFileItemById(folders[1]!.local_id!))?.hasFetched()).toBe(true);
});

test("a batch that can't be stored whole fails its caller and leaves nothing", async () => {
  // SQLite refuses text as an integer key with a datatype mismatch. The first row is sound, so the
  // empty list below shows that the batch was undone as a whole.
  await expect(save(fileItem("x"), fileItem("y", { local_id: "no number" as unknown as number }))).rejects.toThrow("datatype");
  expect(await idsLeft()).toEqual([]);
});

test("what an earlier build has made of a store is put right: its slow index, and what it left of a drive folder that was away", async () => {
  const { files } = tables;
  const row = fileItem("a.txt", { diskPath: "a.txt", baseStoreId: "first" });
  await files.save(row, "test");
  await files.exchangeCopies("c", "own", "other");
  // The earlier build finds the folder again without the rows that were put by.
  await files.updateColumns(Object.assign(row, { baseStoreId: "second" }), ["diskPath", "baseStoreId"]);
  await tables.store.exec("CREATE INDEX File_copies on File(diskPath)");

  tables.store = await tables.openStore("first");
  expect(await tables.store.query("select name from sqlite_master where name='File_copies'", [])).toEqual([]);
  // The copies with the mark "own" are put by a second time, over what is left from the first. If
  // the older record won, the way back would bring baseStoreId "first".
  await files.exchangeCopies("c", "own", "other");
  await files.exchangeCopies("c", "other", "own");
  expect(await files.getFileItemByRemoteFileId("a.txt")).toMatchObject({ baseStoreId: "second", diskPath: "a.txt" });
});

// Indexes

test("no query on files reads the whole table", async () => {
  const { files } = tables;
  const folder = fileItem("a/");
  await save(folder);
  // Bound before the methods are replaced, so that asking for plans doesn't add to the recorded
  // statements.
  const explain = tables.store.query.bind(tables.store);
  const statements: Array<[string, readonly unknown[]]> = [];
  for (const name of ["query", "queryOne", "update", "delete"] as const) {
    const run = tables.store[name].bind(tables.store) as (sql: string, params: []) => Promise<never>;
    // Records and then really runs the statement, because some methods only send their next one
    // depending on what the last returned.
    tables.store[name] = (sql, params) => {
      statements.push([sql, params ?? []]);
      return run(sql, params as []);
    };
  }
  for (const sort of Object.values(FILELIST_SORTTYPE)) await files.listFileRemoteIdByParentIdAndCondition("s", sort, true);
  await Promise.all([
    files.getFileItemById([1]),
    files.getFileItemByRemoteFileIds(["a"]),
    files.getFileItemByRemoteFileId("a"),
    files.getEverExistFileItemByRemoteFileId("a"),
    files.getFileByLocalPath(join(tables.member.driveRoot, folder.drivePath)),
    files.listFileByParentId("s"),
    files.listFileByParentIdAndPageOffset("s", "s", 0, 10),
    files.hasRepeatedUploadingFile(["p"], "s", "s"),
    files.getAllUploadFailFileItemsByFolderId("s"),
    files.getAllChildrenUnderCertainFolder(folder),
    files.getCountOfNotUpToDateFilesUnderCertainFolder(folder),
    files.getCountOfNeverListChildDirUnderCertainFolder(folder),
    files.getCountOfSyncingFilesUnderCertainFolder(folder),
    files.getUnFetchDirInsideCertainFolder("a", 1),
    files.getFilesInsideCertainFolderRecursively(folder),
    files.getUnDownloadFilesInsideCertainFolderRecursively(folder),
    files.listFileItemBySpaceId("s"),
    files.getAllUploadingFileItemsByRoomId("s"),
    files.getNeedPreLoadDirsByRoomId("s", 1),
    files.hasUploadedFile("s"),
    files.getSyncingFileItems("c"),
    files.listStarFiles("c", FILELIST_SORTTYPE.NAME, true),
    files.getFileItemByDiskPath("s", "a"),
    files.getMisplacedFileItems("s"),
    files.packCopies("s"),
    files.packCopies("s", "a"),
    files.getKeptFolderIds("s"),
    files.hasKeptFiles("s"),
    files.moveDiskPath(Object.assign(fileItem("b/"), { diskPath: "b" }), "c"),
    files.describeSubtree(folder),
    files.isSpaceOutOfStep("s"),
    files.getAllParentToRoomRoot(["a"]),
    files.updateFileSyncFlag(folder, 1),
    tables.transfers.fastResetAllFileItemTransiformSubState("test"),
    files.renameFileOrFolder("a", folder),
    files.deleteByRoomId("s"),
    files.isBeingSent("/a"),
    files.getUploadsFrom("/a"),
    files.getUploadsByStoreId(["a"]),
    files.getArrivedUploads(),
    files.getOutOfDateFiles("s"),
    files.getOvertakenEdits("s"),
    files.getOvertakenUploads("s"),
  ]);
  await files.updateFileSyncFlag(folder, 1);
  await files.passOnSyncFlag(["a"]);
  // Without this the loop would pass even if nothing had been recorded.
  expect(statements.length).toBeGreaterThan(30);
  for (const [sql, params] of statements) {
    // SQLite only describes how it would run the statement; nothing is changed by asking.
    const plan = (await explain(`explain query plan ${sql}`, params as [])).map(({ detail }) => String(detail)).join("\n");
    // Reading through an ordinary index from end to end is let pass, while a bare scan of the
    // table, or one of a covering index, is not.
    expect(plan, sql).not.toMatch(/SCAN File(?! USING INDEX)/);
    // Stricter for this join: not even a scan through an index will do, as it would be repeated
    // for the folders found.
    if (sql.includes("from folder cross join File")) expect(plan, sql).not.toContain("SCAN File");
    // A statement is held to the first of these conditions that fits. The last is the broadest, so
    // the narrower ones have to be asked before it.
    if (sql.includes("diskPath<>relativePath")) expect(plan, sql).toContain("File_misplaced");
    // Asked again after each transfer, while all of a large space may be kept here, or hardly anything.
    else if (/and versionState=[45]/.test(sql)) expect(plan, sql).toContain("File_otherVersion");
    else if (sql.includes("uploadFileId<>store_id")) expect(plan, sql).toContain("File_uploadFileId");
    else if (/diskPath(<>''|=)/.test(sql) && sql.includes("space_id=?")) expect(plan, sql).toContain("File_copiesOfSpace");
    // The list of transfers may be long, and each new folder asks.
    if (sql.includes("uploadFilePath<>")) expect(plan, sql).toContain("File_uploadFilePath");
    // Not by the space, which may be ten times as large.
    if (sql.includes("father_id=?")) expect(plan, sql).toContain("File_children");
  }
});
