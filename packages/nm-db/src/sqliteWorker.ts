import { parentPort, workerData } from "node:worker_threads";
import Database, { type Database as Handle, type Statement } from "better-sqlite3-multiple-ciphers";
import type { Params, Row, SqlValue, StatementReply, StatementRequest, StatementResult } from "./statement";

/** One thread is one connection: SQLite blocks here and never on the thread that asked. */
const port = parentPort!;
const { sqliteFilePath, key } = workerData as { sqliteFilePath: string; key?: string };
const statements = new Map<string, Statement<unknown[], Row>>();
let handle: Handle | undefined;
let hasBegun = false;

/** What a busy moment has read does not stay in memory for good. */
const restAfterMs = 10_000;
const rest = setTimeout(() => handle?.pragma("shrink_memory"), restAfterMs).unref();

port.on("message", (request: StatementRequest | "close") => {
  rest.refresh();
  if (request !== "close") return port.postMessage(answer(request));
  handle?.close(); // the last connection moves the write-ahead log into the file
  port.close();
});

function answer({ id, ...request }: StatementRequest): StatementReply {
  try {
    handle ??= open();
    return { id, ...run(handle, request) };
  } catch (error) {
    // A thread boundary keeps the message of an error, not its result code.
    const { message, code } = error as { message: string; code?: string };
    return { id, error: { message, code } };
  }
}

function open(): Handle {
  const opened = new Database(sqliteFilePath).defaultSafeIntegers();
  if (key) {
    opened.pragma("cipher='sqlcipher'");
    opened.pragma("legacy=4"); // the page form of SQLCipher 4
    opened.key(Buffer.from(key)); // never in statement text, which is logged
  }
  opened.pragma("synchronous=FULL"); // the binding's default for a write-ahead log loses the last commits with the power
  // SQLite's own LOWER and LIKE know the case of ASCII letters only.
  opened.function("lowercase", { deterministic: true }, (text) => (typeof text === "string" ? text.toLowerCase() : null));
  return opened;
}

function run(database: Handle, request: Omit<StatementRequest, "id">): StatementResult {
  const { sql, params = [], firstOnly, paramLists, isTransaction } = request;
  const ends = /^(commit|rollback)/i.test(sql);
  // After some failures, a full disk among them, SQLite rolls back by itself: what follows would be stored without the rest.
  if (hasBegun && !ends && !database.inTransaction) throw new Error("the transaction has been rolled back");
  const statement = prepare(database, sql);
  if (paramLists) {
    const runAll = (): number[] => paramLists.map((list) => Number(statement.run(list.map(toSql)).lastInsertRowid));
    const lastIDs = isTransaction ? database.transaction(runAll).immediate() : runAll();
    return { rows: [], lastID: lastIDs.at(-1) ?? 0, changes: lastIDs.length, lastIDs };
  }
  const values = params.map(toSql);
  if (statement.reader)
    return { rows: firstOnly ? readFirst(statement, values) : readAll(statement, values), lastID: 0, changes: 0 };
  if (ends) hasBegun = false;
  const { lastInsertRowid, changes } = statement.run(values);
  if (/^begin/i.test(sql)) hasBegun = true;
  return { rows: [], lastID: Number(lastInsertRowid), changes };
}

function prepare(database: Handle, sql: string): Statement<unknown[], Row> {
  let statement = statements.get(sql);
  if (!statement) {
    statement = database.prepare<unknown[], Row>(sql);
    statements.set(sql, statement);
  }
  return statement;
}

function readFirst(statement: Statement<unknown[], Row>, values: unknown[]): Row[] {
  const row = statement.raw(false).get(values);
  if (!row) return [];
  for (const column of Object.keys(row)) row[column] = fromSql(row[column]!);
  return [row];
}

/** The binding makes records three times as slowly as lists, but reading the names costs as much as a few rows. */
function readAll(statement: Statement<unknown[], Row>, values: unknown[]): Row[] {
  const lists = statement.raw(true).all(values) as unknown as SqlValue[][];
  if (lists.length === 0) return [];
  const names = statement.columns().map(({ name }) => name);
  return lists.map((list) => {
    const row: Row = {};
    for (let n = 0; n < names.length; n += 1) row[names[n]!] = fromSql(list[n]!);
    return row;
  });
}

/** Whole numbers go in as integers: bound as a number, 5 would become "5.0" in a text column and never be found again. */
function toSql(value: Params[number]): unknown {
  if (typeof value === "number" && Number.isInteger(value) && Math.abs(value) < 2 ** 63) return BigInt(value);
  if (typeof value === "boolean") return value ? 1n : 0n;
  return value ?? null;
}

/** Integers arrive as BigInt, so that none is rounded; those that a number holds exactly become numbers again. */
function fromSql(value: SqlValue): SqlValue {
  if (typeof value !== "bigint") return value;
  const number = Number(value);
  return Number.isSafeInteger(number) ? number : value;
}
