/*
 * Runs the folder lists of one signed-in test member against a server that the tests steer through
 * control, and checks the answers, the stored rows, what the pages are told and the copies on
 * disk. The member and the space 共享 are opened once and shared, so folders and rows pile up from
 * test to test, and the first test has to find nothing listed yet. A colleague makes the changes,
 * and a later list brings them over. Tests that need a space in another state add their own.
 * Whoever makes the server misbehave ends that with behave, so that later lists don't meet the
 * same failure.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { FolderListing } from "@/common/contract/fileListFetcher";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import { Vldiskfilecomm_AuthType as AuthType } from "@/common/wire/spaces";
import { SearchFileListFetcher } from "@/node/service/search/SearchFileListFetcher";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";
import { waitingTimes } from "@/node/lib/waitingTimes";

/**
 * Passed as `{ kind }` this makes the new entry a folder; entries added without it serve as plain
 * files here.
 */
const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
let member: TestMember;
let spaceId: string;

beforeAll(async () => {
  // Three waiting times are cut to milliseconds, so that background work comes round while the
  // polls below are still waiting.
  member = await openTestMember({ times: { ...waitingTimes, stateRefreshMs: 20, preloadEveryMs: 20, preloadAfterMs: 60 } });
  spaceId = await member.control.addSpace(member.colleague, "共享");
  // A list of a space without a stored room ends with noSuchSpace before the server is asked for
  // files, so the rooms are taken over first. Tests that add a space repeat this call.
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(() => member.close());

const namesOf = (listing: FolderListing | undefined): string[] => listing?.fileList.map(({ name }) => name) ?? [];
/**
 * Without arguments this lists the top of the shared space, whose folder id is the space's own id,
 * and asks the server first. With `isLocal` it shows what the store holds at that moment, which is
 * how the tests look at the state before a request.
 */
const list = (folderId = spaceId, isLocal = false) => member.FileListFetcher.listFileInDirByOrderType(spaceId, folderId, isLocal);

test("a folder is listed at once as it was, and then as the server has it", async () => {
  const { control, colleague } = member;
  const folder = await control.addFile(colleague, spaceId, "计划", { kind });
  const file = await control.addFile(colleague, spaceId, "10.txt", { folderId: folder });
  await control.addFile(colleague, spaceId, "9.txt", { folderId: folder });
  // Nothing has been listed so far, so the store has no rows although the server already has three
  // entries.
  expect(namesOf(await list(spaceId, true))).toEqual([]);
  expect(namesOf(await list())).toEqual(["计划"]);
  // The folder itself was never asked for: this small space is fetched as a whole, so listing its
  // top has brought the children too. 9 stands before 10 because names are ordered by the number
  // in them, not character by character.
  expect(await list(folder, true)).toMatchObject({
    ret: 0,
    fileList: [{ name: "9.txt" }, { name: "10.txt" }],
    parentSegments: [
      { name: "共享", folderid: spaceId },
      { name: "计划", folderid: folder },
    ],
  });

  await control.renameFile(colleague, file, "b");
  // The inner list already stores the new name "b" and puts 9.txt first, so 9.txt is what gets
  // removed. Its removal comes after that list, which is why the local read below still shows both
  // names and the next request only "b".
  await control.removeFile(colleague, (await list(folder))?.fileList[0]?.file_id ?? "");
  expect(namesOf(await list(folder, true))).toEqual(["9.txt", "b"]);
  expect(namesOf(await list(folder))).toEqual(["b"]);

  // When the server refuses, the rows still come from the store and `ret` carries the server's own
  // code, so a page can show the old list and say why it is old.
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
  const stale = await list(folder);
  await control.behave();
  expect([namesOf(stale), stale?.ret]).toEqual([["b"], DriveResult.notAllowed]);
  // Fetching the whole space succeeds without the folder. The code comes from the check afterwards
  // that finds no row for it.
  await control.removeFile(colleague, folder);
  expect(await list(folder)).toMatchObject({ ret: DriveResult.noSuchFile, fileList: [] });
});

test("pages hear which folders have changed and which have moved, once the store has it", async () => {
  const { control, colleague, signIn } = member;
  const [from, to, moving] = [
    await control.addFile(colleague, spaceId, "from", { kind }),
    await control.addFile(colleague, spaceId, "to", { kind }),
    await control.addFile(colleague, spaceId, "moving", { kind }),
  ];
  const inside = await control.addFile(colleague, spaceId, "old name", { folderId: from });
  await control.moveFile(colleague, moving, spaceId, from);
  await list();
  // Gathers the ids out of all messages told so far, repeats included, and sorts them so that the
  // order of arrival doesn't matter.
  const changes = (name: "folderIds" | "movedIds") =>
    signIn.told.flatMap((one) => (one.type === "folders_changed" ? one.data[name] : [])).toSorted();
  // Messages come some time after the list. The one about the first listing has to be in before
  // the array is emptied, else it would be counted among the changes below.
  await expect.poll(() => changes("folderIds")).toContain(from);

  // Empties the array in place, since the member goes on writing to the same one.
  signIn.told.splice(0);
  await control.renameFile(colleague, inside, "new name");
  await list();
  await control.moveFile(colleague, moving, spaceId, to);
  await list();
  await list();
  // The rename touches `from`, the move touches both the old and the new parent. So `from` is told
  // twice, and the set takes out the repeat.
  await expect.poll(() => [...new Set(changes("folderIds"))]).toEqual([from, to].toSorted());
  // Compared without a set: the folder is named once, so the last list, which found nothing new,
  // told nothing. The renamed entry is missing because it is no folder.
  expect(changes("movedIds")).toEqual([moving]);
});

test("a folder whose list was cut off is not taken for whole, though other lists have named a file of it", async () => {
  const { control, colleague, tables } = member;
  const fresh = await control.addSpace(colleague, "新");
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  const known = await control.addFile(colleague, fresh, "1.txt");
  await control.addFile(colleague, fresh, "2.txt");
  // Stores the row of 1.txt by itself, without any list of the space. A folder with a row in it
  // must not pass for a listed one on that account.
  await member.FileListFetcher.updateFileInfoFromServer(known);
  const read = (folderId = fresh) => member.FileListFetcher.listFileInDirByOrderType(fresh, folderId, false);
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "cut" } });
  expect(await read()).toMatchObject({ isWhole: false, fileList: [{ name: "1.txt" }] });
  await control.behave();
  expect(await read()).toMatchObject({ isWhole: true, ret: 0, fileList: [{}, {}] });

  // From here on the space is asked for folder by folder. Its top still goes by the mark of the
  // whole space, which the complete list above has set, so a list that is cut off now doesn't take
  // `isWhole` back.
  await tables.rooms.staticSetPageRequest(fresh);
  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "cut" } });
  expect(await read(), "it was listed as a whole before").toMatchObject({ isWhole: true });
  await control.behave();
});

