import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SQLiteConnection, type SQLiteHelper } from "@quorvane/nm-db";
import { afterEach, beforeEach, expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import { SQLitePathUtils, type StoreOwner } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { UserStore } from "@/node/model/db_model/user_domain_model/UserStore";

let folder: string;
let seen: string[];
let owner: StoreOwner;
let userStore: UserStore;

const seenRecords = async <Value>(): Promise<Value> => seen.map((key) => ({ key, uin: Number(key.split("_")[0]) })) as Value;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "user-store-"));
  seen = [];
  owner = { uin: "7", corpId: "1" };
  const paths = new SQLitePathUtils(folder, { get: seenRecords });
  userStore = new UserStore(
    () => owner,
    async (of) => new UserSQLiteOpenHelper(await paths.getUserDBFilePath(of), async () => {}).open(),
  );
});
afterEach(async () => {
  await userStore.close();
  rmSync(folder, { recursive: true });
});

const addFile = async (file_id: string, store?: SQLiteHelper) =>
  (store ?? (await userStore.getSingleSqliteHelper())).insertEntity("File", { file_id });
const files = async (store?: SQLiteHelper) =>
  (await (store ?? (await userStore.getSingleSqliteHelper())).query("select file_id from File order by local_id")).map(
    (row) => row["file_id"],
  );
const stores = () => readdirSync(folder).filter((name) => !/-(wal|shm)$/.test(name));

const firstTime = [
  { name: "an account that was never seen", keys: [], file: "uin7.sqlite", has: ["x"] },
  { name: "its only company", keys: ["7_2", "8_1"], file: "uin7.sqlite", has: ["x"] },
  { name: "a second company, listed", keys: ["7_1", "7_2"], file: "uin7_corpId2.sqlite", has: ["x"] },
  { name: "a second company, not listed yet", keys: ["7_1"], file: "uin7_corpId2.sqlite", has: ["x"] },
];
test.each(firstTime)("the store of $name begins with the account's rows", async ({ keys, file, has }) => {
  await addFile("x");
  seen = keys;
  owner = { uin: "7", corpId: "2" };
  expect(await files()).toEqual(has);
  await addFile("y");
  expect(stores()).toEqual(file === "uin7.sqlite" ? [file] : ["uin7.sqlite", file]);
});

test("an account's file that can't be copied stays in use, and no half copy is left", async () => {
  writeFileSync(join(folder, "uin7.sqlite"), "no database".repeat(1000));
  seen = ["7_2"];
  const paths = new SQLitePathUtils(folder, { get: seenRecords });
  expect(await paths.getUserDBFilePath(owner)).toBe(join(folder, "uin7.sqlite"));
  expect(stores()).toEqual(["uin7.sqlite"]);
});

test("what is left of a company's file that somebody removed does not get into the next one", async () => {
  await addFile("x");
  seen = ["7_1"];
  owner = { uin: "7", corpId: "2" };
  await addFile("y");
  const file = join(folder, "uin7_corpId2.sqlite");
  const log = readFileSync(`${file}-wal`);
  await userStore.close();
  rmSync(file);
  writeFileSync(`${file}-wal`, log);
  expect(await files()).toEqual(["x"]);
});

test("each company keeps its rows; a late write fails, a running transaction ends where it began", async () => {
  seen = ["7_1", "7_2"];
  const first = await userStore.getSingleSqliteHelper();
  await first.runInTransaction(async () => {
    await addFile("a1");
    owner = { uin: "7", corpId: "2" };
    await addFile("a2");
  });
  await addFile("b");
  await expect(addFile("late", first)).rejects.toThrow("closed");
  expect(await files()).toEqual(["b"]);
  owner = { uin: "7", corpId: "1" };
  expect(await files()).toEqual(["a1", "a2"]);
  owner = { uin: "", corpId: "" };
  await expect(addFile("nobody's")).rejects.toThrow("nobody is signed in");
});

test("a store of an earlier version gets the columns that it lacks, and keeps its rows", async () => {
  const file = join(folder, "uin7.sqlite");
  const old = new SQLiteConnection({ sqliteFilePath: file, workerFile: entryFile("sqliteWorker"), onSqlError: () => {} });
  await old.run("create table File (local_id integer primary key not null, file_id text not null default(''))");
  await old.run("insert into File (file_id) values ('x')");
  await old.close();
  const store = await userStore.getSingleSqliteHelper();
  expect(await store.query("select file_id, orientation, relativePath from File")).toEqual([
    { file_id: "x", orientation: 1, relativePath: "" },
  ]);
});
