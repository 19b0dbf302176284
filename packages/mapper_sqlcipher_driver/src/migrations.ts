import type { Connection } from "./Connection";
import { tableOf, type EntityClass } from "./entity";
import { insertStatement } from "./insertStatement";
import type { MapperEvents } from "./MapperEvents";
import { addMissingColumns } from "./schema";

export type Migration = {
  /** Recorded in the file; ends in the time it was written, in ms. */
  readonly name: string;
  up(connection: Connection): Promise<void>;
};

/** Gives an existing table the columns of its entity that it lacks. */
export const addColumnMigration = (name: string, entity: EntityClass): Migration => ({
  name,
  async up(connection) {
    const table = tableOf(entity);
    if (await connection.hasTable(table.name)) await addMissingColumns(connection, table);
  },
});

/** Runs those that the file's table `migrations` does not name, each stored together with its record. */
export async function runMigrations(
  connection: Connection,
  migrations: readonly Migration[],
  logger: Pick<MapperEvents, "logMigration">,
): Promise<void> {
  if (migrations.length === 0) return;
  await connection.query(
    'CREATE TABLE IF NOT EXISTS "migrations" ("id" integer PRIMARY KEY AUTOINCREMENT NOT NULL, "timestamp" bigint NOT NULL, "name" varchar NOT NULL)',
  );
  const done = new Set((await connection.query('select "name" from "migrations"')).map(({ name }) => name));
  for (const migration of migrations.filter(({ name }) => !done.has(name))) {
    await connection.transaction(async () => {
      await migration.up(connection);
      const writtenAt = Number(/\d{13}$/.exec(migration.name)?.[0] ?? 0);
      const { sql, params } = insertStatement("migrations", [{ timestamp: writtenAt, name: migration.name }]);
      await connection.query(sql, params);
    });
    logger.logMigration(`Migration ${migration.name} has been executed successfully.`);
  }
}
