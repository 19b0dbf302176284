import { AsyncLocalStorage } from "node:async_hooks";
import type { SQLiteConnection } from "./SQLiteConnection";
import { SQLiteConnectionPool } from "./SQLiteConnectionPool";
import type { SQLiteOptions } from "./SQLiteOptions";
import type { Params, Row, SqlValue, StatementResult, WriteResult } from "./statement";

type Conflict = "" | "OR REPLACE" | "OR IGNORE";

type Table = { readonly columns: string[]; key?: string };
type Fields = Record<string, SqlValue | undefined>;
type Transaction = {
  readonly connection: SQLiteConnection;
  state: "open" | "committed" | "rolled back";
  /** It can't be stored any more, even when the task catches this. */
  failure?: unknown;
  /** They lose their keys again with their rows: the next row of another gets the same key. */
  readonly keyed: Array<[fields: Fields, key: string]>;
  readonly whenStored: Array<() => void>;
};

/** SQLite's own choice, 4 MB. */
const usualLogPages = 1_000;
const largeLogPages = 25_000;

/** Every statement of one database file goes through its helper. Table and column names in the text come from our own schema. */
export class SQLiteHelper {
  private readonly connectionPool: SQLiteConnectionPool;
  private largeTasks = 0;
  private readonly tables = new Map<string, Table>();
  /** Tells the statements of a transaction's task from everybody else's. */
  private readonly transactions = new AsyncLocalStorage<Transaction | undefined>();
  /** Called when the file could not be written: the disk is full, or does not work. */
  whenUnwritable?: (error: Error) => void;

  constructor(
    private readonly options: SQLiteOptions,
    /** The last process that had the file open was killed: of a task with several transactions the rest may be missing. */
    readonly isAfterKill = false,
  ) {
    const onSqlError: SQLiteOptions["onSqlError"] = (error, sql) => {
      options.onSqlError(error, sql);
      if (/^SQLITE_(FULL|IOERR)/.test(error.code ?? "")) this.whenUnwritable?.(error);
    };
    this.connectionPool = new SQLiteConnectionPool({ ...options, onSqlError });
  }

  async query(sql: string, params?: Params): Promise<Row[]> {
    return (await this.run(sql, params)).rows;
  }

  async queryOne(sql: string, params?: Params): Promise<Row | undefined> {
    return (await this.run(sql, params, true)).rows[0];
  }

  /** The first row as an instance of the class: columns that the row lacks keep the class's defaults. */
  async queryEntity<Entity extends object>(entity: new () => Entity, sql: string, params?: Params): Promise<Entity | undefined> {
    const row = await this.queryOne(sql, params);
    return row && Object.assign(new entity(), row);
  }

  async queryEntityList<Entity extends object>(entity: new () => Entity, sql: string, params?: Params): Promise<Entity[]> {
    return (await this.query(sql, params)).map((row) => Object.assign(new entity(), row));
  }

  insert(sql: string, params?: Params): Promise<WriteResult> {
    return this.run(sql, params);
  }

  update(sql: string, params?: Params): Promise<WriteResult> {
    return this.run(sql, params);
  }

  delete(sql: string, params?: Params): Promise<WriteResult> {
    return this.run(sql, params);
  }

  async exec(sql: string): Promise<void> {
    await this.run(sql);
  }

  createTable(sql: string): Promise<void> {
    return this.exec(sql);
  }

  /**
   * Writes the record's fields that are columns. With its key set it replaces that row, without it adds one and gets the
   * new key.
   */
  async insertEntity(table: string, record: object, conflict: Conflict = "OR REPLACE"): Promise<WriteResult> {
    const { columns, key } = this.getTable(table);
    const { lastID, changes } = await this.run(insertText(table, columns, conflict), valuesOf(record as Fields, columns));
    if (key && changes > 0) this.setKeys([record], key, [lastID]);
    return { lastID, changes };
  }

  /**
   * All records or none, as `insertEntity` writes one; they travel to the connection's thread together. Columns that are left out get their
   * defaults.
   */
  async insertEntityList(
    table: string,
    records: readonly object[],
    conflict: "" | "OR REPLACE" = "OR REPLACE",
    chosen?: readonly string[],
  ): Promise<void> {
    const { columns: all, key } = this.getTable(table);
    const columns = chosen ?? all;
    const ids = await this.runForEach(insertText(table, columns, conflict), valueLists(records, columns));
    if (key) this.setKeys(records, key, ids);
  }

