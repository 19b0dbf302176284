/*
 * Runs the recent and starred lists against one test member, opened once and shared by the tests
 * below. The `control` side adds, renames and fills files as other members or the server would,
 * and the services then have to follow. Because rows and marks of earlier tests stay in the shared
 * store, the expectations look for their own files instead of comparing whole lists with fixed
 * ones. The last group builds its own spaces through `openUnlisted`, where files are known from
 * lists over all spaces, and checks that download, upload and saving still find the right place.
 */
import { mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_OpType as OpType, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { ListedFiles } from "@/node/service/recent/ListedFiles";
import { openTestMember, type TestMember } from "@/node/service/member.fixture";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
let member: TestMember;
let spaceId: string;

beforeAll(async () => {
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.colleague, "共享");
  // `keep` looks a record's space up in the local rooms table, so the rooms are listed after the
  // space was added; the first test expects the room's name in the row.
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
});
afterAll(() => member.close());

const namesOf = (files: ReadonlyArray<{ readonly name: string }>): string[] => files.map(({ name }) => name);

test("what the member has used last comes first, also without the server, and each file once", async () => {
  const { RecentFileManager: recent, control, colleague, corpId, tables } = member;
  const [a, b] = [await control.addFile(colleague, spaceId, "a.txt"), await control.addFile(colleague, spaceId, "b")];
  for (const [id, operation] of [
    [a, OpType.kOpDownload],
    [b, OpType.kOpOpen],
  ] as const)
    await recent.recordOperation(id, operation);
  const listed = await recent.getRecentFiles(corpId, false);
  // `recordOperation` takes the time in whole seconds, so both uses can bear the same one. Sorting
  // the first two names leaves their mutual order open.
  expect(namesOf(listed).slice(0, 2).sort()).toEqual(["a.txt", "b"]);
  expect(listed.find(({ file_id }) => file_id === a)).toMatchObject({
    isRecentFile: true,
    recentOperateType: OpType.kOpDownload,
  });
  // The call before has stored its entries, and this one reads them back without asking the
  // server.
  expect(await recent.getRecentFiles(corpId, true)).toEqual(listed);

  await control.renameFile(colleague, a, "later.txt");
  await recent.recordFileOpenOpToRecent(a);
  await recent.getRecentFiles(corpId, false);
  const again = await recent.getRecentFiles(corpId, true);
  // The pattern has one element, so a second entry for the same file would fail here as well as a
  // wrong operation.
  expect(again.filter(({ file_id }) => file_id === a)).toMatchObject([{ recentOperateType: OpType.kOpOpen }]);
  // A new name is carried out on the disk by the listing of the space, which must still find the old one here.
  expect(await tables.files.getFileItemByRemoteFileId(a)).toMatchObject({ name: "a.txt", corpId, roomName: "共享" });

  await recent.deleteRecentFileItem([a]);
  // The local list is read first: a fetch replaces the stored entries and would hide a deletion
  // that was missed here.
  for (const isLocal of [true, false]) expect(namesOf(await recent.getRecentFiles(corpId, isLocal))).not.toContain("a.txt");
});

test("a file that a list names twice is one file here", async () => {
  const { control, colleague, corpId, tables, lists } = member;
  const id = await control.addFile(colleague, spaceId, "twice.txt");
  const record = (await lists.request.fetchFileInfo(id))!;
  // The first pass puts the new row into the map of `keep`, the second finds it there, and one row
  // is saved.
  await new ListedFiles(tables, lists.builder).keep([record, record], corpId);
  expect(await tables.files.getFileItemByRemoteFileIds([id])).toHaveLength(1);
});

