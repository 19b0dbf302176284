import { mkdirSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { TransformSubState, VersionAction, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_UserRoleInfo, Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { CorpItem } from "./CorpItem";
import { FileItem } from "./FileItem";
import { RecentFileItem } from "./RecentFileItem";
import { RoomItem } from "./RoomItem";
import { fileItem, openTestTables, type TestTables } from "./testTables";

let tables: TestTables;
beforeAll(async () => {
  tables = await openTestTables();
});
afterAll(() => tables.close());

const { Synced_UpToDate, Synced_OutOfDate, Not_Synced_Download } = VersionState;

const actions = [
  {
    name: "an action from this state",
    from: Synced_UpToDate,
    action: "UpToDate_trigger_OutOfDate",
    to: Synced_OutOfDate,
    isChanged: true,
  },
  {
    name: "an action from any state",
    from: Not_Synced_Download,
    action: "MayBeAnyState_trigger_NotSyncDownload",
    to: Not_Synced_Download,
    isChanged: true,
  },
  {
    name: "an action from another state",
    from: Synced_OutOfDate,
    action: "NotSyncDownload_trigger_UpToDate",
    to: Synced_OutOfDate,
    isChanged: false,
  },
] as const;
test.each(actions)("$name", ({ from, action, to, isChanged }) => {
  const item = fileItem("x", { versionState: from });
  item.performVersionAction(VersionAction[action]);
  expect([item.versionState, item.changedStates]).toEqual([to, isChanged ? ["versionState"] : []]);
});

const md5 = "ABCDEF";
const localFiles = [
  { name: "nothing has changed", row: {}, isChanged: false },
  { name: "only the size differs", row: { size: "9" }, isChanged: false },
  { name: "size and time differ", row: { size: "9", localBaseMTime: "5" }, isChanged: true },
  { name: "the time differs and the content doesn't", row: { localBaseMTime: "5", md5: "abcdef" }, isChanged: false },
  { name: "time and content differ", row: { localBaseMTime: "5", md5: "abcde0" }, isChanged: true },
  {
    name: "the time differs and the file can't be read",
    row: { localBaseMTime: "5", md5: "abcdef" },
    digest: false,
    isChanged: true,
  },
  { name: "the time was never noted", row: { localBaseMTime: "" }, isChanged: false },
  { name: "there is no file", row: { relativePath: "gone" }, isChanged: false },
];
test.each(localFiles)("a local change, when $name: $isChanged", async ({ row, digest = true, isChanged }) => {
  tables.checksum = digest ? { success: true, checksum: md5 } : { success: false };
  const item = fileItem("x", { size: "4", localBaseMTime: "1700000000000" });
  mkdirSync(dirname(item.localPath), { recursive: true });
  writeFileSync(item.localPath, "text");
  utimesSync(item.localPath, 1_700_000_000, 1_700_000_000);
  await tables.files.save(Object.assign(item, row), "test");
  expect(await item.hasLocalChange()).toBe(isChanged);
  // Equal content is not compared again.
  const noted = (await tables.files.getFileItemById(item.local_id!))?.localBaseMTime;
  expect(noted).toBe(row.md5 === "abcdef" && digest ? String(statSync(item.localPath).mtimeMs) : item.localBaseMTime);
});

test("a server record fills a row digit for digit and leaves what it doesn't tell", async () => {
  const id = "9007199254740993123";
  const record = Vorlix_FileInfo.createFromBigIntSafeJsonObject(
    Vorlix_FileInfo.bigIntSafeJsonParse(
      `{"file_id":"f","name":"计划10.doc","size":${id},"encry_size":12,"file_type":20,"share_auth":{"owner":${id}},
        "doc_path_list":{"items":[{"pair_items":[{"id":"s","name":"S"}]}]}}`,
    ),
  );
  const item = Object.assign(new FileItem(), { width: 5, thumb_big: "t", corpName: "" });
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpId: "c", indexedDriveRoomName: "Plans(1)" });
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: "c", name: "A/B" }));
  await tables.rooms.save(room);
  item.fillValueFromMemoryModel(record);
  await item.fillRedundantFields("s", record);
  await tables.files.save(item, "test");
  const stored = (await tables.files.getFileItemByRemoteFileIds(["f"]))[0]!;
  expect(stored).toEqual(item);
  expect(stored).toMatchObject({
    size: id,
    encry_size: 12,
    width: 5,
    thumb_big: "t",
    corpName: "A_B",
    roomName: "Plans",
    newSortedFilename: "计划0000000000000000000a.doc",
    versionState: Synced_UpToDate, // an online document
  });
  expect(stored.doc_path_list?.items[0]?.pair_items[0]).toMatchObject({ id: "s", name: "S" });
  expect(stored.share_auth).toMatchObject({ owner: id });
});

