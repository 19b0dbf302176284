/*
 * Measures writing 100,000 file rows through the user's store against plain SQLite inserts,
 * together with how long a timer is held up while the store writes, then passes on the figures of
 * folder orders and the directory. Each round writes new database files in one temporary folder,
 * bare first, so no round finds rows of an earlier one. Rows are built before the clock starts on
 * both sides.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3-multiple-ciphers";
import type { SQLiteHelper, SqlValue } from "@quorvane/nm-db";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { fileTable } from "@/node/model/db_model/user_domain_model/tables";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { measureDirectory } from "./directory";
import { median, type Figure } from "./figure";
import { measureFolderOrders } from "./folderOrders";

const rowCount = 100_000;
const rounds = 3;

/** What the stores take of time, and of the thread that answers the pages. */
export async function* measureStores(): AsyncGenerator<Figure> {
  const folder = await mkdtemp(join(tmpdir(), "nb-bench-stores-"));
  try {
    const ours: number[] = [];
    const ratios: number[] = [];
    const waits: number[] = [];
    for (let round = 0; round < rounds; round += 1) {
      const bareMs = await writeBare(join(folder, `bare${round}.sqlite`));
      const { elapsedMs, longestWaitMs } = await writeThroughStore(join(folder, `store${round}.sqlite`));
      ours.push(elapsedMs);
      ratios.push(elapsedMs / bareMs);
      waits.push(longestWaitMs);
    }
    yield { name: "writing 100,000 file rows", value: median(ours), unit: "ms" };
    yield { name: "  against the bare binding in one transaction", value: median(ratios), unit: "times", most: 2.5 };
    yield { name: "  longest wait of a timer meanwhile", value: median(waits), unit: "ms", most: 50 };
    yield* measureFolderOrders(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
  yield* measureDirectory();
}

const openStore = (file: string): Promise<SQLiteHelper> => new UserSQLiteOpenHelper(file, async () => {}).open();

const makeRows = (): FileItem[] => Array.from({ length: rowCount }, (_, n) => makeRow(n));

/** One of a hundred folders with a thousand files each. */
function makeRow(n: number): FileItem {
  // Row 12,345 lies in folder45, so neighbours in the list belong to different folders.
  const folder = `folder${n % 100}`;
  const name = `季度报告 ${n}.docx`;
  return Object.assign(new FileItem(), {
    id: n,
    seq_id: String(9_007_199_254_740_993n + BigInt(n)),
    file_id: `i.1688850000000000.${n}`,
    space_id: "s.1688850000000000.1",
    father_id: folder,
    name,
    size: String(n * 1024),
    ctime: 1_700_000_000 + n,
    mtime: 1_700_000_000 + n,
    file_type: 2,
    file_status: 1,
    creater_vid: "1688850000000000",
    creater_name: "王小明",
    sha: n.toString(16).padStart(40, "0"),
    md5: n.toString(16).padStart(32, "0"),
    corpId: "1970320000000000",
    newSortedFilename: name,
    relativePath: `${folder}/${name}`,
    relativeIds: `${folder}!i.1688850000000000.${n}`,
  });
}

async function writeThroughStore(file: string): Promise<{ elapsedMs: number; longestWaitMs: number }> {
  const store = await openStore(file);
  const rows = makeRows();
  let longestWaitMs = 0;
  let tickedAt = performance.now();
  const ticking = setInterval(() => {
    const now = performance.now();
    // The timer asks for a tick each millisecond, so the gap between two ticks shows how long the
    // thread was busy: ticks at 100 and 130 make it 30 ms.
    longestWaitMs = Math.max(longestWaitMs, now - tickedAt);
    tickedAt = now;
  }, 1);
  try {
    const startedAt = performance.now();
    await store.insertEntityList(fileTable.name, rows);
    // The time is taken before the finally block runs, so closing the store is not counted.
    return { elapsedMs: performance.now() - startedAt, longestWaitMs };
  } finally {
    clearInterval(ticking);
    await store.close();
  }
}

/** The same rows with the same statement, on a thread that does nothing else. */
async function writeBare(file: string): Promise<number> {
  // Opening the store once creates the file with its tables, so both sides write into the same
  // schema.
  await (await openStore(file)).close();
  const database = new Database(file);
  database.pragma("journal_mode=wal");
  // The column names come from the table itself, and a row's fields are later bound in this order;
  // a column the row lacks becomes null.
  const columns = database.prepare<[], { name: string }>(`select name from pragma_table_info('${fileTable.name}')`).all();
  const names = columns.map(({ name }) => name);
  const insert = database.prepare(
    `INSERT OR REPLACE INTO ${fileTable.name} (${names.join()}) values (${names.map(() => "?").join()})`,
  );
  const rows = makeRows() as unknown as Array<Record<string, SqlValue | undefined>>;
  // better-sqlite3 binds plain numbers as floating point and refuses booleans, so both go in as
  // BigInt, 5 as 5n and true as 1n. A fraction would make BigInt throw.
  const toSql = (value: SqlValue | undefined): unknown =>
    typeof value === "number" || typeof value === "boolean" ? BigInt(value) : (value ?? null);

  const startedAt = performance.now();
  // Without a transaction around them, each insert would commit by itself and the comparison would
  // measure commits.
  database.exec("begin");
  for (const row of rows) insert.run(names.map((name) => toSql(row[name])));
  database.exec("commit");
  const elapsedMs = performance.now() - startedAt;
  database.close();
  return elapsedMs;
}
