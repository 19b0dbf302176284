/*
 * Checks how a file's row relates to the file on disk and to the server's record of it. A
 * temporary set of tables and a disk that reads the member's drive root stand under all tests. The
 * first group puts a real file next to a row and asks LocalCopies whether somebody has changed the
 * file. The other two let FileItemBuilder fill rows, once from a server record and once from a
 * file about to go up, and compare the columns.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { FileUtils } from "@/node/service/disk/FileUtils";
import type { Checksum } from "@/node/service/disk/FsChecksum";
import { DriveTree } from "@/node/service/copies/DriveTree";
import { LocalCopies } from "@/node/service/copies/LocalCopies";
import { Stats } from "@/node/service/disk/Stats";

/**
 * Opened once for the whole file and closed at its end, so rows that one test saves are still in
 * the tables when the next one runs.
 */
let tables: TestTables;
let disk: FileUtils;
let builder: FileItemBuilder;
beforeAll(async () => {
  tables = await openTestTables();
  // The root is handed over as a function, so the disk asks the member for it instead of holding a
  // path of its own.
  disk = openTestDisk(() => tables.member.driveRoot);
  builder = new FileItemBuilder(tables.member, tables);
});
afterAll(() => tables.close());

const text = "1cb251ec0d568de6a929b520c4aed8d1"; // the digest of "text"
/**
 * Each `row` overrides columns of an item that otherwise matches the file exactly, so a case
 * differs from an unchanged file in just what it lists. `digest: false` makes the reading of the
 * content fail.
 */
const localFiles = [
  { name: "nothing has changed", row: {}, isChanged: false },
  {
    name: "the server has a newer version, and the copy is the one that came from there",
    row: { size: "9", md5: "f" },
    isChanged: false,
  },
  { name: "the size differs", row: { baseSize: "9" }, isChanged: true },
  { name: "the time differs and the content doesn't", row: { localBaseMTime: "5" }, isChanged: false },
  { name: "time and content differ", row: { localBaseMTime: "5", baseMD5: "abcde0" }, isChanged: true },
  { name: "another file of that size was renamed over it", row: { statIno: "1", baseMD5: "abcde0" }, isChanged: true },
  { name: "the time differs and the file can't be read", row: { localBaseMTime: "5" }, digest: false, isChanged: true },
  { name: "the time differs and nobody knows the digest", row: { localBaseMTime: "5", baseMD5: "" }, isChanged: true },
  { name: "there is no file", row: { diskPath: "gone" }, isChanged: false },
];
test.each(localFiles)("a local change, when $name: $isChanged", async ({ row, digest = true, isChanged }) => {
  // The digest comes back in upper case while the rows hold it in lower case, so the comparison
  // has to ignore case, or equal content would count as changed.
  const checksum = {
    md5: async (filePath: string) =>
      (digest ? { success: true, filePath, checksum: text.toUpperCase() } : { success: false, filePath }) as Checksum,
  };
  // A second disk over the same root, which differs from the shared one in its checksum reader.
  const reader = openTestDisk(() => tables.member.driveRoot, checksum);
  const item = fileItem("x", { diskPath: "x", size: "4", md5: text });
  const path = disk.copyPath(item);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "text");
  // Read after the write, so that the noted time and inode are those of the file as it now stands.
  const { statIno, mtimeMs } = await Stats.state(path);
  // `row` comes last so that its values win. With `diskPath: "gone"` the file written above stays
  // where it is and the item points to a place where there is none.
  Object.assign(item, { baseSize: "4", baseMD5: text, localBaseMTime: String(mtimeMs), statIno }, row);
  await tables.files.save(item, "test");
  const copies = new LocalCopies(reader, tables.files, new DriveTree(reader, tables.files), tables.member);
  expect(await copies.hasLocalChange(item)).toBe(isChanged);
  // Equal content is not compared again.
  const noted = (await tables.files.getFileItemById(item.local_id!))?.localBaseMTime;
  // With `localBaseMTime` "5" and equal content, the stored time must have moved on to the file's
  // own; with differing content it must still be "5". Rows that don't touch the column began with
  // the right time and must keep it.
  expect(noted === String(mtimeMs)).toBe(!("localBaseMTime" in row) || !isChanged);
});

test("a server record fills a row digit for digit and leaves what it doesn't tell", async () => {
  // Larger than 2^53, so a plain JSON.parse would round its last digits. It has to arrive in the
  // row as the same string of digits.
  const id = "9007199254740993123";
  const record = Vorlix_FileInfo.createFromBigIntSafeJsonObject(
    Vorlix_FileInfo.bigIntSafeJsonParse(
      `{"file_id":"f","name":"计划10.doc","size":${id},"encry_size":12,"file_type":20,"share_auth":{"owner":${id}},
        "doc_path_list":{"items":[{"pair_items":[{"id":"s","name":"S"}]}]}}`,
    ),
  );
  // `width` and `thumb_big` are missing from the record and must survive the filling.
  const item = Object.assign(new FileItem(), { width: 5, thumb_big: "t", corpName: "" });
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpId: "c", indexedDriveRoomName: "Plans(1)" });
  // The slash can't stand in a folder name, which is why the row is expected to say "A_B".
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: "c", name: "A/B" }));
  await tables.rooms.save(room);
  item.fillValueFromMemoryModel(record);
  await builder.fillRedundantFields(item, "s", record);
  await tables.files.save(item, "test");
  const stored = (await tables.files.getFileItemByRemoteFileIds(["f"]))[0]!;
  // What comes back from the store equals the item in memory, so no column is lost or changes its
  // type on the way.
  expect(stored).toEqual(item);
  // In `newSortedFilename` the 10 of "计划10.doc" has become a zero-padded `a`, one digit in a base
  // above ten. Padded numbers sort as text in the order of their values, so 2 comes before 10.
  expect(stored).toMatchObject({
    size: id,
    encry_size: 12,
    width: 5,
    thumb_big: "t",
    corpName: "A_B",
    roomName: "Plans",
    newSortedFilename: "计划0000000000000000000a.doc",
    versionState: VersionState.Synced_UpToDate, // an online document
  });
  // The nested messages are checked on the stored row, so they too have been through the database.
  expect(stored.doc_path_list?.items[0]?.pair_items[0]).toMatchObject({ id: "s", name: "S" });
  expect(stored.share_auth).toMatchObject({ owner: id });
});

test("a new upload stands in its folder under a name that the disk can hold, with no id of its own", async () => {
  const path = `${tables.folder}/a:b.txt`;
  writeFileSync(path, "12345");
  // The room is given no `corpId` here, yet the row is expected to have one.
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpName: "Acme", indexedDriveRoomName: "P" });
  // With a folder as the third argument, the upload's parent is that folder, and its path and
  // chain of ids begin with it. Five bytes on the disk become the string "5" in both size columns.
  const upload = await builder.createUploadFileItem(path, room, fileItem("a/"));
  expect(upload).toMatchObject({
    father_id: "a",
    relativePath: "a/a:b.txt",
    relativeIds: "a!",
    size: "5",
    uploadSize: "5",
    corpId: "c",
  });
  expect(upload).toMatchObject({ creater_vid: "7", creater_name: "Ann", roomName: "Plans", corpName: "Acme", versionState: 2 });
  // Without a folder the space itself is the parent: `father_id` is the space's id, the path is
  // the bare name and the chain of ids is empty.
  expect(await builder.createUploadFileItem(path, room)).toMatchObject({
    father_id: "s",
    relativePath: "a:b.txt",
    relativeIds: "",
  });
});
