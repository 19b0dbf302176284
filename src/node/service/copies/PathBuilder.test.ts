/*
 * Checks how rows get their places, by running the path builder against test tables and a test
 * disk that are set up anew before each test. A test usually stores rows without a place, has them
 * placed, then reads the tables back, so that it sees what was saved and not just what changed in
 * memory. The later tests go on to the disk, where folders are made and files already lying there
 * are matched to rows. The last one turns to `PathRepair` and the company folder's name kept in a
 * row.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { VersionState } from "@/common/constants/fileItem";
import { CorpItem } from "@/node/model/db_model/user_domain_model/CorpItem";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { fileItem, openTestTables, type TestTables } from "@/node/model/db_model/user_domain_model/tables.fixture";
import { createLocalFiles, type LocalFiles } from "@/node/service/copies/createLocalFiles";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { PathRepair } from "@/node/service/copies/PathRepair";

let tables: TestTables;
let local: LocalFiles;

beforeEach(async () => {
  tables = await openTestTables();
  const disk = openTestDisk(() => tables.member.driveRoot);
  // `told` gathers the broadcast messages, so that a test can count them.
  local = createLocalFiles({ tables, nickname: "Ann" }, disk, (message) => tables.told.push(message));
});
afterEach(() => tables.close());

/** As a listing brings it: without a place. */
const listed = (path: string, fields: Partial<FileItem> = {}): FileItem =>
  fileItem(path, { relativePath: "", relativeIds: "", ...fields });
const place = async (...ids: string[]): Promise<unknown> =>
  Promise.all(ids.map(async (id) => (await tables.files.getFileItemByRemoteFileId(id))?.relativePath));

test("entries of one listing find their places, whatever their order, and what lay below them already does too", async () => {
  const rows = ["a/b/x", "a/b/", "a/", "y"].map((path) => listed(path));
  // Stored but left out of `rows`: only the walk down from the moved folder `a` can give it a
  // place.
  const early = listed("a/b/early");
  await tables.files.save([early, ...rows], "test");
  await local.paths.buildPathForFileItems(rows);
  expect(await place("x", "b", "a", "y", "early")).toEqual(["a/b/x", "a/b", "a", "y", "a/b/early"]);
  expect((await tables.files.getFileItemByRemoteFileId("x"))?.relativeIds).toBe("a!b!x");

  // Only `b` is handed over, so `x` and `early` follow by way of `buildForDir`.
  const [b] = await tables.files.getFileItemByRemoteFileIds(["b"]);
  await tables.files.save(Object.assign(b!, { father_id: "s", name: "b2" }), "test");
  await local.paths.buildPathForFileItems([b!]);
  expect(await place("x", "early")).toEqual(["b2/x", "b2/early"]);
});

test("names that the disk takes for the same are numbered, and keep their number unless the server's own name is free", async () => {
  // All three become `a_b.txt` on the disk. Placing them one at a time makes each later one meet
  // the stored owners of that name.
  const names = ["a/b.txt", "a_b.txt", "a\nb.txt"];
  const rows = names.map((name, n) => listed(`f${n}`, { name }));
  for (const row of rows) {
    await tables.files.save(row, "test");
    await local.paths.buildPathForFileItems([row]);
  }
  expect(await place("f0", "f1", "f2")).toEqual(["a_b.txt", "a_b(1).txt", "a_b(2).txt"]);
  await tables.files.deleteFileItem(rows[0]!);
  await local.paths.buildForDir("s");
  // `f1` takes the freed name, while `f2` keeps its 2 although 1 is free now: closing the gap
  // would rename a file for nothing.
  expect(await place("f1", "f2")).toEqual(["a_b.txt", "a_b(2).txt"]);

  vi.spyOn(local.disk.names, "read").mockResolvedValue({ foldsNames: true, platform: "linux" });
  // A capital and a small letter with a combining accent: one name where names are folded. The
  // number is added to the entry's own spelling.
  const spellings = ["É.txt", "e\u0301.txt"].map((name, n) => listed(`g${n}`, { name }));
  await tables.files.save(spellings, "test");
  await local.paths.buildPathForFileItems(spellings);
  expect(await place("g0", "g1")).toEqual(["É.txt", "e\u0301(1).txt"]);
});

