import { setImmediate } from "node:timers/promises";
import type { Params, Row as StoredRow, SQLiteHelper, SqlValue } from "@quorvane/nm-db";
import { inChunks } from "@/common/utils/inChunks";
import { askTogether } from "@/node/lib/askTogether";
import type { RowTable } from "@/node/model/db_model/user_domain_model/RowTable";

/** Lists of ids and the like are bound as one value: one statement does for all of them, and thousands are found at once. */
export const inList = "in (select value from json_each(?))";

/** Other statements get their turn after so many. */
export const idsPerStatement = 1000;

/** Reading so many takes some milliseconds. */
const rowsPerTurn = 500;

const longList = 100;

export type OneOrMore<Value> = Value | readonly Value[];

export const toList = <Value>(values: OneOrMore<Value>): readonly Value[] =>
  Array.isArray(values) ? (values as readonly Value[]) : [values as Value];

/** What the tables of an account's store have in common. Conditions are our own text; every value is bound. */
export class TableController<Row extends object> {
  constructor(
    private readonly store: () => Promise<SQLiteHelper>,
    protected readonly table: RowTable<Row>,
  ) {}

  /** For statements of the caller's own. */
  getSqliteHelper(): Promise<SQLiteHelper> {
    return this.store();
  }

  /** Answers the store that has the rows now. */
  protected async insert(rows: OneOrMore<Row>): Promise<SQLiteHelper> {
    const store = await this.store();
    const { name, key } = this.table;
    // No row can be in the way of one without a key, and looking for it takes as long as writing.
    const conflict = toList(rows).every((row) => row[key as keyof Row] === undefined) ? "" : "OR REPLACE";
    // Most columns of a long list have their defaults. Each other choice of columns is a statement that stays prepared. Others than the
    // table's own are of a later version of the program, and have defaults, too.
    const columns = toList(rows).length < longList ? this.table.columns : this.table.findColumnsIn(toList(rows));
    await store.insertEntityList(name, toList(rows), conflict, columns);
    return store;
  }

  /** `condition` may go on with an order and a limit. */
  protected async find(condition: string, params: Params = []): Promise<Row[]> {
    const store = await this.store();
    return this.select(store, this.table.columns, condition, params, (values) => this.table.toRow(values));
  }

  protected async findOne(condition: string, params: Params): Promise<Row | null> {
    return (await this.find(`${condition} limit 1`, params))[0] ?? null;
  }

  protected async findIn(column: string, values: readonly (string | number)[], condition = "true"): Promise<Row[]> {
    const found: Row[] = [];
    for (const chunk of inChunks([...new Set(values)], idsPerStatement))
      for (const row of await this.find(`${column} ${inList} and ${condition}`, [JSON.stringify(chunk)])) found.push(row);
    return found;
  }

  /** Single questions of one moment go to the store as one. Those of a transaction stay in it. */
  protected askedTogether<Question, Answer>(
    answerAll: (questions: readonly Question[]) => Promise<readonly Answer[]>,
  ): (question: Question) => Promise<Answer> {
    const ask = askTogether(answerAll);
    return async (question) => {
      const { isInTransaction } = await this.store();
      return isInTransaction ? (await answerAll([question]))[0]! : ask(question);
    };
  }

  /** A row for each of the keys. Callers change their rows, so nobody shares one. */
  protected handOut<Key>(rows: readonly Row[], keyOf: (row: Row) => Key, keys: readonly Key[]): Array<Row | null> {
    const found = new Map<Key, Row>();
    for (const row of rows) if (!found.has(keyOf(row))) found.set(keyOf(row), row);
    const given = new Set<Row>();
    return keys.map((key) => {
      const row = found.get(key) ?? null;
      if (row === null) return null;
      if (given.has(row)) return Object.assign(this.table.toRow([], []), row);
      given.add(row);
      return row;
    });
  }

  /** Rows with some of their columns. The others have their defaults: callers answer a type without them. */
  protected async findPartly(columns: readonly string[], condition: string, params: Params): Promise<Row[]> {
    return this.select(await this.store(), columns, condition, params, (values) => this.table.toRow(values, columns));
  }