  /** One writing statement with each list of parameters, all of them or none; gives the row ids. */
  runForEach(sql: string, paramLists: Iterable<Params>): Promise<readonly number[]> {
    if (!this.isInTransaction && Array.isArray(paramLists) && paramLists.length <= chunkRows) return this.runFew(sql, paramLists);
    return this.runTogether(async () => {
      const { connection } = this.transactions.getStore()!;
      const ids: number[] = [];
      let running: Promise<readonly number[]> = Promise.resolve([]);
      for (const chunk of chunksOf(paramLists)) {
        const next = connection.runForEach(sql, chunk); // packed while the thread works on the one before
        next.catch(() => {}); // told below, unless the one before has failed already
        for (const id of await running) ids.push(id);
        running = next;
      }
      for (const id of await running) ids.push(id);
      return ids;
    });
  }

  /** The thread makes a transaction of them by itself: nobody else's write waits while messages go to and fro. */
  private async runFew(sql: string, paramLists: readonly Params[]): Promise<readonly number[]> {
    if (paramLists.length === 0) return [];
    this.refuseRest();
    return this.connectionPool.use(true, (connection) => connection.runForEach(sql, paramLists, true));
  }

  hasColumn(table: string, column: string): boolean {
    return this.tables.get(table)?.columns.includes(column) ?? false;
  }

  /** Whether the caller belongs to the task of an open transaction. */
  get isInTransaction(): boolean {
    return this.transactions.getStore()?.state === "open";
  }

  /** Whether somebody waits for the end of a transaction. A long one is cheaper than many short ones, as long as nobody does. */
  get isWriteAwaited(): boolean {
    return this.connectionPool.isWriteAwaited;
  }