test("an entry gets the server's name once the one that had it has left, whatever the lists tell first", async () => {
  const [old, next] = [listed("old", { name: "y.txt" }), listed("next", { name: "y.txt" })];
  for (const row of [old, next]) {
    await tables.files.save(row, "test");
    await local.paths.buildPathForFileItems([row]);
  }
  // Nothing may change yet, as `old` still holds `y.txt` in the tables.
  await local.paths.dropNumbers("s");
  expect(await place("old", "next")).toEqual(["y.txt", "y(1).txt"]);
  await tables.files.save(Object.assign(old, { name: "z.txt" }), "test");
  await local.paths.buildPathForFileItems([old]);
  await local.paths.dropNumbers("s");
  expect(await place("old", "next")).toEqual(["z.txt", "y.txt"]);
});

test("folders that lie in each other for a moment have no place, and get one with the next page", async () => {
  // Each one's father is in the list, so `placeAll` finds no top to start from and empties both
  // places.
  const [a, b] = [listed("a/", { father_id: "b" }), listed("b/", { father_id: "a" })];
  await tables.files.save([a, b], "test");
  await local.paths.buildPathForFileItems([a, b]);
  // Takes the other way: `walkUp` goes from `a` to `b`, meets `a` again and gives up.
  await local.paths.buildForFileItem(a);
  expect(await place("a", "b")).toEqual(["", ""]);
  await tables.files.save(Object.assign(a, { father_id: "s" }), "test");
  await local.paths.buildPathForFileItems([a]);
  expect(await place("a", "b")).toEqual(["a", "a/b"]);
});

test("listed folders appear on the disk; a file that lies there already is taken for the copy that it is", async () => {
  const [folder, same, other] = [fileItem("f/"), fileItem("f/same"), fileItem("f/other")];
  // Both sizes fit the four bytes of "text". Apart from case the sums differ in the first digit
  // alone, so it is the sum that decides, and its case doesn't count.
  Object.assign(same, { size: "4", md5: "1CB251EC0D568DE6A929B520C4AED8D1" });
  Object.assign(other, { size: "4", md5: "0cb251ec0d568de6a929b520c4aed8d1" });
  await tables.files.save([folder, same, other], "test");
  const path = local.disk.localPath(folder);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "a file in the folder's place");
  expect(await local.paths.mkdirForFileItem(folder)).toBe(true);
  // The row has the folder's identity by now, so a second call finds nothing new.
  expect(await local.paths.mkdirForFileItem(folder)).toBe(false);
  expect(existsSync(`${path}(1)`)).toBe(true);
  for (const name of ["same", "other"]) writeFileSync(join(path, name), "text");
  await local.paths.mkdirAndUpdateInode([folder, same, other]);
  expect(await tables.files.getFileItemByRemoteFileId("other")).toMatchObject({ diskPath: "" });
  const { Synced_UpToDate: versionState } = VersionState;
  expect(await tables.files.getFileItemByRemoteFileId("same")).toMatchObject({ versionState, diskPath: "f/same" });
  // One message carries all the files found in a call.
  expect(tables.told.filter(({ type }) => type === "MSG_FILE_FILE_UPDATE")).toHaveLength(1);
});

test("the space of error reports gets no folders", async () => {
  // It has a place, since an empty `relativePath` would end the call before the space matters.
  const folder = listed("f/", { relativePath: "f", relativeIds: "f" });
  await tables.files.save(folder, "test");
  const { ReportRoomId } = RoomItem;
  // Registered before the change, so the static field, which other tests share, is put back even
  // if this one fails.
  onTestFinished(() => void Object.assign(RoomItem, { ReportRoomId }));
  Object.assign(RoomItem, { ReportRoomId: folder.space_id });
  await local.paths.mkdirForFileItem(folder);
  expect(existsSync(local.disk.localPath(folder))).toBe(false);
});

test("rows without a company's folder get the one that the company has", async () => {
  // The two names differ, which shows that the row gets `encodedCorpName` and not `name`.
  await tables.corps.save(Object.assign(new CorpItem(), { corpid: "c", name: "Acme", encodedCorpName: "Acme(1)" }));
  await tables.files.save(fileItem("x", { corpName: "" }), "test");
  const repair = new PathRepair({ corpId: "c", tables }, { get: async () => true as never, set: async () => {} });
  await repair.updateCorpNameInException();
  expect((await tables.files.getFileItemByRemoteFileId("x"))?.corpName).toBe("Acme(1)");
});