  /** Some columns as plain records. */
  protected async findFields(columns: readonly string[], condition: string, params: Params): Promise<StoredRow[]> {
    const store = await this.store();
    this.checkColumns(store, columns);
    return this.select(store, columns, condition, params, (values) => this.table.fill({}, columns, values));
  }

  protected async count(condition: string, params: Params): Promise<number> {
    const store = await this.store();
    const found = await store.queryOne(`select count(*) as count from ${this.table.name} where ${condition}`, params);
    return Number(found?.["count"]);
  }

  protected async countIn(column: string, values: readonly (string | number)[], condition: string): Promise<number> {
    let count = 0;
    for (const chunk of inChunks([...new Set(values)], idsPerStatement))
      count += await this.count(`${column} ${inList} and ${condition}`, [JSON.stringify(chunk)]);
    return count;
  }

  /** Writes the columns of the record to every row that meets the condition. */
  protected async update(values: Readonly<Record<string, unknown>>, condition: string, params: Params): Promise<void> {
    const store = await this.store();
    const columns = Object.keys(values).filter((column) => values[column] !== undefined);
    if (columns.length === 0) return;
    const sql = `update ${this.table.name} set ${this.settings(store, columns)} where ${condition}`;
    await store.update(sql, [...columns.map((column) => values[column] as Params[number]), ...params]);
  }

  /** Writes of each row only the columns that `columnsOf` names, by its key. All rows or none. Answers their store. */
  protected async updateRows<Given extends Partial<Row>>(
    rows: readonly Given[],
    columnsOf: (row: Given) => readonly string[],
  ): Promise<SQLiteHelper> {
    const store = await this.store();
    const { name, key } = this.table;
    const groups = new Map<string, Params[]>();
    for (const row of rows) {
      const columns = columnsOf(row);
      const sql = `update ${name} set ${this.settings(store, columns)} where ${key}=?`;
      const values = [...columns, key].map((column) => row[column as keyof Row] as Params[number]);
      const group = groups.get(sql);
      if (group) group.push(values);
      else groups.set(sql, [values]);
    }
    const write = async (): Promise<void> => {
      for (const [sql, values] of groups) await store.runForEach(sql, values);
    };
    await (groups.size > 1 ? store.runTogether(write) : write());
    return store;
  }

  protected async deleteWhere(condition: string, params: Params): Promise<void> {
    await (await this.store()).delete(`delete from ${this.table.name} where ${condition}`, params);
  }

  protected async deleteIn(
    column: string,
    values: readonly (string | number)[],
    condition: string,
    params: Params,
  ): Promise<void> {
    for (const chunk of inChunks(values, idsPerStatement)) {
      await this.deleteWhere(`${condition} and ${column} ${inList}`, [...params, JSON.stringify(chunk)]);
    }
  }

  /** Each row travels as one text: eighty values cost the binding three times as much, and numbers stay what JSON can hold. */
  private async select<Found>(
    store: SQLiteHelper,
    columns: readonly string[],
    condition: string,
    params: Params,
    read: (values: readonly SqlValue[]) => Found,
  ): Promise<Found[]> {
    const sql = `select json_array(${columns.join(",")}) as list from ${this.table.name} where ${condition}`;
    const found: Found[] = [];
    for (const part of inChunks(await store.query(sql, params), rowsPerTurn)) {
      if (found.length > 0) await setImmediate(); // pages are answered in between
      for (const { list } of part) found.push(read(JSON.parse(list as string) as SqlValue[]));
    }
    return found;
  }

  private settings(store: SQLiteHelper, columns: readonly string[]): string {
    this.checkColumns(store, columns);
    return columns.map((column) => `${column}=?`).join(",");
  }

  /** Callers name columns, and names can't be bound. */
  private checkColumns(store: SQLiteHelper, columns: readonly string[]): void {
    const unknown = columns.find((column) => !store.hasColumn(this.table.name, column));
    if (unknown !== undefined) throw new Error(`${this.table.name} has no column ${unknown}`);
  }
}
