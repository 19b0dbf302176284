import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { tableOf } from "./entity";
import { addColumnMigration, declareEntity, openConnection, type Connection, type ConnectionSettings } from "./index";
import { insertStatement } from "./insertStatement";

class Note {
  id?: number;
  title = "";
  size?: number;
  done = false;
  at?: Date;
  tags: string[] = [];
  more: unknown;
  version?: number;
}
declareEntity(
  Note,
  "Note",
  {
    id: { type: "integer", key: "increment" },
    title: { type: "text" },
    size: { type: "integer", default: 5 },
    done: { type: "boolean" },
    at: { type: "datetime" },
    tags: { type: "list" },
    more: { type: "json" },
    version: { type: "integer", role: "version" },
  },
  [{ columns: ["title"] }],
);
class Tag {
  id?: string;
  name = "";
}
declareEntity(Tag, "Tag", { id: { type: "text", key: "uuid" }, name: { type: "text" } });

const logger = {
  logQuery: vi.fn(),
  logQueryError: vi.fn(),
  logQuerySlow: vi.fn(),
  logSchemaBuild: vi.fn(),
  logMigration: vi.fn(),
  log: vi.fn(),
};
const folder = mkdtempSync(join(tmpdir(), "nb-mapper-"));
let connection: Connection;
const open = (settings: Partial<ConnectionSettings> = {}): Promise<Connection> =>
  openConnection({
    name: "notes",
    driver: "sqlite",
    file: join(folder, "made at open", "notes.sqlite"),
    entities: [Note, Tag],
    logger,
    slowStatementMs: 1_000,
    workerFile: new URL("./sqliteWorker.js", process.env["NB_BUILT"]),
    ...settings,
  });

beforeEach(async () => {
  connection = await open();
});
afterEach(async () => {
  await connection.close();
  rmSync(folder, { recursive: true });
  vi.clearAllMocks();
});

const note = tableOf(Note);
const two = ["title", "size"];
const inserts = [
  { name: "nothing at all", into: "Note", records: [{}], sql: `INSERT INTO "Note" DEFAULT VALUES`, params: [] },
  {
    name: "a default, no value, and SQL in place of a value",
    into: note,
    records: [{ title: null }, { title: () => "upper('a')", size: 7 }],
    options: { columns: two },
    sql: `INSERT INTO "Note"("title", "size") VALUES (NULL, 5), (upper('a'), ?)`,
    params: [7],
  },
  {
    name: "rows that exist, left alone",
    into: "Note",
    records: [{ title: "a" }],
    options: { orIgnore: true },
    sql: `INSERT INTO "Note"("title") VALUES (?) ON CONFLICT DO NOTHING`,
    params: ["a"],
  },
  {
    name: "rows that exist, written over",
    into: note,
    records: [{ title: "a", size: 1 }],
    options: { columns: two, orUpdate: { conflict_target: ["title", "size"], overwrite: ["size"], columns: ["title"] } },
    sql:
      `INSERT INTO "Note"("title", "size") VALUES (?, ?) ON CONFLICT  ( title, size )  DO UPDATE SET title = :title` +
      ` ON CONFLICT  ( title, size )  DO UPDATE SET size = EXCLUDED.size`,
    params: ["a", 1],
  },
];
test.each(inserts)("the insert statement for $name", ({ into, records, options, sql, params }) => {
  expect(insertStatement(into, records, options)).toEqual({ sql, params });
});

test("records get their keys, read back as they were, and are written over from then on", async () => {
  const notes = connection.getRepository(Note);
  const at = new Date(1_600_000_000_000);
  const first = Object.assign(new Note(), { title: "a", at, tags: ["x", "y"], more: { deep: [1] }, done: true });
  const [saved, second] = await notes.save([first, new Note()]);
  expect([saved, second]).toMatchObject([{ id: 1 }, { id: 2 }]);
  await notes.save(Object.assign(first, { title: "b" }));
  expect(await notes.find({ order: { id: "DESC" } })).toEqual([
    { id: 2, title: "", size: 5, done: false, at: null, tags: [], more: null, version: 1 },
    { id: 1, title: "b", size: 5, done: true, at, tags: ["x", "y"], more: { deep: [1] }, version: 2 },
  ]);
  await notes.remove(first);
  expect(await notes.findOne({ where: { title: ["b", ""] } })).toMatchObject({ id: 2 });

  const tags = connection.getRepository(Tag);
  const given = await tags.save([new Tag(), new Tag()]);
  expect(await tags.find({ where: { id: given.map(({ id }) => id) } })).toHaveLength(2);
});

test("a transaction that fails leaves nothing, and the records without the keys they had in it", async () => {
  const notes = connection.getRepository(Note);
  await connection.query("CREATE UNIQUE INDEX once ON Note(title)");
  const records = ["a", "b", "a"].map((title) => Object.assign(new Note(), { title }));
  await expect(notes.save(records)).rejects.toMatchObject({ name: "QueryFailedError", code: "SQLITE_CONSTRAINT_UNIQUE" });
  expect(logger.logQueryError).toHaveBeenCalledOnce();
  expect(records.map(({ id }) => id)).toEqual([undefined, undefined, undefined]);
  expect(await notes.find()).toEqual([]);
});

test("an older file gets the columns and indices that it lacks, by opening or by a migration that runs once", async () => {
  await connection.query("DROP INDEX IDX_Note_title");
  for (const column of ["size", "tags"]) await connection.query(`ALTER TABLE Note DROP COLUMN ${column}`);
  await connection.query("INSERT INTO Note(title) VALUES ('old')");
  await connection.close();
  const migrations = [addColumnMigration("Note_AddColumn1551352115000", Note)];
  for (const runs of [1, 1]) {
    connection = await open({ entities: [], migrations });
    expect(logger.logMigration).toHaveBeenCalledTimes(runs);
    await connection.close();
  }
  connection = await open();
  expect(logger.logSchemaBuild).toHaveBeenLastCalledWith(`CREATE INDEX "IDX_Note_title" ON "Note" ("title")`);
  expect(await connection.getRepository(Note).find()).toMatchObject([{ title: "old", size: 5 }]);
});

test("a name opens once at a time, and again after a failure", async () => {
  await expect(open()).rejects.toThrow("open already");
  await expect(open({ name: "other", driver: "mysql" })).rejects.toThrow("Missing driver: mysql");
  const broken = { name: "broken", migrations: [{ name: "broken", up: () => Promise.reject(new Error("no")) }] };
  await expect(open(broken)).rejects.toThrow("no");
  await (await open({ name: "broken" })).close();
});