  /**
   * All that the task writes through this helper is stored together, or nothing and the call fails as the task did. Only the
   * task's own statements run in the transaction, reads included; other writes wait until it has ended. Hence the task waits
   * for nothing that somebody else has to write here, and for no server.
   */
  async runInTransaction<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.isInTransaction) throw new Error("You should not begin transaction in transaction");
    this.refuseRest();
    return this.connectionPool.use(true, async (connection) => {
      await connection.run("BEGIN IMMEDIATE;");
      const transaction: Transaction = { connection, state: "open", keyed: [], whenStored: [] };
      let result: Result;
      try {
        result = await this.transactions.run(transaction, task);
        if (transaction.failure) throw transaction.failure;
        transaction.state = "committed";
        await connection.run("COMMIT;");
      } catch (error) {
        transaction.state = "rolled back";
        for (const [fields, key] of transaction.keyed) fields[key] = undefined;
        this.options.log.error("rollback with error: ", error);
        await connection.run("ROLLBACK;").catch(() => {}); // SQLite has done it itself after some failures
        throw error;
      }
      for (const then of transaction.whenStored) this.whenStored(then);
      return result;
    });
  }

  /**
   * As `runInTransaction`. For a caller who is in a transaction already the task is a part of that one: when the task fails,
   * nothing of it is stored, even if the caller catches the failure.
   */
  async runTogether<Result>(task: () => Promise<Result>): Promise<Result> {
    const transaction = this.transactions.getStore();
    if (transaction?.state !== "open") return this.runInTransaction(task);
    try {
      return await task();
    } catch (error) {
      transaction.failure = error;
      throw error;
    }
  }

  /** Calls back once everybody can read what the caller has written, and never if that is rolled back. */
  whenStored(then: () => void): void {
    const transaction = this.transactions.getStore();
    if (transaction?.state === "open") transaction.whenStored.push(then);
    else this.transactions.run(undefined, then);
  }

  /** Whether the file has that mode from now on. */
  async setJournalMode(mode: "wal" | "persist"): Promise<boolean> {
    try {
      const current = await this.queryOne("PRAGMA journal_mode;");
      return (
        current?.["journal_mode"] === mode || (await this.queryOne(`PRAGMA journal_mode=${mode};`))?.["journal_mode"] === mode
      );
    } catch {
      return false;
    }
  }

  getVersion(): Promise<number> {
    return this.readPragma("user_version");
  }

  setVersion(version: number): Promise<void> {
    return this.runPragma(`PRAGMA user_version=${version};`);
  }

  getWalAutoCheckpoint(): Promise<number> {
    return this.readPragma("wal_autocheckpoint");
  }

  /** After that many pages the write-ahead log is moved into the file. */
  setWalAutoCheckpoint(pages: number): Promise<void> {
    return this.runPragma(`PRAGMA wal_autocheckpoint=${pages};`);
  }

  /**
   * For a task that writes more than the file should take in at once. Its changes touch the same pages again and again, so the log is
   * left to grow meanwhile, and each page moves into the file seldom.
   */
  async writeMuch<Result>(task: () => Promise<Result>): Promise<Result> {
    this.largeTasks++;
    try {
      await this.setWalAutoCheckpoint(largeLogPages);
      return await task();
    } finally {
      this.largeTasks--;
      // Where the store is closed by now, that has moved everything.
      if (this.largeTasks === 0) await this.setWalAutoCheckpoint(usualLogPages).catch(() => {});
    }
  }

  getMMapSize(): Promise<number> {
    return this.readPragma("mmap_size");
  }

  async runPragma(sql: string): Promise<void> {
    await this.queryOne(sql);
  }

  getCompileOptions(): Promise<Row[]> {
    return this.query("PRAGMA compile_options;");
  }

  getTableInfo(table: string): Promise<Row[]> {
    return this.query(`PRAGMA table_info(${table});`);
  }

  /** Moves the write-ahead log into the file. */
  async walCheckpoint(): Promise<void> {
    const result = await this.queryOne("PRAGMA wal_checkpoint(TRUNCATE);");
    if (result?.["busy"] !== 0) throw new Error("the write-ahead log is in use");
  }

  /** Reads once what `insertEntity` and `hasColumn` must know of each table. */
  async loadTableColumns(): Promise<void> {
    const columns = await this.query(
      "select t.name as tableName, c.name, c.pk from sqlite_master t, pragma_table_info(t.name) c where t.type='table' order by t.name, c.cid",
    );
    this.tables.clear();
    for (const { tableName, name, pk } of columns as Array<{ tableName: string; name: string; pk: number }>) {
      const table: Table = this.tables.get(tableName) ?? { columns: [] };
      table.columns.push(name);
      if (pk > 0) table.key ??= name;
      this.tables.set(tableName, table);
    }
  }

  /** Ends once the running statements have. Later ones fail. */
  async close(): Promise<void> {
    await this.connectionPool.close();
  }

  private setKeys(records: readonly object[], key: string, ids: readonly number[]): void {
    const transaction = this.transactions.getStore();
    for (const [n, record] of records.entries()) {
      const fields = record as Fields;
      if ((fields[key] ?? undefined) !== undefined) continue;
      fields[key] = ids[n];
      if (transaction?.state === "open") transaction.keyed.push([fields, key]);
    }
  }

  private async readPragma(name: string): Promise<number> {
    return Number((await this.queryOne(`PRAGMA ${name};`))?.[name] ?? 0);
  }

  private getTable(name: string): Table {
    const table = this.tables.get(name);
    if (!table) throw new Error(`can not find table ${name}`);
    return table;
  }

  /** What is left of a task whose transaction has failed would be stored without the rest. */
  private refuseRest(): void {
    if (this.transactions.getStore()?.state === "rolled back") throw new Error("the transaction of this write was rolled back");
  }

  private async run(sql: string, params?: Params, firstOnly?: boolean): Promise<StatementResult> {
    const transaction = this.transactions.getStore();
    if (transaction?.state === "open") return transaction.connection.run(sql, params, firstOnly);
    const isWrite = !/^select/i.test(sql);
    if (isWrite) this.refuseRest();
    return this.connectionPool.use(isWrite, (connection) => connection.run(sql, params, firstOnly));
  }
}

const insertText = (table: string, columns: readonly string[], conflict: Conflict): string =>
  `INSERT ${conflict} INTO ${table} (${columns.join(",")}) values (${columns.map(() => "?").join(",")})`;

const valuesOf = (fields: Fields, columns: readonly string[]): Params => columns.map((column) => fields[column]);

function* valueLists(records: readonly object[], columns: readonly string[]): Generator<Params> {
  for (const record of records) yield valuesOf(record as Fields, columns);
}

/** Packing one for the thread takes about 2 ms at 75 columns a row; the asking thread is free between them. */
const chunkRows = 200;

function* chunksOf(paramLists: Iterable<Params>): Generator<Params[]> {
  let chunk: Params[] = [];
  for (const params of paramLists) {
    if (chunk.push(params) < chunkRows) continue;
    yield chunk;
    chunk = [];
  }
  if (chunk.length > 0) yield chunk;
}
