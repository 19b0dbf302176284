import { afterAll, beforeAll, expect, test } from "vitest";
import type { FolderListing } from "@/common/contract/fileListFetcher";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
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

const namesOf = (listing: FolderListing | undefined): string[] => listing?.fileList.map(({ name }) => name) ?? [];
const list = (folderId = spaceId, isLocal = false) => member.FileListFetcher.listFileInDirByOrderType(spaceId, folderId, isLocal);

test("a folder is listed at once as it was, and then as the server has it", async () => {
  const { control, colleague } = member;
  const folder = await control.addFile(colleague, spaceId, "计划", { kind });
  const file = await control.addFile(colleague, spaceId, "10.txt", { folderId: folder });
  await control.addFile(colleague, spaceId, "9.txt", { folderId: folder });
  expect(namesOf(await list(spaceId, true))).toEqual([]);
  expect(namesOf(await list())).toEqual(["计划"]);
  expect(await list(folder, true)).toMatchObject({
    ret: 0,
    fileList: [{ name: "9.txt" }, { name: "10.txt" }],
    parentSegments: [
      { name: "共享", folderid: spaceId },
      { name: "计划", folderid: folder },
    ],
  });

  await control.renameFile(colleague, file, "b");
  await control.removeFile(colleague, (await list(folder))?.fileList[0]?.file_id ?? "");
  expect(namesOf(await list(folder, true))).toEqual(["9.txt", "b"]);
  expect(namesOf(await list(folder))).toEqual(["b"]);

  await control.misbehave({ peer: "drive", name: "disk/newfilemgr", misdeed: { kind: "ret", ret: DriveResult.notAllowed } });
  const stale = await list(folder);
  await control.behave();
  expect([namesOf(stale), stale?.ret]).toEqual([["b"], DriveResult.notAllowed]);
  await control.removeFile(colleague, folder);
  expect(await list(folder)).toMatchObject({ ret: DriveResult.noSuchFile, fileList: [] });
});