test("a new upload stands in its folder under a name that the disk can hold, with no id of its own", async () => {
  const path = `${tables.folder}/a:b.txt`;
  writeFileSync(path, "12345");
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpName: "Acme", indexedDriveRoomName: "P" });
  const upload = await FileItem.createUploadFileItem(path, room, fileItem("a/"));
  expect(upload).toMatchObject({
    father_id: "a",
    relativePath: "a/a_b.txt",
    relativeIds: "a!",
    size: "5",
    uploadSize: "5",
    corpId: "c",
  });
  expect(upload).toMatchObject({ creater_vid: "7", creater_name: "Ann", roomName: "Plans", corpName: "Acme", versionState: 2 });
  expect(await FileItem.createUploadFileItem(path, room)).toMatchObject({
    father_id: "s",
    relativePath: "a_b.txt",
    relativeIds: "",
  });
});

test("a place that is not known is no path, least of all that of the folder above", () => {
  const rows = [fileItem("x", { relativePath: "" }), fileItem("x", { indexedDriveRoomName: "" }), new RoomItem(), new CorpItem()];
  expect(rows.map(({ localPath }) => localPath)).toEqual(["", "", "", ""]);
});

test("a row that is no longer synced forgets its local copy", () => {
  const item = fileItem("x", {
    statIno: "5",
    localBaseMTime: "5",
    versionState: Synced_UpToDate,
    transformSubState: TransformSubState.Downloading,
  });
  expect([item.isNeverSync(), item.hasEverExisted(), item.isSyncing]).toEqual([false, true, true]);
  item.resetUnSync();
  expect([item.isNeverSync(), item.hasEverExisted(), item.isSyncing]).toEqual([true, false, false]);
});

test("a role is read also from the quoted text of old rows; text that can't be read gives none", () => {
  const text = Vldiskfilecomm_UserRoleInfo.bigIntSafeJsonStringify(new Vldiskfilecomm_UserRoleInfo({ allow_operations: [28] }));
  const item = fileItem("x", { role_info_raw_json: `"${text}"` });
  expect([item.role_info?.allow_operations, item.canDownload()]).toEqual([[28], true]);
  item.role_info_raw_json = text.replace("28", "27");
  expect(item.canDownload()).toBe(false);
  item.role_info_raw_json = "{";
  expect(item.role_info).toBeNull();
});

const sizes = [
  { type: 1, file_cnt: "500", isBig: false },
  { type: 1, file_cnt: "501", isBig: true },
  { type: 5, file_cnt: "501", isBig: false },
  { type: 1, file_cnt: "", isBig: false },
];
test.each(sizes)("a space of type $type with $file_cnt entries is big: $isBig", ({ isBig, ...fields }) => {
  expect(Object.assign(new RoomItem(), fields).isBigDataRoom()).toBe(isBig);
});

test("the document spaces are those of the company that is signed in", async () => {
  const space = (space_id: string, corpId: string): RoomItem => Object.assign(new RoomItem(), { space_id, corpId, type: 6 });
  await tables.rooms.save([space("of another", "other"), space("own", "c")]);
  expect(await tables.rooms.getLettrioSpaceId()).toEqual(["own"]);
});

test("announcement folders are hidden and shown again", async () => {
  await tables.rooms.save(Object.assign(new RoomItem(), { space_id: "announced" }));
  const change = (id: string, type: string): Promise<void> =>
    tables.rooms.updateCurRoomHiddenAnnounceDirectoryIds("7", "announced", { id, type });
  await Promise.all(["a", "b", "a"].map((id) => change(id, "add")));
  await change("a", "remove");
  expect((await tables.rooms.getRoomByRoomId("announced"))?.hiddenAnnounceDirectoryIds).toBe("b");
});

test("recent files of one company, newest first, until their file is gone", async () => {
  const entry = (corpId: string, local_id: number): RecentFileItem =>
    RecentFileItem.setup(corpId, fileItem("x", { local_id, oper_time: local_id, oper_type: 9 }));
  await tables.recentFiles.addRecentFileItems([entry("c", 1), entry("c", 3), entry("other", 4), entry("c", 2)]);
  await tables.recentFiles.deleteByFileItemId([2, 4]);
  const found = await tables.recentFiles.getRecentFileItemByCorpId("c");
  expect(found.map(({ fileItemId, operateType }) => [fileItemId, operateType])).toEqual([
    [3, 9],
    [1, 9],
  ]);
});
