/*
 * Checks how rows of files are compared with the disk, filled from a server record and built for
 * an upload. The tests share one set of tables, one `FileUtils` and one builder, opened before the
 * first test and closed after the last, so rows that one test saves are still there for the next.
 * Most checks look at the finished row, and where saving matters the row is read back from the
 * tables.
 */
import { mkdirSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { FileItemBuilder } from "@/node/service/fs/FileItemBuilder";
import { FileUtils } from "@/node/service/fs/FileUtils";
import type { Checksum } from "@/node/service/fs/FsChecksum";
import { LocalCopies } from "@/node/service/fs/LocalCopies";
import { unbuilt } from "@/node/service/unbuilt";

let tables: TestTables;
let disk: FileUtils;
let builder: FileItemBuilder;
beforeAll(async () => {
  tables = await openTestTables();
  disk = new FileUtils(() => tables.member.driveRoot, { hideFile: () => {} }, unbuilt.driveWhiteList);
  builder = new FileItemBuilder(tables.member, tables);
});
afterAll(() => tables.close());

/**
 * The digest that the stub gives for whatever file it is asked about. It is in capitals while the
 * rows have small letters, so a match with "abcdef" also shows that case doesn't count.
 */
const md5 = "ABCDEF";
/**
 * `row` holds just what differs from the item made in the test, which fits the file on disk: 4
 * bytes, and a time of 1700000000000.
 */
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
  const checksum = {
    md5: async (filePath: string) =>
      (digest ? { success: true, filePath, checksum: md5 } : { success: false, filePath }) as Checksum,
  };
  const item = fileItem("x", { size: "4", localBaseMTime: "1700000000000" });
  // Taken before `row` is laid over the item. With `relativePath: "gone"` the file is still
  // written under the first path, so the changed row points to nothing.
  const path = disk.localPath(item);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "text");
  // Takes seconds: 1,700,000,000 here is the 1700000000000 milliseconds of the item.
  utimesSync(path, 1_700_000_000, 1_700_000_000);
  await tables.files.save(Object.assign(item, row), "test");
  expect(await new LocalCopies(disk, tables.files, checksum).hasLocalChange(item)).toBe(isChanged);
  // Equal content is not compared again.
  const noted = (await tables.files.getFileItemById(item.local_id!))?.localBaseMTime;
  // Just one case has both the digest "abcdef" and a readable file: there the noted time is to go
  // from "5" to the file's own. In the others it has to stay as the row had it.
  expect(noted).toBe(row.md5 === "abcdef" && digest ? String(statSync(path).mtimeMs) : item.localBaseMTime);
});

test("a server record fills a row digit for digit and leaves what it doesn't tell", async () => {
  // Far above 2 ** 53, up to which a number holds every integer. Read as a plain number it would
  // become 9007199254740993024, so it has to remain text all the way.
  const id = "9007199254740993123";
  const record = Vorlix_FileInfo.createFromBigIntSafeJsonObject(
    Vorlix_FileInfo.bigIntSafeJsonParse(
      `{"file_id":"f","name":"计划10.doc","size":${id},"encry_size":12,"file_type":20,"share_auth":{"owner":${id}},
        "doc_path_list":{"items":[{"pair_items":[{"id":"s","name":"S"}]}]}}`,
    ),
  );
  // The record says nothing of `width` and `thumb_big`, so both must outlast the filling. The
  // empty `corpName` is there to be filled.
  const item = Object.assign(new FileItem(), { width: 5, thumb_big: "t", corpName: "" });
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpId: "c", indexedDriveRoomName: "Plans(1)" });
  // The builder gets just the space's id and the record, so the room, and the company that its
  // `corpId` leads to, must be stored before it is called.
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: "c", name: "A/B" }));
  await tables.rooms.save(room);
  item.fillValueFromMemoryModel(record);
  await builder.fillRedundantFields(item, "s", record);
  await tables.files.save(item, "test");
  const stored = (await tables.files.getFileItemByRemoteFileIds(["f"]))[0]!;
  // Saving and reading back must lose nothing, nested objects included.
  expect(stored).toEqual(item);
  // The slash in "A/B" can't stand in a file name and becomes "_". In the sorted name 10 is the
  // hexadecimal "a" behind zeros: compared as text, a plain "10" would come before "9", while
  // padded numbers keep their order.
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
  expect(stored.doc_path_list?.items[0]?.pair_items[0]).toMatchObject({ id: "s", name: "S" });
  // The long id keeps its digits inside a nested object, too.
  expect(stored.share_auth).toMatchObject({ owner: id });
});

test("a new upload stands in its folder under a name that the disk can hold, with no id of its own", async () => {
  const path = `${tables.folder}/a:b.txt`;
  writeFileSync(path, "12345");
  // The room's two names differ, so that the check of `roomName` shows which one is used.
  const room = Object.assign(new RoomItem(), { space_id: "s", name: "Plans", corpName: "Acme", indexedDriveRoomName: "P" });
  const upload = await builder.createUploadFileItem(path, room, fileItem("a/"));
  // The colon is replaced in the row's path while the file on disk keeps its name. Both sizes are
  // the 5 bytes of "12345", as text.
  expect(upload).toMatchObject({
    father_id: "a",
    relativePath: "a/a_b.txt",
    relativeIds: "a!",
    size: "5",
    uploadSize: "5",
    corpId: "c",
  });
  expect(upload).toMatchObject({ creater_vid: "7", creater_name: "Ann", roomName: "Plans", corpName: "Acme", versionState: 2 });
  // Without a parent folder the space itself is the parent: its id becomes `father_id`, the path
  // is the bare name, and the chain of ids is empty.
  expect(await builder.createUploadFileItem(path, room)).toMatchObject({
    father_id: "s",
    relativePath: "a_b.txt",
    relativeIds: "",
  });
});
