import { parentPort, workerData } from "node:worker_threads";
import Database, { type Database as Handle, type Statement } from "better-sqlite3-multiple-ciphers";
import type { Row, SqlValue, StatementReply, StatementRequest } from "./statement";

/** One thread is one connection: SQLite blocks here and never on the thread that asked. */
const port = parentPort!;
const { sqliteFilePath, key } = workerData as { sqliteFilePath: string; key?: string };
const statements = new Map<string, Statement<unknown[], Row>>();
let handle: Handle | undefined;

port.on("message", (request: StatementRequest) => {
  port.postMessage(answer(request));
});

function answer({ id, sql, params = [], firstOnly, paramLists }: StatementRequest): StatementReply {
  try {
    const statement = prepare(sql);
    if (paramLists) {
      const lastIDs = paramLists.map((list) => Number(statement.run(list.map(toSql)).lastInsertRowid));
      return { id, rows: [], lastID: lastIDs.at(-1) ?? 0, changes: lastIDs.length, lastIDs };
    }
    const values = params.map(toSql);
    if (!statement.reader) {
      const { lastInsertRowid, changes } = statement.run(values);
      return { id, rows: [], lastID: Number(lastInsertRowid), changes };
    }
    const rows = firstOnly ? [statement.get(values)].filter((row) => row !== undefined) : statement.all(values);
    return { id, rows: rows.map(fromSql), lastID: 0, changes: 0 };
  } catch (error) {
    // A thread boundary keeps the message of an error, not its result code.
    const { message, code } = error as { message: string; code?: string };
    return { id, error: { message, code } };
  }
}

function open(): Handle {
  const opened = new Database(sqliteFilePath).defaultSafeIntegers();
  if (!key) return opened;
  opened.pragma("cipher='sqlcipher'");
  opened.pragma("legacy=4"); // the page form of SQLCipher 4
  opened.key(Buffer.from(key)); // never in statement text, which is logged
  return opened;
}

function prepare(sql: string): Statement<unknown[], Row> {
  let statement = statements.get(sql);
  if (!statement) {
    handle ??= open();
    statement = handle.prepare<unknown[], Row>(sql);
    statements.set(sql, statement);
  }
  return statement;
}

/** Whole numbers go in as integers: bound as a number, 5 would become "5.0" in a text column and never be found again. */
function toSql(value: SqlValue | undefined): unknown {
  if (typeof value === "number" && Number.isInteger(value) && Math.abs(value) < 2 ** 63) return BigInt(value);
  if (typeof value === "boolean") return value ? 1n : 0n;
  return value ?? null;
}

/** Integers arrive as BigInt, so that none is rounded; those that a number holds exactly become numbers again. */
function fromSql(row: Row): Row {
  for (const [column, value] of Object.entries(row)) {
    if (typeof value === "bigint" && Number.isSafeInteger(Number(value))) row[column] = Number(value);
  }
  return row;
}
