import { randomUUID } from "node:crypto";
import type { Params, Row, SqlValue } from "@quorvane/nm-db";
import { fromStored, toStored } from "./columnValue";
import type { Connection } from "./Connection";
import { quoted, type Column, type Table } from "./entity";
import { insertStatement, type InsertOptions } from "./insertStatement";

type Fields = Record<string, unknown>;

export type Selection<Entity> = {
  /** The value of a column, or a list of which it holds one. */
  readonly where?: { readonly [Name in keyof Entity]?: Entity[Name] | ReadonlyArray<Entity[Name]> };
  /** What must hold besides: SQL of our own, in which question marks stand for `params`. */
  readonly condition?: string;
  readonly params?: Params;
  readonly order?: { readonly [Name in keyof Entity]?: "ASC" | "DESC" };
  readonly limit?: number;
};

/** Reads and writes the records of one table. */
export class Repository<Entity extends object> {
  private readonly columns: ReadonlyArray<readonly [string, Column]>;

  constructor(
    private readonly table: Table<Entity>,
    private readonly connection: Connection,
  ) {
    this.columns = Object.entries(table.columns);
  }

  async find({ where = {}, condition, params = [], order = {}, limit }: Selection<Entity> = {}): Promise<Entity[]> {
    const values: SqlValue[] = [];
    const terms = Object.entries(where).map(([name, value]) => this.term(name, value, values));
    // Rows picked by several columns are few. The plus keeps SQLite from walking all others in the wanted order to find them.
    const plus = terms.length > 1 ? "+" : "";
    const directions = Object.entries<unknown>(order).map(
      ([name, way]) => `${plus}${quoted(name)} ${way === "DESC" ? "DESC" : "ASC"}`,
    );
    if (condition) terms.push(`(${condition})`);
    const sql =
      `SELECT * FROM ${quoted(this.table.name)}` +
      (terms.length > 0 ? ` WHERE ${terms.join(" AND ")}` : "") +
      (directions.length > 0 ? ` ORDER BY ${directions.join(", ")}` : "") +
      (limit === undefined ? "" : ` LIMIT ${Number(limit)}`);
    const rows = await this.connection.query(sql, [...values, ...params]);
    return rows.map((row) => this.toEntity(row));
  }

  async findOne(selection?: Selection<Entity>): Promise<Entity | undefined> {
    return (await this.find({ ...selection, limit: 1 }))[0];
  }

  /**
   * Adds records without a key and writes the others over their rows, all of them or none. Gives the same records back,
   * with their keys.
   */
  async save<Given extends Entity | readonly Entity[]>(given: Given): Promise<Given> {
    const { key } = this.table;
    const records = (Array.isArray(given) ? given : [given]) as Entity[];
    const assignments = this.columns
      .filter(([name]) => name !== key)
      .map(([name, { role }]) => `${quoted(name)} = ${role === "version" ? `${quoted(name)} + 1` : `EXCLUDED.${quoted(name)}`}`);
    await this.add(records, { onConflict: `(${quoted(key)}) DO UPDATE SET ${assignments.join(", ")}` });
    return given;
  }

  /** Adds a row for every record, all of them or none. */
  async insert(records: readonly Entity[], options?: InsertOptions): Promise<void> {
    await this.add(records, options);
  }

  async remove<Given extends Entity | readonly Entity[]>(given: Given): Promise<Given> {
    const { key } = this.table;
    const records = (Array.isArray(given) ? given : [given]) as Fields[];
    await this.deleteForEach(
      `${quoted(key)} = ?`,
      records.map((record) => [record[key] as SqlValue]),
    );
    return given;
  }

  /** Deletes for each list of parameters the rows that meet the condition, for all lists or none. */
  async deleteForEach(condition: string, paramLists: readonly Params[]): Promise<void> {
    if (paramLists.length === 0) return;
    await this.connection.queryForEach(`DELETE FROM ${quoted(this.table.name)} WHERE ${condition}`, paramLists);
  }

  async clear(): Promise<void> {
    await this.deleteForEach("1", [[]]);
  }

  private async add(records: readonly Entity[], options?: InsertOptions): Promise<void> {
    if (records.length === 0) return;
    const { key, columns } = this.table;
    // Records with the same fields set share a statement, which travels once and stays prepared.
    const groups = new Map<string, { records: Fields[]; params: Params[] }>();
    for (const record of records as readonly Fields[]) {
      if (columns[key]?.key === "uuid") record[key] ??= randomUUID();
      const { sql, params } = insertStatement(this.table, [record], options);
      const group = groups.get(sql) ?? { records: [], params: [] };
      group.records.push(record);
      group.params.push(params);
      groups.set(sql, group);
    }
    const ids = await this.connection.transaction(async () => {
      const given: Array<readonly number[]> = [];
      for (const [sql, { params }] of groups) given.push(await this.connection.queryForEach(sql, params));
      return given;
    });
    if (columns[key]?.key !== "increment") return;
    // Only now: a record must not carry the key of a row that was rolled back.
    for (const [n, group] of [...groups.values()].entries()) {
      for (const [m, record] of group.records.entries()) record[key] ??= ids[n]?.[m];
    }
  }

  private term(name: string, value: unknown, values: SqlValue[]): string {
    const column = this.table.columns[name];
    if (!column) throw new Error(`${this.table.name} has no column ${name}`);
    const wanted = Array.isArray(value) ? paddedList(value) : [value];
    for (const one of wanted) values.push(toStored(column, one));
    return Array.isArray(value) ? `${quoted(name)} IN (${wanted.map(() => "?").join(", ")})` : `${quoted(name)} = ?`;
  }

  private toEntity(row: Row): Entity {
    const entity = new this.table.target() as Fields;
    for (const [name, column] of this.columns) entity[name] = fromStored(column, row[name] ?? null);
    return entity as Entity;
  }
}

/** Filled up with its last value to a power of two, so that lists of all lengths share a few prepared statements. */
function paddedList(values: readonly unknown[]): readonly unknown[] {
  const length = values.length === 0 ? 0 : 2 ** Math.ceil(Math.log2(values.length));
  return Array.from({ length }, (_, n) => values[Math.min(n, values.length - 1)]);
}
