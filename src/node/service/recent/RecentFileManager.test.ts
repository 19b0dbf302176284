import { mkdtempSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_OpType as OpType, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { ListedFiles } from "@/node/service/recent/ListedFiles";
import { openTestMember, type TestMember } from "@/node/service/room/member.fixture";

const { kEntryDir: kind } = Vldiskfilecomm_EntryType;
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

test.each(["whole", "folder by folder"])(
  "a file and a folder that only such a list has named come with their places, in a space listed %s",
  async (way) => {
    const { RecentFileManager: recent, StarFileListFetcher: stars, MissionManager: missions, control, corpId, tables } = member;
    const own = await control.addSpace(member.vid, `从未打开 ${way}`);
    const deep = await control.addFile(member.vid, own, "深", { kind });
    const starred = await control.addFile(member.vid, own, "更深", { kind, folderId: deep });
    const put = (name: string) => control.putFile(member.vid, own, name, Buffer.from(name), { folderId: starred });
    const [file] = [await put("a.txt"), await put("b.txt")];
    await member.RoomManager.getRoomListExceptTrashRoom({}, false);
    if (way !== "whole") await tables.rooms.staticSetPageRequest(own);
    await recent.recordFileOpenOpToRecent(file);
    await member.FileOperator.star(starred, corpId, true);

    const used = (await recent.getRecentFiles(corpId, false)).find(({ file_id }) => file_id === file)!;
    await missions.download([used], "Client");
    const copyOf = async (id: string) => (await tables.files.getFileItemByRemoteFileId(id))?.diskPath;
    await expect.poll(() => copyOf(file), { timeout: 10_000 }).toBe("深/更深/a.txt");

    const chosen = (await stars.listStarFiles(corpId, false)).find(({ file_id }) => file_id === starred)!;
    const target = mkdtempSync(join(member.folder, "../../to-"));
    await missions.saveAs(chosen.file_id, target);
    await expect.poll(() => readdirSync(join(target, "更深")).sort(), { timeout: 10_000 }).toEqual(["a.txt", "b.txt"]);
  },
);
