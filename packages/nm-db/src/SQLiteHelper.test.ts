/*
 * Runs the SQLite helper against real files and worker threads. Before each test a store is opened
 * in a temporary folder, and afterwards it is closed and the folder removed, so no rows pass from
 * one test to the next. Tests that reopen the file assign `store` again, because the cleanup
 * closes whichever store is there. `NB_BUILT` has to be a base URL under which the built worker is
 * found.
 */
import { AsyncResource } from "node:async_hooks";
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SQLiteOpenHelper, type SQLiteHelper, type SQLiteOptions } from "./index";

type Change = (helper: SQLiteHelper, ...change: unknown[]) => Promise<void>;

/**
 * The version and the change come from the test, so one class can play older and newer code on the
 * same file. The change is told the direction and both versions, such as "up", 3, 4.
 */
class NoteStore extends SQLiteOpenHelper {
  constructor(
    options: SQLiteOptions,
    private readonly version: number,
    private readonly change: Change,
  ) {
    super(options);
  }

  /**
   * These fields are set only after `super` returns, so the base constructor can't use them yet.
   */
  getVersion = (): number => this.version;
  override onUpgrade = (helper: SQLiteHelper, from: number, to: number) => this.change(helper, "up", from, to);
  override onDowngrade = (helper: SQLiteHelper, from: number, to: number) => this.change(helper, "down", from, to);

  async onCreate(helper: SQLiteHelper): Promise<void> {
    await helper.exec(
      "CREATE TABLE IF NOT EXISTS note (id integer PRIMARY KEY NOT NULL, name text NOT NULL DEFAULT('none'), size integer, done boolean)",
    );
  }
}

const folder = mkdtempSync(join(tmpdir(), "nm-db-"));
const onSqlError = vi.fn();
let store: SQLiteHelper;

type Opening = { name?: string; worker?: string; version?: number; change?: Change };
const open = ({ name = "store", worker = "sqliteWorker", version = 3, change = async () => {} }: Opening = {}) => {
  // Nothing here makes the inner folder, so the opening has to. Two connections are the least with
  // which a read can run beside an open transaction.
  const options: SQLiteOptions = {
    sqliteFilePath: join(folder, "made at open", `${name}.sqlite`),
    connectionPoolSize: 2,
    workerFile: new URL(`./${worker}.js`, process.env["NB_BUILT"]),
    log: { info: vi.fn(), warn: vi.fn(), error: vi.fn() },
    onSqlError,
  };
  return new NoteStore(options, version, change).open();
};

beforeEach(async () => {
  store = await open();
});
afterEach(async () => {
  await store.close();
  rmSync(folder, { recursive: true });
  onSqlError.mockClear();
});

test("the log may grow only as long as somebody writes much", async () => {
  const pages: number[] = [];
  const note = async (): Promise<void> => void pages.push(await store.getWalAutoCheckpoint());
  const fail = async (): Promise<void> => {
    throw new Error("no more");
  };
  // The inner task fails while the outer still runs: the count goes from 2 to 1, so the large
  // limit must stay. Only at 0 does it return to 1,000.
  await store.writeMuch(async () => {
    await expect(store.writeMuch(fail)).rejects.toThrow("no more");
    await note();
  });
  await note();
  expect(pages).toEqual([25_000, 1_000]);
});

test("a parameter that can't be sent fails its statement alone", async () => {
  await expect(store.query("SELECT ?", [(() => {}) as never])).rejects.toThrow("could not be cloned");
  expect(await store.query("SELECT 1 AS one")).toEqual([{ one: 1 }]);
});

/**
 * A text column turns 5 into "5", and a comparison with it converts the parameter likewise. The
 * large integer is 2 to the power of 53 plus 1, which a number would round, so it has to come back
 * as a bigint. 2.5 stays a fraction even in an integer column.
 */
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
  // The first insert has put the key into `note`, and the same object carries it here, so this
  // replaces the row instead of adding a second.
  await store.insertEntity("note", Object.assign(note, { size: 2 }));
  await store.close();
  store = await open();
  // The insert names every column, even those the record lacks. The name is still "none" because
  // OR REPLACE puts the default where a NOT NULL column would get null.
  expect(await store.query("select * from note")).toEqual([{ id: note.id, name: "none", size: 2, done: null }]);
  expect(await store.getVersion()).toBe(3);
});

test("more statements than connections wait their turn, and a failed one gives its connection back", async () => {
  // Sizes 0, 4, 8, 12 and 16 fail, which leaves 15 rows. A connection not given back would leave
  // the later statements waiting for good.
  const all = Array.from({ length: 20 }, (_, size) =>
    size % 4 === 0 ? store.exec("select * from nowhere") : store.insertEntity("note", { size }),
  );
  const failed = (await Promise.allSettled(all)).filter((outcome) => outcome.status === "rejected");
  expect(failed.map(({ reason }) => reason.code)).toEqual(Array(5).fill("SQLITE_ERROR"));
  expect(onSqlError).toHaveBeenCalledTimes(5);
  expect(await store.queryOne("select count(*) as count from note")).toEqual({ count: 15 });
});

const ids = async (): Promise<unknown[]> => (await store.query("select id from note order by id")).map(({ id }) => id);

