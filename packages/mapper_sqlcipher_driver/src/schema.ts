/*
 * Adds to a database what its table declarations ask for and it lacks. `buildSchema` takes the
 * tables in turn: a missing one is created whole, an existing one gets its missing columns, and
 * only then come the indices, since an index may need a column added just before. It logs each
 * changing statement before running it, so the log also names one that fails.
 */
import type { Connection } from "./Connection";
import { quoted, type Column, type Table } from "./entity";
import { sqlLiteral } from "./insertStatement";
import type { MapperEvents } from "./MapperEvents";

const sqlTypes = {
  integer: "integer",
  real: "real",
  text: "text",
  boolean: "boolean",
  datetime: "datetime",
  list: "text",
  json: "text",
} as const satisfies Record<Column["type"], string>;

/** Creates what the file lacks. What it has beyond the declarations, or in another form, stays. */
export async function buildSchema(
  connection: Connection,
  tables: readonly Table[],
  logger: Pick<MapperEvents, "logSchemaBuild">,
): Promise<void> {
  const run = async (sql: string): Promise<void> => {
    logger.logSchemaBuild(sql);
    await connection.query(sql);
  };
  for (const table of tables) {
    if (await connection.hasTable(table.name)) await addMissingColumns(connection, table, run);
    else await run(`CREATE TABLE ${quoted(table.name)} (${Object.entries(table.columns).map(columnSql).join(", ")})`);
    const existing = await connection.query("select name from pragma_index_list(?)", [table.name]);
    for (const { columns, isUnique, where } of table.indices) {
      // Table `note` with columns `a` and `b` gives `IDX_note_a_b`. Uniqueness and condition are
      // not in the name, so a change of them alone leaves the old index.
      const name = `IDX_${table.name}_${columns.join("_")}`;
      if (existing.some((index) => index["name"] === name)) continue;
      const condition = where ? ` WHERE ${where}` : "";
      const kind = isUnique ? "UNIQUE INDEX" : "INDEX";
      await run(`CREATE ${kind} ${quoted(name)} ON ${quoted(table.name)} (${columns.map(quoted).join(", ")})${condition}`);
    }
  }
}

export async function addMissingColumns(
  connection: Connection,
  table: Table,
  run: (sql: string) => Promise<unknown> = (sql) => connection.query(sql),
): Promise<void> {
  const existing = new Set(
    (await connection.query("select name from pragma_table_info(?)", [table.name])).map(({ name }) => name),
  );
  for (const column of Object.entries(table.columns)) {
    // SQLite can't add a primary key this way, nor, to a table with rows, a NOT NULL column
    // without a default.
    if (!existing.has(column[0])) await run(`ALTER TABLE ${quoted(table.name)} ADD COLUMN ${columnSql(column)}`);
  }
}

/**
 * Only an explicit `false` makes a column NOT NULL; an `isNullable` left out adds nothing.
 */
function columnSql([name, { type, key, isNullable, default: initial }]: [string, Column]): string {
  // AUTOINCREMENT never gives the id of a removed row again: a record that was read before keeps meaning its own row.
  const rest =
    (key === "increment" ? " PRIMARY KEY AUTOINCREMENT NOT NULL" : key ? " PRIMARY KEY NOT NULL" : "") +
    (isNullable === false ? " NOT NULL" : "") +
    (initial === undefined ? "" : ` DEFAULT ${sqlLiteral(initial)}`);
  return `${quoted(name)} ${sqlTypes[type]}${rest}`;
}
