/*
 * Tests what rows work out from their own columns, such as version states, paths, roles and sizes,
 * and what the controllers of spaces and recent files store and find. Rows are mostly made in
 * memory with a few fields set; the last three tests save theirs. They share one set of tables,
 * opened before the first test and closed after the last, so rows saved by one test are still
 * there for the next.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { TransformSubState, VersionAction, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_UserRoleInfo } from "@/node/model/logic_model/diskcomm";
import { CorpItem } from "./CorpItem";
import { RecentFileItem } from "./RecentFileItem";
import { RoomItem } from "./RoomItem";
import { fileItem, openTestTables, type TestTables } from "./tables.fixture";

let tables: TestTables;
beforeAll(async () => {
  tables = await openTestTables();
});
afterAll(() => tables.close());

const { Synced_UpToDate, Synced_OutOfDate, Not_Synced_Download } = VersionState;

/**
 * The third action starts from "not synced" and the row is out of date, so nothing may happen. The
 * second ends in the state that it began with and still counts as a change.
 */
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
  // `changedStates` has to tell an action that was refused from one that was carried out, which
  // the state alone can't do in the second case.
  expect([item.versionState, item.changedStates]).toEqual([to, isChanged ? ["versionState"] : []]);
});

test("a place that is not known is no path, least of all that of the folder above", () => {
  // The first row lacks its own path, the second the name of its space, and the new space and
  // company have nothing set. Each gives an empty text and not a shortened path.
  const rows = [fileItem("x", { relativePath: "" }), fileItem("x", { indexedDriveRoomName: "" }), new RoomItem(), new CorpItem()];
  expect(rows.map(({ drivePath }) => drivePath)).toEqual(["", "", "", ""]);
});

test("a row that is no longer synced forgets its local copy", () => {
  const item = fileItem("x", {
    statIno: "5",
    localBaseMTime: "5",
    versionState: Synced_UpToDate,
    transformSubState: TransformSubState.Downloading,
  });
  // The row is up to date and yet syncing, because a download is running. The reset has to undo
  // all three answers, the running transfer included.
  expect([item.isNeverSync(), item.hasEverExisted(), item.isSyncing]).toEqual([false, true, true]);
  item.resetUnSync();
  expect([item.isNeverSync(), item.hasEverExisted(), item.isSyncing]).toEqual([true, false, false]);
});

test("a role is read also from the quoted text of old rows; text that can't be read gives none", () => {
  const text = Vldiskfilecomm_UserRoleInfo.bigIntSafeJsonStringify(new Vldiskfilecomm_UserRoleInfo({ allow_operations: [28] }));
  // Quotation marks are put round the whole text, and those inside it are not escaped, so it is
  // not valid JSON until the outer pair is taken off.
  const item = fileItem("x", { role_info_raw_json: `"${text}"` });
  expect([item.role_info?.allow_operations, item.canDownload()]).toEqual([[28], true]);
  // A new text on the same row has to be parsed again; the record that was read from the old one
  // must not answer for it.
  item.role_info_raw_json = text.replace("28", "27");
  expect(item.canDownload()).toBe(false);
  // Broken JSON gives null and does not throw, so one bad row can't stop whoever reads it.
  item.role_info_raw_json = "{";
  expect(item.role_info).toBeNull();
});

/**
 * The limit lies between 500 and 501 entries. A space of type 5 is not big even above it, and an
 * empty count is not big either.
 */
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
  // Both spaces have the same type, so only the company can keep the first one out of the answer.
  const space = (space_id: string, corpId: string): RoomItem => Object.assign(new RoomItem(), { space_id, corpId, type: 6 });
  await tables.rooms.save([space("of another", "other"), space("own", "c")]);
  expect(await tables.rooms.getLettrioSpaceId()).toEqual(["own"]);
});

test("announcement folders are hidden and shown again", async () => {
  await tables.rooms.save(Object.assign(new RoomItem(), { space_id: "announced" }));
  const change = (id: string, type: string): Promise<void> =>
    tables.rooms.updateCurRoomHiddenAnnounceDirectoryIds("7", "announced", { id, type });
  // The three changes run at the same time on one row. If each read the list before another had
  // written it, an id would be lost; "a" is added twice and has to be gone after one removal.
  await Promise.all(["a", "b", "a"].map((id) => change(id, "add")));
  await change("a", "remove");
  expect((await tables.rooms.getRoomByRoomId("announced"))?.hiddenAnnounceDirectoryIds).toBe("b");
});

test("recent files of one company, newest first, until their file is gone", async () => {
  // The time is the same number as the id, so the expected order can be read from the ids: 3 is
  // newer than 1.
  const entry = (corpId: string, local_id: number): RecentFileItem =>
    RecentFileItem.setup(corpId, fileItem("x", { local_id, oper_time: local_id, oper_type: 9 }));
  await tables.recentFiles.addRecentFileItems([entry("c", 1), entry("c", 3), entry("other", 4), entry("c", 2)]);
  // Takes entry 2 from company "c" and entry 4 from the other one, by file and whatever the
  // company. Of the three entries of "c", 3 and 1 stay.
  await tables.recentFiles.deleteByFileItemId([2, 4]);
  const found = await tables.recentFiles.getRecentFileItemByCorpId("c");
  expect(found.map(({ fileItemId, operateType }) => [fileItemId, operateType])).toEqual([
    [3, 9],
    [1, 9],
  ]);
});
