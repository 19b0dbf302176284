/*
 * Runs the repairs of MissionRepair against test tables and checks the rows, the listings asked
 * for and the messages sent. The list calls are stubs that only note their arguments, so a changed
 * row is the work of the repair itself. Each test saves its rows first, calls the repair, then
 * reads the rows back.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { SyncFlag, TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { MissionRepair } from "@/node/service/transfer/MissionRepair";

let tables: TestTables;
let listed: string[][];
let repair: MissionRepair;

// The repair remembers in its instance what it has done and which folders it has listed, so each
// test needs a new one.
beforeEach(async () => {
  tables = await openTestTables();
  listed = [];
  // One function stands for both calls, so their order shows in a single list. Arguments become
  // strings: the flag true is noted as "true".
  const fetch = async (...place: unknown[]) => void listed.push(place.map(String));
  const lists = { fetch, followLoss: fetch };
  repair = new MissionRepair("c", tables, lists, (message) => tables.told.push(message));
});
afterEach(() => tables.close());

test("failed downloads of what the server never had become uploads, once", async () => {
  const failed = {
    transformState: TransformState.Downloading,
    transformSubState: TransformSubState.DownloadFail,
    transmitErrorCode: -50005,
  };
  // The store_id tells the two apart: with "1" the second row fails the repair's filter and stays
  // a failed download.
  const rows = [fileItem("own", failed), fileItem("theirs", { ...failed, store_id: "1" })];
  await tables.files.save(rows, "test");
  await repair.repair9007DownloadFail();
  const [own, theirs] = await tables.files.getFileItemById(rows.map(({ local_id }) => local_id!));
  const { UploadPending, DownloadFail } = TransformSubState;
  expect(own).toMatchObject({ transformState: TransformState.Uploading, transformSubState: UploadPending, transmitErrorCode: 0 });
  expect(theirs).toMatchObject({ transformSubState: DownloadFail, transmitErrorCode: -50005 });
});

test("finished copies leave the store, and each place is listed once", async () => {
  const space = { corpId: "c", name: "Space" };
  // Without pageRequest the space is the key of a place, with it the folder is.
  const rooms = [
    { ...space, space_id: "s", pageRequest: false },
    { ...space, space_id: "big", pageRequest: true },
  ];
  await tables.rooms.save(rooms.map((room) => Object.assign(new RoomItem(), room)));
  const copy = { isSaveAs: 1, file_status: 100, versionState: VersionState.Synced_UpToDate };
  const places = [
    ["s", "a"],
    ["s", "b"],
    ["big", "a"],
    ["big", "b"],
  ] as const;
  const rows = places.map(([space_id, folder]) => fileItem("x", { ...copy, space_id, father_id: `save_as_${folder}` }));
  const running = fileItem("y", { ...copy, versionState: VersionState.Not_Synced_Download });
  await tables.files.save([...rows, running], "test");
  await repair.deleteAllFinishedSaveAsFileItem();
  // Both rows of "s" share one key, and the later folder "b" replaces "a". The folders of "big"
  // have a key each. The mark save_as_ is cut off before listing.
  expect(listed).toEqual([
    ["s", "b", "true"],
    ["big", "a", "true"],
    ["big", "b", "true"],
  ]);
  const left = await tables.files.getFileItemById([...rows, running].map(({ local_id }) => local_id!));
  expect(left.map(({ name }) => name)).toEqual(["y"]);
});

test("a refused file stays known until its copy here is dealt with", async () => {
  await tables.files.save([fileItem("f/"), fileItem("f/gone"), fileItem("f/closed"), fileItem("f/moved")], "test");
  await repair.handleFileNotFound("gone");
  // No row has this id, so it ends before any listing or message.
  await repair.handleFileNotFound("unknown");
  await repair.handleFileNotPermission("closed");
  // All three lie in folder "f" of "s": the first call lists it and tells of "moved", the other
  // two return early.
  for (const id of ["moved", "moved", "closed"]) await repair.handleDirIsOutOfDate(id);
  expect(await tables.files.getEverExistFileItemByRemoteFileId("gone")).toMatchObject({ file_status: 2 });
  expect(await tables.files.getFileItemByRemoteFileId("closed")).toMatchObject({ syncFlag: SyncFlag.NotSync });
  expect(listed).toEqual([
    ["gone"], // it may only be closed to the member
    ["s", "f"],
  ]);
  const told = tables.told.filter(({ type }) => type !== "MSG_FILE_DIRECTORY_UPDATE");
  expect(told).toMatchObject([
    { type: "MSG_FILE_FILE_DELETE", data: ["gone"] },
    { type: "MSG_FILE_FILE_UPDATE", data: [{ file_id: "moved" }] },
  ]);
});
