import { afterAll, beforeAll, expect, test } from "vitest";
import { Vldiskfilecomm_OpType as OpType, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { ListedFiles } from "@/node/service/recent/ListedFiles";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

let member: TestMember;
let spaceId: string;

beforeAll(async () => {
  member = await openTestMember();
  spaceId = await member.control.addSpace(member.colleague, "共享");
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
  expect(namesOf(listed).slice(0, 2).sort()).toEqual(["a.txt", "b"]);
  expect(listed.find(({ file_id }) => file_id === a)).toMatchObject({
    isRecentFile: true,
    recentOperateType: OpType.kOpDownload,
  });
  expect(await recent.getRecentFiles(corpId, true)).toEqual(listed);

  await control.renameFile(colleague, a, "later.txt");
  await recent.recordFileOpenOpToRecent(a);
  await recent.getRecentFiles(corpId, false);
  const again = await recent.getRecentFiles(corpId, true);
  expect(again.filter(({ file_id }) => file_id === a)).toMatchObject([{ recentOperateType: OpType.kOpOpen }]);
  // A new name is carried out on the disk by the listing of the space, which must still find the old one here.
  expect(await tables.files.getFileItemByRemoteFileId(a)).toMatchObject({ name: "a.txt", corpId, roomName: "共享" });

  await recent.deleteRecentFileItem([a]);
  for (const isLocal of [true, false]) expect(namesOf(await recent.getRecentFiles(corpId, isLocal))).not.toContain("a.txt");
});

test("a file that a list names twice is one file here", async () => {
  const { control, colleague, corpId, tables, lists } = member;
  const id = await control.addFile(colleague, spaceId, "twice.txt");
  const record = (await lists.request.fetchFileInfo(id))!;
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
  expect(byName.indexOf("9.txt")).toBeLessThan(byName.indexOf("10.txt"));
  await star(ids[0] ?? "", false);
  expect(namesOf(await stars.listStarFiles(corpId, false))).toEqual(listed.filter((name) => name !== "10.txt"));
});
