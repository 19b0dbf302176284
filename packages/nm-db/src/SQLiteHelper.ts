import { SQLiteConnectionPool } from "./SQLiteConnectionPool";
import type { SQLiteOptions } from "./SQLiteOptions";
import type { Params, Row, SqlValue, WriteResult } from "./statement";

type Table = { readonly columns: string[]; key?: string };

/** Every statement of one database file goes through its helper. Table and column names in the text come from our own schema. */
export class SQLiteHelper {
  private readonly connectionPool: SQLiteConnectionPool;
  private readonly tables = new Map<string, Table>();

  constructor(options: SQLiteOptions) {
    this.connectionPool = new SQLiteConnectionPool(options);
  }

  async query(sql: string, params?: Params): Promise<Row[]> {
    return (await this.connectionPool.use((connection) => connection.run(sql, params))).rows;
  }

  async queryOne(sql: string, params?: Params): Promise<Row | undefined> {
    return (await this.connectionPool.use((connection) => connection.run(sql, params, true))).rows[0];
  }

  /** The first row as an instance of the class: columns that the row lacks keep the class's defaults. */
  async queryEntity<Entity extends object>(entity: new () => Entity, sql: string, params?: Params): Promise<Entity | undefined> {
    const row = await this.queryOne(sql, params);
    return row && Object.assign(new entity(), row);
  }

  async exec(sql: string): Promise<void> {
    await this.connectionPool.use((connection) => connection.run(sql));
  }

  /**
   * Writes the record's fields that are columns. With its key set it replaces that row, without it adds one and gets the
   * new key.
   */
  async insertEntity(table: string, record: object): Promise<WriteResult> {
    const known = this.tables.get(table);
    if (!known) throw new Error(`can not find table ${table}`);
    const { columns, key } = known;
    const fields = record as Record<string, SqlValue | undefined>;
    const marks = columns.map(() => "?").join(",");
    const sql = `INSERT OR REPLACE INTO ${table} (${columns.join(",")}) values (${marks})`;
    const values = columns.map((column) => fields[column]);
    const { lastID, changes } = await this.connectionPool.use((connection) => connection.run(sql, values));
    if (key) fields[key] ??= lastID;
    return { lastID, changes };
  }

  async getVersion(): Promise<number> {
    return Number((await this.queryOne("PRAGMA user_version;"))?.["user_version"] ?? 0);
  }

  async setVersion(version: number): Promise<void> {
    await this.exec(`PRAGMA user_version=${version};`);
  }

  /** Reads once what `insertEntity` must know of each table. */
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

  async close(): Promise<void> {
    await this.connectionPool.close();
  }
}