test("after a change the list reaches down to the file in question", async () => {
  const { control, colleague, FileListFetcher: fetcher } = member;
  const folder = await control.addFile(colleague, spaceId, "many", { kind });
  const ids = [];
  for (const name of ["a", "b", "c", "d"]) ids.push(await control.addFile(colleague, spaceId, name, { folderId: folder }));
  // Gives the number of rows answered, which is the greater of what the page had loaded and the
  // place of the file counted from 1.
  const reach = async (loadedSize: number, fileId?: string) =>
    (await fetcher.listFileInDirByOrderTypeAfterFileChange(spaceId, folder, false, 1, true, loadedSize, fileId))?.fileList.length;
  // In turn: c is third, so 3 beats the 1 loaded; a is first, so the 2 loaded stay; no file leaves
  // 2; an id that isn't in the folder counts as no file, and with 0 loaded nothing is left.
  expect([await reach(1, ids[2]), await reach(2, ids[0]), await reach(2), await reach(0, "unknown")]).toEqual([3, 2, 2, 0]);
  // Descending gives d, c, b, a; offset 1 skips d and a page of 2 takes c and b. In the next call
  // the sort type 99 is unknown and gives an empty list instead of an error.
  expect(namesOf(await fetcher.listFileInDirByOrderType(spaceId, folder, true, 1, 2, 1, false))).toEqual(["c", "b"]);
  expect(namesOf(await fetcher.listFileInDirByOrderType(spaceId, folder, true, 0, 0, 99))).toEqual([]);

  await control.removeFile(colleague, ids[0]!);
  await list(folder);
  // An id that only begins like the folder's is another folder.
  expect(await fetcher.checkFilesRemovedInDir([ids[0]!, ids[1]!], folder.slice(0, -1))).toEqual([ids[0]]);
  // The first id has no row any more and counts as removed wherever it lay; the other three still
  // have rows that lie below the folder.
  expect(await fetcher.checkFilesRemovedInDir(ids, folder)).toEqual(ids);
});

