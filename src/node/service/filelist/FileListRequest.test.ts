/*
 * Checks that the member's stored rows match the server after lists are read, cut short, repeated
 * or refused. A colleague changes the space through `member.control`, the member's `lists.request`
 * fetches it, and the expectations read the rows back from `member.tables`. Since nothing tells
 * the rows of a change by itself here, a test must fetch between a change and its check. One
 * member serves the whole run, while each test works in a space of its own, so stored rows and
 * remembered refusals outlive a test.
 */
import { mkdtempSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { SyncFlag, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import { SearchFileListFetcher } from "@/node/service/search/SearchFileListFetcher";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
const { Synced_OutOfDate, Synced_UpToDate } = VersionState;
let member: TestMember;
let spaceId: string;

beforeAll(async () => void (member = await openTestMember()));
afterAll(() => member.close());
beforeEach(async () => {
  spaceId = await member.control.addSpace(member.colleague, "共享");
  // `fetch` looks the space up in the stored rooms and throws "there is no space" without a row,
  // so the rooms are read before a test begins.
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterEach(async () => {
  // Misbehaviour and page size belong to the shared member's server: a test that fails halfway
  // would otherwise pass them on to the next.
  await member.control.behave();
  await member.control.changeSettings({ largestPage: 0 });
});

/**
 * The top level of a space has the space's own id as its folder id. `more` is spread last, so it
 * can override what stands before it.
 */
const add = (name: string, folderId = spaceId, more = {}): Promise<string> =>
  member.control.addFile(member.colleague, spaceId, name, { folderId, ...more });
/**
 * An undefined `folderId` falls back to the default of `add`, which is the top of the space.
 */
const addFolder = (name: string, folderId?: string): Promise<string> => add(name, folderId, { kind });
const move = (id: string, folderId: string) => member.control.moveFile(member.colleague, id, spaceId, folderId);
/**
 * In a space listed folder by folder this reaches only the top level; deeper folders have to be
 * fetched by their own ids.
 */
const fetch = (refetch = false) => member.lists.request.fetch(spaceId, spaceId, refetch);
/**
 * The cast hides that the answer may be null, as it is for a deleted file.
 */
const row = async (id: string) => (await member.tables.files.getFileItemByRemoteFileId(id)) as FileItem;
const paths = async () =>
  (await member.tables.files.listFileItemBySpaceId(spaceId))
    .filter(({ file_status }) => file_status === 1)
    .map(({ relativePath }) => relativePath)
    .sort();
/** As if a copy of the file's present version lay on this machine. */
const keep = async (id: string) => {
  // The copy's base is the store id that the row has now, and its place on disk the present path,
  // so the file must have been listed before. Only the row changes; nothing is written to disk.
  const { store_id: baseStoreId, relativePath: diskPath, ...kept } = await row(id);
  Object.assign(kept, { baseStoreId, diskPath, statIno: "1-1", versionState: Synced_UpToDate });
  await member.tables.files.updateColumns(kept, ["baseStoreId", "diskPath", "statIno", "versionState"]);
};

/** Ordinary spaces are listed whole, big ones folder by folder. */
const listings = [
  { name: "whole", list: fetch },
  {
    name: "folder by folder",
    // One call gets only one level further than what is already stored, so tests call it twice.
    // With a/inner/2, the first call lists the top and then "a", which brings "inner"; the second
    // lists "inner", which brings "2".
    async list() {
      await member.tables.rooms.staticSetPageRequest(spaceId);
      await fetch();
      // The ids are read once, before the loop: folders that the loop itself brings in wait for
      // the next call.
      for (const { file_id } of await member.tables.files.listFileItemBySpaceId(spaceId)) {
        // Read anew, because listing an earlier folder may have moved or deleted this one. Without
        // a row both fields are undefined and the entry is skipped.
        const { relativePath, file_type } = (await row(file_id)) ?? {};
        if (relativePath && file_type === kind) await member.lists.request.fetch(spaceId, file_id);
      }
    },
  },
];

test.each(listings)("a space listed $name in pages of two ends as the server has it", async ({ list }) => {
  // With two records to a page, folders and their contents arrive on different pages, so paths
  // must come out right across page borders.
  await member.control.changeSettings({ largestPage: 2 });
  const [a, b] = [await addFolder("a"), await addFolder("b")];
  const inner = await addFolder("inner", a);
  const files = [await add("1", a), await add("2", inner), await add("3", b)] as const;
  await list();
  await list();
  expect(await paths()).toEqual(["a", "a/1", "a/inner", "a/inner/2", "b", "b/3"]);

  await move(inner, spaceId);
  // Turns the nesting round: a/inner becomes inner/a. A path worked out from only one of the two
  // moves would be wrong.
  await move(a, inner);
  for (const name of ["x", "y", "z"]) await add(name, b);
  await member.control.renameFile(member.colleague, files[0], "1 new");
  await member.control.removeFile(member.colleague, files[1]);
  // It comes with the last page: until then "a" and "inner" lie in each other.
  await member.control.renameFile(member.colleague, inner, "out");
  await list();
  await list();
  // "2" was deleted; "1 new" has its new name and also follows "a" into the former "inner", now
  // "out".
  expect(await paths()).toEqual(["b", "b/3", "b/x", "b/y", "b/z", "out", "out/a", "out/a/1 new"]);
});

test("a page that can't be stored is asked for again", async () => {
  await add("a");
  const store = await member.tables.files.getSqliteHelper();
  // The server answers normally, but storing its records fails, so the fetch breaks off between
  // the answer and the noting of how far the list was read.
  await store.exec("create trigger full before insert on File begin select raise(abort, 'full'); end;");
  await expect(fetch()).rejects.toThrow();
  await store.exec("drop trigger full");
  // The failed fetch never got to store a new `fetchSeq`, so this one asks from the same place and
  // is given "a" again.
  await fetch();
  expect(await paths()).toEqual(["a"]);
});

test("what can't be used of a list is left out, and hostile names get a place of their own", async () => {
  const names = ["..", "a/b", "", "a\nb", ".Nimbra"];
  for (const name of names) await member.control.setRawName(await add("x"), name);
  await fetch();
  const stored = await member.tables.files.listFileItemBySpaceId(spaceId);
  // The name stays exactly as the server gave it; only the path made from it differs.
  expect(stored.map(({ name }) => name).sort()).toEqual([...names].sort());
  const places = stored.map(({ relativePath }) => relativePath);
  expect(new Set(places).size).toBe(names.length);
  // Each place is a single, non-empty path segment: no slash, no line break, and not exactly ".",
  // ".." or ".Nimbra". Longer names that merely begin with these would pass.
  for (const place of places) expect(place).toMatch(/^(?!\.{1,2}$|\.Nimbra$)[^/\n]+$/);
});

test("what a list names twice is there once, as it was last", async () => {
  const [twice, gone] = [await add("twice.txt"), await add("gone")];
  const ids = [twice, gone, twice, gone];
  const records = await Promise.all(ids.map(async (id) => (await member.lists.request.fetchFileInfo(id))!));
  // `Promise.all` keeps the order of `ids`, so this is the later of the two records for "gone".
  // The earlier one still has it as existing, and the position in the list has to decide.
  Object.assign(records[3]!, { file_status: 2 });
  await member.lists.saver.saveUpdateFileInfoListInQueue(records, spaceId);
  expect(await paths()).toEqual(["twice.txt"]);
});

test("a refetch finds new versions, new places and deletions of kept files, and leaves transfers alone", async () => {
  const [a, b] = [await addFolder("a"), await addFolder("b")];
  const [edited, moved, gone, loading] = [await add("e", a), await add("m", a), await add("g", a), await add("l", a)];
  await fetch();
  // "loading" gets no copy: it stands for a file whose transfer is under way.
  for (const id of [edited, moved, gone]) await keep(id);
  const transfer = await row(loading);
  transfer.updateTransformStateAndTransformSubState(2, 3);
  await new TransferColumns(member.tables.files).fastUpdateFileItemState(transfer);

  await member.control.putVersion(member.colleague, edited, Buffer.from("new"));
  await move(moved, b);
  await member.control.removeFile(member.colleague, gone);
  await member.control.renameFile(member.colleague, loading, "l2");
  // The refetch reads on from the stored sequence first, which tells of the deletion, and then
  // once more from the start.
  await fetch(true);
  // The new content has three bytes, and sizes are stored as strings. The copy still lies at its
  // old path with the old base, hence out of date.
  expect(await row(edited)).toMatchObject({ versionState: Synced_OutOfDate, diskPath: "a/e", size: "3" });
  // A move changes `relativePath` alone. `diskPath` goes on naming where the copy really lies, and
  // the version is still the same.
  expect(await row(moved)).toMatchObject({ versionState: Synced_UpToDate, diskPath: "a/m", relativePath: "b/m" });
  // The list may change the name, but must not write back the transfer state that was stored in
  // between.
  expect(await row(loading)).toMatchObject({ name: "l2", transformSubState: 3 });
  expect(await row(gone)).toBeNull();
  // It stays until its copy has been seen to.
  expect(await member.tables.files.getEverExistFileItemByRemoteFileId(gone)).toMatchObject({ file_status: 2, diskPath: "a/g" });
});

test("an older answer that is saved later undoes nothing", async () => {
  const id = await add("old");
  const old = await member.lists.request.fetchFileInfo(id);
  await member.control.renameFile(member.colleague, id, "new");
  await fetch();
  // The record was fetched before the rename and is saved after it, so the order of saving alone
  // can't decide which one holds.
  await member.lists.saver.saveUpdateFileInfoListInQueue([old!], spaceId);
  expect((await row(id)).name).toBe("new");
});

test("in a space listed folder by folder, a deleted folder takes along what was kept from it, but not what has left it", async () => {
  await member.tables.rooms.staticSetPageRequest(spaceId);
  const [top, other] = [await addFolder("top"), await addFolder("other")];
  const inner = await addFolder("inner", top);
  const [gone, moved] = [await add("gone", inner), await add("moved", inner)];
  // Parents come first: "inner" is only known once "top" has been listed, and its two files once
  // "inner" has been.
  for (const id of [spaceId, top, inner]) await member.lists.request.fetch(spaceId, id);
  for (const id of [gone, moved]) await keep(id);
  await move(moved, other);
  await member.control.removeFile(member.colleague, top);
  const misdeed = { kind: "ret", ret: -1 } as const;
  // Only questions about single files fail. The folder lists still work, so the deletion of "top"
  // is learned, but not what became of the files kept below it.
  await member.control.misbehave({ peer: "drive", name: "disk/newfilemgr", func: Func.kGetFileInfo, misdeed });
  // "inner" is gone and so is "top", so `listAbove` climbs to the space. There `settleDeleted`
  // fails on the -1, which is only logged, and the caller gets the first error.
  await expect(member.lists.request.fetch(spaceId, inner)).rejects.toMatchObject({ ret: DriveResult.noSuchFile });
  await member.control.behave(); // what was cut short goes on
  // The space's sequence is stored only after `settleDeleted`, so the same list tells of "top"
  // again and the files are asked for anew. "moved" is then found in "other".
  await member.lists.request.fetch(spaceId, spaceId);
  expect(await paths()).toEqual(["other", "other/moved"]);
  expect(await member.tables.files.getEverExistFileItemByRemoteFileId(gone)).toMatchObject({ file_status: 2 });
});

test("all below a folder is listed; what the server refuses is left out and does not come first for ever", async () => {
  await member.tables.rooms.staticSetPageRequest(spaceId);
  const top = await addFolder("top");
  const [shut, open] = [await addFolder("shut", top), await addFolder("open", top)];
  // The inner call runs first, which gives top/open/deeper/deep.
  await addFolder("deep", await addFolder("deeper", open));
  await fetch();
  await member.lists.request.fetch(spaceId, top);
  const misdeed = { kind: "ret", ret: DriveResult.notAllowed } as const;
  await member.control.misbehave({ peer: "drive", name: "disk/newfilemgr", func: Func.kGetFileListWithDir, misdeed });
  // The refusal puts "shut" into the `refused` set, which lasts beyond this call.
  await expect(member.lists.request.fetch(spaceId, shut)).rejects.toMatchObject({ ret: DriveResult.notAllowed });
  await member.control.behave();
  // "top" itself was listed, so the loop goes straight to what lies below: "open", then "deeper",
  // then "deep". "shut" is passed over although the server would answer for it by now.
  await member.lists.request.fetchDirRecursively((await row(top)).local_id!);
  const unlisted = await member.tables.files.getNeedPreLoadDirsByRoomId(spaceId, 9);
  expect(unlisted.map(({ file_id }) => file_id)).toEqual([shut]);
  // "shut" is still unlisted in the store, but whoever looks for the next folder must not be given
  // it over and over.
  expect(await member.lists.request.findUnlistedDir(spaceId)).toBeUndefined();
});

test("what was deleted before the first list is not shown, though something else has named it", async () => {
  const [gone] = [await add("gone"), await add("left")];
  // Stores a row before any list was read, so the first list has to account for a file that it
  // does not name.
  await member.FileListFetcher.updateFileInfoFromServer(gone);
  await member.control.removeFile(member.colleague, gone);
  // A list from the start says nothing of deletions. The row stays in `unnamed`, is asked for by
  // itself, and is then stored as deleted.
  await fetch();
  expect(await paths()).toEqual(["left"]);
});

test("a folder that holds nothing but documents is up to date from the first list on", async () => {
  const top = await addFolder("top");
  await add("sheet", top, { kind: Vldiskfilecomm_EntryType.kEntryExcelV2 });
  await fetch();
  // The folder's state may be settled only after the fetch has resolved, hence the polling.
  await expect.poll(async () => (await row(top)).versionState).toBe(Synced_UpToDate);
});

test.each(listings)(
  "a folder of a space listed $name is saved, and then kept, with what was added since it was listed",
  async ({ list }) => {
    const top = await addFolder("top");
    const inner = await addFolder("inner", top);
    await list();
    await list();
    const put = (name: string, folderId: string) =>
      member.control.putFile(member.colleague, spaceId, name, Buffer.from(name), { folderId });
    // Put after the folders were listed: the stored rows know nothing of these files, so saving
    // has to ask for the folders again.
    await Promise.all([put("new", top), put("deep", inner)]);
    const target = mkdtempSync(join(member.folder, "../../to-"));
    await member.MissionManager.saveAs(top, target);
    // Throws until the folder exists; `expect.poll` takes that as one more failed try.
    const saved = () => readdirSync(join(target, "top"), { recursive: true }).map(String).sort();
    await expect.poll(saved).toEqual(["inner", join("inner", "deep"), "new"]);

    await put("newer", inner);
    // Goes by the key of the row, not by the server's file id as `saveAs` does.
    await member.MissionManager.downloadDir((await row(top)).local_id!);
    const kept = async () => (await member.tables.files.getKnownCopies(spaceId)).map(({ diskPath }) => diskPath);
    await expect.poll(kept).toEqual(expect.arrayContaining(["top/inner/newer", "top/inner/deep", "top/new"]));
  },
);

test.each(listings)(
  "a folder of a space listed $name is taken as it is stored while the server can't be reached",
  async ({ list }) => {
    const top = await addFolder("top");
    await addFolder("inner", top);
    await list();
    await list();
    await member.control.misbehave({ peer: "drive", misdeed: { kind: "cut" } });
    // Passes by not throwing. Both folders must have been listed before: a folder without a stored
    // list would be asked for and fail on the cut connection.
    await member.lists.request.fetchDirRecursively((await row(top)).local_id!, true);
  },
);

test.each(listings)(
  "a folder of a space listed $name is saved whole though it has just been moved, and not once it is deleted",
  async ({ list }) => {
    const [top, above] = [await addFolder("top"), await addFolder("above")];
    await list();
    await list();
    // Neither this folder, the files nor the move below is known to the stored rows when the
    // saving starts.
    const inner = await addFolder("inner", top);
    for (const folderId of [top, inner])
      await member.control.putFile(member.colleague, spaceId, "new", Buffer.from("new"), { folderId });
    await move(top, above);
    const target = mkdtempSync(join(member.folder, "../../to-"));
    await member.MissionManager.saveAs(top, target);
    const saved = () => readdirSync(target, { recursive: true }).map(String).sort();
    await expect.poll(saved).toEqual(["top", "top/inner", "top/inner/new", "top/new"]);

    await member.control.removeFile(member.colleague, top);
    await expect(member.MissionManager.saveAs(top, target)).rejects.toThrow();
    // The refused second saving has left nothing beside the first.
    expect(readdirSync(target)).toEqual(["top"]);
  },
);

test("nothing can be found of a space that the member loses while it is listed", async () => {
  await add("secret");
  member.beforeAnswer = async ({ func, space_id }) => {
    if (space_id !== spaceId || Number(func) !== Func.kGetFileListWithSpace) return;
    // Taken off before anything else is asked, so it acts once and the requests made below don't
    // set it off again.
    member.beforeAnswer = async () => {};
    await member.control.shareSpace(member.colleague, spaceId, member.vid, Vldiskfilecomm_AuthType.kNoAuth);
    // Drops the space on the member's side while the answer to its list is still pending. Rows
    // saved from that answer would otherwise stay findable.
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  };
  await expect(fetch()).rejects.toMatchObject({ ret: DriveResult.noSuchSpace });
  const search = new SearchFileListFetcher(member.signIn);
  expect((await search.searchFilesByFilename({ text: "secret" })).totalCount).toBe(0);
});

test("what is added below a kept folder or moved there is kept, in whatever order it is listed", async () => {
  const [top, moved] = [await addFolder("top"), await add("moved")];
  await fetch();
  await member.tables.files.updateFileSyncFlag(await row(top), SyncFlag.Sync);
  await member.control.changeSettings({ largestPage: 1 });
  const inner = await addFolder("inner", top);
  const file = await add("file", inner);
  // The rename moves "inner" behind "file" in the list. With one record to a page, the file
  // arrives before the folder through which it inherits the flag.
  await member.control.renameFile(member.colleague, inner, "later");
  await move(moved, inner);
  await fetch();
  // Only "top" was flagged; the others must get the flag through "inner", including "moved", which
  // was stored without it.
  for (const id of [inner, file, moved]) expect((await row(id)).syncFlag).toBe(SyncFlag.Sync);
});

test("files that only a list over all spaces has named get their places though others can't be asked for", async () => {
  const { tables, lists, corpId } = member;
  const folderId = await addFolder("a");
  const places = { space_id: spaceId, father_id: folderId, corpId };
  const named = [
    { ...places, file_id: "1", space_id: "1", name: "of a space that the member has left" },
    { ...places, file_id: await add("x", folderId), name: "x" },
  ].map((fields) => Object.assign(new FileItem(), fields));
  await tables.files.save(named, "test");
  // Space "1" has no row, so looking it up fails. That failure is set aside, the other space is
  // listed, and the rows come back in the order given.
  expect((await lists.request.findPlaces(named)).map(({ relativePath }) => relativePath)).toEqual(["", "a/x"]);
  // With no row left that got a place, the failure set aside is thrown after all.
  await expect(lists.request.findPlaces(named.slice(0, 1))).rejects.toThrow("there is no space");
});