test("starred files follow the server, in the page's order", async () => {
  const { StarFileListFetcher: stars, control, colleague, corpId } = member;
  const ids = [];
  for (const name of ["10.txt", "9.txt"]) ids.push(await control.addFile(colleague, spaceId, name));
  const star = (file_id: string, isStarred: boolean) =>
    member.send("disk/newfilemgr", { func: Vorlix_NewFileMgrFunc.kFileStar, file_id, star: isStarred });
  for (const id of ids) await star(id, true);
  const listed = namesOf(await stars.listStarFiles(corpId, false));
  expect(listed).toEqual(expect.arrayContaining(["9.txt", "10.txt"]));
  const byName = namesOf(await stars.getStartFileItemsOrderByFileName(corpId, true));
  // Compared as plain text, "10.txt" would come first, since "1" sorts before "9"; the page's
  // order takes the numbers by value.
  expect(byName.indexOf("9.txt")).toBeLessThan(byName.indexOf("10.txt"));
  // The first id is that of "10.txt". What remains must keep the order of the former answer.
  await star(ids[0] ?? "", false);
  expect(namesOf(await stars.listStarFiles(corpId, false))).toEqual(listed.filter((name) => name !== "10.txt"));
});

/** A space that nobody has listed here; only lists over all spaces name a file and a folder in it. */
async function openUnlisted(way: string) {
  const { RecentFileManager: recent, StarFileListFetcher: stars, control, vid, corpId, tables } = member;
  const spaceId = await control.addSpace(vid, "从未打开");
  const top = await control.addFile(vid, spaceId, "深", { kind });
  const folder = await control.addFile(vid, spaceId, "更深", { kind, folderId: top });
  const put = (name: string) => control.putFile(vid, spaceId, name, Buffer.from(name), { folderId: folder });
  // The id of "b.txt" is dropped: no list is made to name that file, and the saving test checks
  // that it arrives all the same.
  const [file] = [await put("a.txt"), await put("b.txt")];
  await member.RoomManager.getRoomListExceptTrashRoom({}, false);
  if (way === "folder by folder") await tables.rooms.staticSetPageRequest(spaceId);
  // While the file has no row here, `recordOperation` just tells the server; the fetch after it
  // brings the row in.
  await recent.recordFileOpenOpToRecent(file);
  await recent.getRecentFiles(corpId, false);
  // Recent files name the file and starred ones its folder. The outermost folder is named by
  // neither, though the paths expected below begin with it.
  await member.FileOperator.star(folder, corpId, true);
  await stars.listStarFiles(corpId, false);
  return { spaceId, folder, file };
}

describe.each(["whole", "folder by folder"])("what only such lists have named, in a space listed %s,", (way) => {
  // Rows with an empty `diskPath` are left out, so a file that is merely known does not count as a
  // copy.
  const copiesIn = async (folder: string) =>
    (await member.tables.files.listFileByParentId(folder)).map(({ diskPath }) => diskPath).filter((path) => path !== "");

  test("comes down to its place, and takes uploads there", async () => {
    const { MissionManager: missions, FileOperationManager: operations, tables } = member;
    const first = await openUnlisted(way);
    await missions.download([(await tables.files.getFileItemByRemoteFileId(first.file))!], "Client");
    await expect.poll(() => copiesIn(first.folder)).toEqual(["深/更深/a.txt"]);

    // A fresh space for the upload: the download above has already worked in the first one.
    const { spaceId: place, folder } = await openUnlisted(way);
    const path = join(member.folder, "../../new.txt");
    writeFileSync(path, "new");
    await operations.upload([path], place, folder, "Client");
    await expect.poll(() => copiesIn(folder)).toEqual(["深/更深/new.txt"]);
  });

  test("comes though the server did not say at first where it belongs", async () => {
    const { lists, MissionManager: missions, tables } = member;
    const { file, folder } = await openUnlisted(way);
    // Set after the preparation, so that its listings cannot use up the one failure. Later calls
    // reach the real method again.
    vi.spyOn(lists.request, "findPlaces").mockRejectedValueOnce(new Error("no answer"));
    await missions.download([(await tables.files.getFileItemByRemoteFileId(file))!], "Client");
    await expect.poll(() => copiesIn(folder)).toEqual(["深/更深/a.txt"]);
  });

  test("is saved elsewhere with all that is in it", async () => {
    const { folder } = await openUnlisted(way);
    const target = mkdtempSync(join(member.folder, "../../to-"));
    await member.MissionManager.saveAs(folder, target);
    await expect.poll(() => readdirSync(join(target, "更深")).sort()).toEqual(["a.txt", "b.txt"]);
  });
});