test("a space that has grown big is listed folder by folder from then on, and ahead of the member", async () => {
  const { control, colleague, tables, corpId } = member;
  const big = await control.addSpace(colleague, "大");
  await control.growFiles(big, 600);
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  await tables.corps.updateColumnsByCorpId(corpId, { focusRoomId: big });
  const listing = await member.FileListFetcher.listFileInDirByOrderType(big, big, false);
  // `pageRequest` has turned true during this very call. Both entries at the top have
  // listChildEver 0, so their own lists are still to come.
  expect(listing).toMatchObject({ ret: 0, pageRequest: true, fileList: [{ listChildEver: 0 }, { listChildEver: 0 }] });
  // No test code opens the folders below. The poll waits until none is left to be listed ahead,
  // and then the store must hold as many rows as the colleague sees files.
  await expect.poll(() => tables.files.getNeedPreLoadDirsByRoomId(big, 1)).toEqual([]);
  expect((await tables.files.listFileItemBySpaceId(big)).length).toBe((await control.filesOf(colleague, big)).length);
});

test("whoever opens a folder at the same time shares one request; a notice during one begins another", async () => {
  const { control, colleague, FileListFetcher: fetcher } = member;
  const countRequests = async () => (await control.requests({ peer: "drive", name: "disk/newfilemgr" })).length;
  await list();
  // Requests are counted as a difference, because those of the earlier tests are in the total as
  // well.
  const before = await countRequests();
  member.beforeAnswer = () => delay(500); // on a busy machine the first would be over before the second has begun
  await Promise.all([list(), list()]);
  expect((await countRequests()) - before).toBe(1);

  let notice: Promise<unknown> | undefined;
  member.beforeAnswer = async () => {
    // Takes itself out first, else the request that the notice begins would run this hook again
    // and add another file.
    member.beforeAnswer = async () => {};
    await control.addFile(colleague, spaceId, "during");
    // The last argument says that no member is waiting, which renews the fetch instead of joining
    // the one under way; joining could miss the file that was just added. The promise is kept and
    // awaited outside, so that the first answer isn't held up by the second request.
    notice = fetcher.listFilesInDir("", spaceId, spaceId, false, true, 0, 0, false);
  };
  await list();
  await notice;
  expect(namesOf(await list(spaceId, true))).toContain("during");
});

test("a kept folder gets what colleagues add; a copy that is missing is asked after and not forgotten", async () => {
  const { control, colleague, tables, folder: top } = member;
  const folder = await control.addFile(colleague, spaceId, "kept", { kind });
  const put = (name: string) => control.putFile(colleague, spaceId, name, Buffer.from(name), { folderId: folder });
  await put("first");
  await list();
  const row = (await tables.files.getFileItemByRemoteFileId(folder))!;
  await member.MissionManager.downloadDir(row.local_id!, {}, "Client");
  const second = await put("second");
  await list(folder);
  const path = join(top, row.indexedDriveRoomName, "kept", "second");
  await expect.poll(() => readFileSync(path, "utf8")).toBe("second");

  // The bytes may be on disk before the row says so. Removing the copy earlier would test an
  // unfinished download instead of a missing copy.
  await expect.poll(async () => (await tables.files.getFileItemByRemoteFileId(second))?.versionState).toBe(3);
  rmSync(path);
  await list(folder);
  // The next list leads to a comparison of the missing path, and the row keeps its state and its
  // `diskPath`, which is relative to the folder of the space.
  await expect.poll(() => member.compared).toContain(path);
  expect(await tables.files.getFileItemByRemoteFileId(second)).toMatchObject({
    versionState: 3,
    diskPath: join("kept", "second"),
  });
});