test("a failed transaction fails its caller and takes nothing of others with it", async () => {
  // Bound before the transaction starts, this runs a task in the async context of here. The helper
  // therefore takes its statements for somebody else's, even when it is called from within the
  // transaction.
  const outside = AsyncResource.bind((task: () => Promise<void>) => task());
  const note: { id?: number } = {};
  let beside: Promise<unknown> | undefined;
  const failing = store.runInTransaction(async () => {
    await store.insertEntity("note", note);
    expect(await ids()).toEqual([note.id]);
    await outside(async () => {
      expect(await ids()).toEqual([]);
      // Not awaited here: this write needs the connection that the transaction holds, so waiting
      // for it inside would never end.
      beside = store.insertEntity("note", { id: 7 });
    });
    throw new Error("on purpose");
  });
  await expect(failing).rejects.toThrow("on purpose");
  await beside;
  expect(await ids()).toEqual([7]);
  expect(note.id).toBeUndefined(); // else it would replace the next row with this key
});

/** What goes on after its task has failed. */
let late: Promise<unknown> = Promise.resolve();
const halves: Array<{ name: string; task: () => Promise<unknown> }> = [
  {
    name: "the rest of a task that has failed goes on writing",
    // The failing statement ends the transaction at once, while the writes come 50 ms later, still
    // in its async context. They must be refused, not stored on their own.
    task: () => {
      late = sleep(50).then(() => Promise.allSettled([store.insertEntity("note", {}), store.insertEntityList("note", [{}])]));
      return Promise.all([store.exec("select * from nowhere"), late]);
    },
  },
  {
    name: "a task swallows the failure of a list",
    // The bad id is the 501st record. At 200 a chunk it travels in the third, when 400 rows have
    // been written already. The swallowed failure must still roll these back.
    task: () =>
      store.insertEntityList("note", [...Array.from({ length: 500 }, () => ({})), { id: "no number" }, {}]).catch(() => {}),
  },
  {
    name: "SQLite has rolled back by itself, and the task goes on",
    // The conflict on id 1 ends the transaction inside SQLite, while the helper still counts it as
    // open and sends the next insert to the same connection. Both failures are swallowed, so the
    // call can only fail at COMMIT.
    task: async () => {
      await store.insertEntity("note", { id: 1 });
      await store.insert("insert or rollback into note (id) values (1)").catch(() => {});
      await store.insertEntity("note", {}).catch(() => {});
    },
  },
];
test.each(halves)("no half is stored when $name", async ({ task }) => {
  await expect(store.runInTransaction(task)).rejects.toThrow();
  // Without this the check could run before the late writes have been tried, and would prove
  // nothing.
  await late;
  expect(await ids()).toEqual([]);
});

test("closing lets a running transaction end and refuses what comes later", async () => {
  let closing: Promise<void> | undefined;
  await store.runInTransaction(async () => {
    await store.insertEntity("note", { id: 1 });
    // Awaiting this inside the task would never end, as closing waits for the transaction. The
    // next insert still works because it goes straight to the transaction's connection and asks
    // the pool for none.
    closing = store.close();
    await store.insertEntity("note", { id: 2 });
  });
  await expect(store.insertEntity("note", { id: 3 })).rejects.toThrow("closed");
  await closing;
  store = await open();
  expect(await ids()).toEqual([1, 2]);
});

test("a file of another version is brought to the code's version whole, or stays as it was", async () => {
  const seen: unknown[] = [];
  const openVersion = async (version: number, fails: boolean): Promise<void> => {
    await store.close();
    const change: Change = async (helper, ...what) => {
      seen.push(what);
      // The row is the trace of the change: it may be there only if the new version is too.
      await helper.insert("insert into note default values");
      if (fails) throw new Error("on purpose");
    };
    store = await open({ version, change });
    seen.push([await store.getVersion(), (await ids()).length]);
  };
  await openVersion(4, true);
  await openVersion(4, false);
  await openVersion(2, false);
  await openVersion(2, false);
  // The failed upgrade leaves version 3 and no row, and the store opens all the same. The second
  // try adds one row, the downgrade another, and opening at the version the file already has calls
  // no change.
  expect(seen).toEqual([
    ["up", 3, 4],
    [3, 0],
    ["up", 3, 4],
    [4, 1],
    ["down", 4, 2],
    [2, 2],
    [2, 2],
  ]);
});

test("a store tells that the last process to have it open was killed", async () => {
  await store.insertEntity("note", {});
  const [file, copy] = ["store", "killed"].map((name) => join(folder, "made at open", `${name}.sqlite`)) as [string, string];
  // Copied while the store is open, the write-ahead log still lies beside the file, as after a
  // kill. A proper close would have moved it into the file, which is why the second opening
  // reports none.
  for (const end of ["", "-wal"]) copyFileSync(file + end, copy + end);
  for (const isAfterKill of [true, false]) {
    const opened = await open({ name: "killed" });
    expect([opened.isAfterKill, await opened.query("select id from note")]).toEqual([isAfterKill, [{ id: 1 }]]);
    await opened.close();
  }
});

test("a damaged file fails the opening with SQLite's code", async () => {
  // 100 repeats make 4,800 bytes, more than the 100 of SQLite's file header. The folder exists
  // already, because the store opened before the test made it.
  writeFileSync(join(folder, "made at open", "damaged.sqlite"), "no database, but long enough to be taken for one".repeat(100));
  await expect(open({ name: "damaged" })).rejects.toMatchObject({ code: "SQLITE_NOTADB" });
});

test("a connection whose thread dies fails its statements instead of leaving them open", async () => {
  // The worker's file doesn't exist, so its thread ends with an error that names it, and the
  // statements waiting for an answer are rejected with that error.
  await expect(open({ worker: "missing" })).rejects.toThrow("missing");
});
