import type { SqlValue } from "@quorvane/nm-db";

type Values = Record<string, SqlValue | undefined>;

/**
 * A table as its row class declares it: the fields of the class are the columns, their defaults give type and default. A
 * field without a default is the key, which the store gives.
 */
export class RowTable<Row extends object> {
  readonly key: string;
  readonly columns: readonly string[];
  private readonly defaults: ReadonlyArray<[string, SqlValue]>;
  private readonly booleans: readonly string[];

  constructor(
    readonly name: string,
    readonly fields: new () => object,
    private readonly rowClass: new () => Row,
  ) {
    const entries = Object.entries(new fields() as Values);
    this.columns = entries.map(([column]) => column);
    this.key = entries.find(([, initial]) => initial === undefined)?.[0] ?? "";
    this.defaults = entries.filter((entry): entry is [string, SqlValue] => entry[1] !== undefined);
    this.booleans = this.defaults.filter(([, initial]) => typeof initial === "boolean").map(([column]) => column);
  }

  /** A key is never given twice: transfers and recent entries hold keys of rows that may be gone. */
  get createText(): string {
    const columns = [`${this.key} integer PRIMARY KEY AUTOINCREMENT NOT NULL`, ...this.columnTexts.values()];
    return `CREATE TABLE IF NOT EXISTS ${this.name} (\n  ${columns.join(",\n  ")}\n);`;
  }

  /** What a file of an earlier version may lack. */
  get columnTexts(): ReadonlyMap<string, string> {
    return new Map(
      this.defaults.map(([column, initial]) => [column, `${column} ${typeOf(initial)} NOT NULL DEFAULT(${literal(initial)})`]),
    );
  }

  /** The columns in which one of the rows has something else than the default. */
  findColumnsIn(rows: readonly Row[]): readonly string[] {
    const found = this.defaults.filter(([column, initial]) => rows.some((row) => row[column as keyof Row] !== initial));
    const hasKey = rows.some((row) => row[this.key as keyof Row] !== undefined);
    return [...(hasKey ? [this.key] : []), ...found.map(([column]) => column)];
  }

  toRow(values: readonly SqlValue[], columns = this.columns): Row {
    return this.fill(new this.rowClass(), columns, values);
  }

  /** The store keeps booleans as 1 and 0. */
  fill<Filled extends object>(filled: Filled, columns: readonly string[], values: readonly SqlValue[]): Filled {
    const fields = filled as Values;
    for (let n = 0; n < columns.length; n += 1) fields[columns[n]!] = values[n];
    for (const column of this.booleans) if (column in fields) fields[column] = Boolean(fields[column]);
    return filled;
  }
}

const types = { string: "text", number: "integer", boolean: "boolean" } as const;
const typeOf = (initial: SqlValue): string => types[typeof initial as keyof typeof types];
const literal = (initial: SqlValue): string => (typeof initial === "string" ? `'${initial}'` : String(Number(initial)));
