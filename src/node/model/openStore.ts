import { openConnection, type Connection, type ConnectionSettings } from "@quorvane/mapper_sqlcipher_driver";
import { entryFile } from "@/common/entryFile";

type Settings = Omit<ConnectionSettings, "driver" | "slowStatementMs" | "workerFile">;

export const openStore = (settings: Settings): Promise<Connection> =>
  openConnection({ ...settings, driver: "sqlite", slowStatementMs: 1, workerFile: entryFile("sqliteWorker") });

/** Runs all migrations, each time anew: what they have done is not remembered in the file. */
export async function migrateStore(settings: Omit<Settings, "entities">): Promise<void> {
  const connection = await openStore({ ...settings, entities: [] });
  await connection.query("DELETE FROM migrations").finally(() => connection.close());
}
