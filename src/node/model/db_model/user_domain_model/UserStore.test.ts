/*
 * Runs `UserStore` and its open helper over real SQLite files in a temporary folder that is made
 * and removed for each test. `enter` closes the store in use and sets up one for another company
 * of account 7, whose file `SQLitePathUtils` chooses from the keys in `seen`. The tests then look
 * at the rows and at the file names to see which store was used, what was copied into it and what
 * closing it does.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { SQLiteConnection, type SQLiteHelper } from "@quorvane/nm-db";
import { afterEach, beforeEach, expect, test } from "vitest";
import { entryFile } from "@/common/entryFile";
import { SQLitePathUtils } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { UserStore } from "@/node/model/db_model/user_domain_model/UserStore";

let folder: string;
let seen: string[];
let userStore: UserStore | undefined;

/**
 * A key "7_2" becomes a record with the uin 7. The list is read at each call, so a test can change
 * `seen` between two sign-ins.
 */
const seenRecords = async <Value>(): Promise<Value> => seen.map((key) => ({ key, uin: Number(key.split("_")[0]) })) as Value;
const fileOf = (corpId: string): Promise<string> =>
  new SQLitePathUtils(folder, { get: seenRecords }).getUserDBFilePath({ uin: "7", corpId });

/** As a sign-in to that company does, after the last one has ended. */
async function enter(corpId: string): Promise<UserStore> {
  await userStore?.close();
  // Nothing is opened here. The path is worked out when the store is first asked for, so what
  // counts is `seen` as it stands then.
  return (userStore = new UserStore(async () => new UserSQLiteOpenHelper(await fileOf(corpId), async () => {}).open()));
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "user-store-"));
  seen = [];
  await enter("1");
});
afterEach(async () => {
  await userStore?.close();
  userStore = undefined;
  rmSync(folder, { recursive: true });
});

const getStore = (): Promise<SQLiteHelper> => userStore!.getSingleSqliteHelper();
const addFile = async (file_id: string) => (await getStore()).insertEntity("File", { file_id });
const files = async () =>
  (await (await getStore()).query("select file_id from File order by local_id")).map((row) => row["file_id"]);
/**
 * SQLite keeps its -wal and -shm files beside a database that is in use; they are not counted as
 * stores.
 */
const stores = () => readdirSync(folder).filter((name) => !/-(wal|shm)$/.test(name));

/**
 * Each case signs in to company 2 of account 7 after a row was written for company 1. In the
 * second case 8_1 belongs to another account, so 7_2 is the only company and the account's own
 * file is used.
 */
const firstTime = [
  { name: "an account that was never seen", keys: [], file: "uin7.sqlite" },
  { name: "its only company", keys: ["7_2", "8_1"], file: "uin7.sqlite" },
  { name: "a second company, listed", keys: ["7_1", "7_2"], file: "uin7_corpId2.sqlite" },
  { name: "a second company, not listed yet", keys: ["7_1"], file: "uin7_corpId2.sqlite" },
];
test.each(firstTime)("the store of $name begins with the account's rows", async ({ keys, file }) => {
  await addFile("x");
  seen = keys;
  await enter("2");
  expect(await files()).toEqual(["x"]);
  await addFile("y");
  expect(stores()).toEqual(file === "uin7.sqlite" ? [file] : ["uin7.sqlite", file]);
});

test("an account's file that can't be copied stays in use, and no half copy is left", async () => {
  // 11,000 characters that do not begin with SQLite's header, so the file exists but can't be read
  // as a database.
  writeFileSync(join(folder, "uin7.sqlite"), "no database".repeat(1000));
  // Company 1 is not in the list and another company is, so it would get a copy of its own if the
  // account's file could be copied.
  seen = ["7_2"];
  expect(await fileOf("1")).toBe(join(folder, "uin7.sqlite"));
  expect(stores()).toEqual(["uin7.sqlite"]);
});

test("what is left of a company's file that somebody removed does not get into the next one", async () => {
  await addFile("x");
  seen = ["7_1"];
  await enter("2");
  await addFile("y");
  const file = join(folder, "uin7_corpId2.sqlite");
  // Read while the store is open, because SQLite removes the log when the last connection to the
  // file closes.
  const log = readFileSync(`${file}-wal`);
  await userStore?.close();
  rmSync(file);
  // The log of the removed file lies in wait under the name that the next copy gets. SQLite could
  // take its pages for the copy's own, and "y" would come back.
  writeFileSync(`${file}-wal`, log);
  await enter("2");
  expect(await files()).toEqual(["x"]);
});

test("each company keeps its rows: a running transaction ends first, a late write fails, and nothing opens the store again", async () => {
  seen = ["7_1", "7_2"];
  const first = userStore!;
  const store = await getStore();
  const writing = store.runInTransaction(async () => {
    await store.insertEntity("File", { file_id: "a1" });
    // Not awaited: closing waits for the running transaction, and the transaction waits for this
    // callback, so neither would end. The insert of "a2" below still has to succeed.
    void enter("2");
    await store.insertEntity("File", { file_id: "a2" });
  });
  await writing;
  await enter("2");
  await addFile("b");
  // `store` was handed out before the closing, so it is the helper itself that refuses here; on
  // the next line `UserStore` refuses, without opening anything.
  await expect(store.insertEntity("File", { file_id: "late" })).rejects.toThrow("closed");
  await expect(first.getSingleSqliteHelper()).rejects.toThrow("closed");
  expect(await files()).toEqual(["b"]);
  await enter("1");
  expect(await files()).toEqual(["a1", "a2"]);
});

test("a store of an earlier version gets the columns that it lacks, and keeps its rows", async () => {
  const file = join(folder, "uin7.sqlite");
  const old = new SQLiteConnection({ sqliteFilePath: file, workerFile: entryFile("sqliteWorker"), onSqlError: () => {} });
  await old.run("create table File (local_id integer primary key not null, file_id text not null default(''))");
  await old.run("insert into File (file_id) values ('x')");
  await old.close();
  // The first request for the store, so it finds the file made above; `beforeEach` has opened
  // nothing. The two columns that the old table lacks come back with their defaults.
  const store = await getStore();
  expect(await store.query("select file_id, orientation, relativePath from File")).toEqual([
    { file_id: "x", orientation: 1, relativePath: "" },
  ]);
});
