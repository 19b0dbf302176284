import type { SqlValue } from "@quorvane/nm-db";
import { toStored } from "./columnValue";
import { quoted, type Column, type Table } from "./entity";

type Target = Pick<Table, "name" | "columns">;

type Statement = { readonly sql: string; readonly params: readonly SqlValue[] };

/** A function in place of a value gives SQL, which enters the statement as it is: for our own expressions only. */
type Values = Readonly<Record<string, unknown>>;

type OrUpdate = {
  /** Columns that take the named parameter of the same name, which the caller supplies. */
  readonly columns?: readonly string[];
  /** Columns that take the value of the row that could not be added. */
  readonly overwrite?: readonly string[];
  /** The columns that must be unique, or the name of a constraint. */
  readonly conflict_target: readonly string[] | string;
};

export type InsertOptions = {
  /** Without them every column is written. */
  readonly columns?: readonly string[];
  readonly orIgnore?: boolean;
  readonly onConflict?: string;
  readonly orUpdate?: OrUpdate;
};

/** Adds records to a declared table, or to a table known by its name only, whose columns are the records' fields. */
export function insertStatement(into: Target | string, records: readonly Values[], options: InsertOptions = {}): Statement {
  const table = typeof into === "string" ? undefined : into;
  const names = insertedColumns(table, records, options.columns);
  const params: SqlValue[] = [];
  const rows = names.length === 0 ? [] : records.map((record) => row(names, record, params, table));
  const sql = [
    `INSERT INTO ${quoted(typeof into === "string" ? into : into.name)}`,
    names.length > 0 ? `(${names.map(quoted).join(", ")})` : "",
    rows.length > 0 ? ` VALUES ${rows.join(", ")}` : " DEFAULT VALUES",
    conflictClauses(options),
  ];
  return { sql: sql.join("").trim(), params };
}

function insertedColumns(table: Target | undefined, records: readonly Values[], chosen?: readonly string[]): readonly string[] {
  if (!table) return [...new Set(records.flatMap(Object.keys))];
  const declared = Object.keys(table.columns);
  return chosen ? declared.filter((name) => chosen.includes(name)) : declared;
}

function row(names: readonly string[], record: Values, params: SqlValue[], table?: Target): string {
  const bind = (value: SqlValue): string => {
    params.push(value);
    return "?";
  };
  const expressions = names.map((name) => {
    const column: Column = table?.columns[name] ?? { type: "text" };
    const value = record[name];
    if (column.role === "version") return "1";
    if (column.role === "discriminator") return bind(table?.name ?? null);
    if (typeof value === "function") return String(value());
    if (value !== undefined && value !== null) return bind(toStored(column, value));
    return column.default === undefined ? "NULL" : sqlLiteral(column.default);
  });
  return `(${expressions.join(", ")})`;
}

export const sqlLiteral = (value: string | number | boolean): string =>
  typeof value === "string" ? `'${value.replaceAll("'", "''")}'` : String(Number(value));

function conflictClauses({ orIgnore = false, onConflict, orUpdate }: InsertOptions): string {
  const clauses = [orIgnore ? " ON CONFLICT DO NOTHING " : "", onConflict ? ` ON CONFLICT ${onConflict}` : ""];
  if (!orUpdate) return clauses.join("");
  const { columns, overwrite, conflict_target: on } = orUpdate;
  const target = typeof on === "string" ? ` ON CONSTRAINT ${on} ` : ` ( ${on.join(", ")} ) `;
  const update = (assignments: string): string => ` ON CONFLICT ${target} DO UPDATE SET ${assignments}`;
  if (columns) clauses.push(update(columns.map((name) => `${name} = :${name}`).join(", ")));
  if (overwrite) clauses.push(update(overwrite.map((name) => `${name} = EXCLUDED.${name}`).join(", ")));
  return clauses.join("");
}
