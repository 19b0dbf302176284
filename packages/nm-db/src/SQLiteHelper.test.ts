import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SQLiteOpenHelper, type SQLiteHelper } from "./index";

class NoteStore extends SQLiteOpenHelper {
  getVersion = (): number => 3;
  async onCreate(helper: SQLiteHelper): Promise<void> {
    await helper.exec(
      "CREATE TABLE IF NOT EXISTS note (id integer PRIMARY KEY NOT NULL, name text NOT NULL DEFAULT('none'), size integer, done boolean)",
    );
  }
}

const folder = mkdtempSync(join(tmpdir(), "nm-db-"));
const onSqlError = vi.fn();
let store: SQLiteHelper;

const open = (name = "store", worker = "sqliteWorker"): Promise<SQLiteHelper> =>
  new NoteStore({
    sqliteFilePath: join(folder, "made at open", `${name}.sqlite`),
    connectionPoolSize: 2,
    workerFile: new URL(`./${worker}.js`, process.env["NB_BUILT"]),
    log: { info: vi.fn(), warn: vi.fn(), error: vi.fn() },
    onSqlError,
  }).open();

beforeEach(async () => {
  store = await open();
});
afterEach(async () => {
  await store.close();
  rmSync(folder, { recursive: true });
  onSqlError.mockClear();
});

const values = [
  { name: "a whole number in a text column", column: "name", written: 5, read: "5" },
  {
    name: "an integer beyond a number's precision",
    column: "size",
    written: 9_007_199_254_740_993n,
    read: 9_007_199_254_740_993n,
  },
  { name: "a boolean", column: "done", written: true, read: 1 },
  { name: "a fraction", column: "size", written: 2.5, read: 2.5 },
  {
    name: "quotation marks and Chinese",
    column: "name",
    written: `'a"; drop table note; 空间`,
    read: `'a"; drop table note; 空间`,
  },
];
test.each(values)("finds and reads back $name", async ({ column, written, read }) => {
  await store.insertEntity("note", { [column]: written });
  expect(await store.queryOne(`select ${column} from note where ${column}=?`, [written])).toEqual({ [column]: read });
});

test("a record gets its key when it is added and replaces its row from then on, also after the file is opened again", async () => {
  const note: { id?: number; size: number; unknown: string } = { size: 1, unknown: "no column" };
  await store.insertEntity("note", note);
  await store.insertEntity("note", Object.assign(note, { size: 2 }));
  await store.close();
  store = await open();
  expect(await store.query("select * from note")).toEqual([{ id: note.id, name: "none", size: 2, done: null }]);
  expect(await store.getVersion()).toBe(3);
});

test("more statements than connections wait their turn, and a failed one gives its connection back", async () => {
  const all = Array.from({ length: 20 }, (_, size) =>
    size % 4 === 0 ? store.exec("select * from nowhere") : store.insertEntity("note", { size }),
  );
  const failed = (await Promise.allSettled(all)).filter((outcome) => outcome.status === "rejected");
  expect(failed.map(({ reason }) => reason.code)).toEqual(Array(5).fill("SQLITE_ERROR"));
  expect(onSqlError).toHaveBeenCalledTimes(5);
  expect(await store.queryOne("select count(*) as count from note")).toEqual({ count: 15 });
});

test("a damaged file fails the opening with SQLite's code", async () => {
  writeFileSync(join(folder, "made at open", "damaged.sqlite"), "no database, but long enough to be taken for one".repeat(100));
  await expect(open("damaged")).rejects.toMatchObject({ code: "SQLITE_NOTADB" });
});

test("a connection whose thread dies fails its statements instead of leaving them open", async () => {
  await expect(open("store", "missing")).rejects.toThrow("missing");
});