test("a kept folder whose rights can't be asked for keeps back no other one", async () => {
  const { control, colleague, tables, folder: top } = member;
  const ids = [];
  for (const name of ["closed", "open"]) ids.push(await control.addFile(colleague, spaceId, name, { kind }));
  await list();
  const rows = await tables.files.getFilesInOrder(ids);
  for (const { local_id } of rows) await member.MissionManager.downloadDir(local_id!, {}, "Client");
  // getFilesInOrder keeps the order of the ids, so the first row is "closed". With no stored
  // operation and the server refusing to tell the rights, that folder is stuck, and "open" must
  // get its new file all the same.
  const closed = { local_id: rows[0]!.local_id!, role_info_raw_json: '{"allow_operations":[]}' };
  await tables.files.updateColumns(closed, ["role_info_raw_json"]);
  await control.misbehave({ peer: "drive", name: "disk/fileauth", misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
  for (const folderId of ids) await control.putFile(colleague, spaceId, "new", Buffer.from("new"), { folderId });
  await list();
  await expect.poll(() => existsSync(join(top, rows[0]!.indexedDriveRoomName, "open", "new"))).toBe(true);
  await control.behave();
});

test("a kept folder goes on when the member's right has come back, though lists never cease", async () => {
  const { control, colleague, vid, tables, folder: top } = member;
  const folder = await control.addFile(colleague, spaceId, "going on", { kind });
  await list();
  const row = (await tables.files.getFileItemByRemoteFileId(folder))!;
  await member.MissionManager.downloadDir(row.local_id!, {}, "Client");
  await control.shareSpace(colleague, spaceId, vid, AuthType.kPreviewOnly);
  // Asked between the two changes of right, so that the lesser one is met here before the full one
  // comes back.
  await member.FileAuthManager.getFileRoleInfo([folder]); // a window shows what the member may do
  await control.shareSpace(colleague, spaceId, vid, AuthType.kEdit);
  await control.putFile(colleague, spaceId, "new", Buffer.from("new"), { folderId: folder });
  const isThere = () => existsSync(join(top, row.indexedDriveRoomName, "going on", "new"));
  // Begins a list about every 10 ms without waiting for the last one, so there is hardly a quiet
  // moment in which the download could go on. It stops when the file is there, or after 1000
  // rounds.
  for (let lists = 0; lists < 1000 && !isThere(); lists++) {
    void list(folder);
    await delay(10);
  }
  expect(isThere()).toBe(true);
});

test("spaces that nobody has opened here are listed by and by, big ones with all their folders, and then searches find all", async () => {
  const { control, colleague, FileListFetcher } = member;
  const search = new SearchFileListFetcher(member.signIn);
  const [small, big] = [await control.addSpace(colleague, "nobody's"), await control.addSpace(colleague, "many")];
  await control.addFile(colleague, small, "hidden one");
  const folder = await control.addFile(colleague, big, "folder", { kind });
  await control.addFile(colleague, big, "hidden two", { folderId: folder });
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  // Makes the space count as big though it has two entries, so that "hidden two" is found only
  // after its folder has been listed as well.
  await member.tables.rooms.staticSetPageRequest(big);
  const find = async () => (await search.searchFilesByFilename({ text: "hidden" })).totalCount;
  // Asking hasListedAll also sets the listing ahead going again, so the poll below drives the work
  // that it waits for.
  expect([await find(), await FileListFetcher.hasListedAll()]).toEqual([0, false]);
  await expect.poll(() => FileListFetcher.hasListedAll()).toBe(true);
  expect(await find()).toBe(2);
});
