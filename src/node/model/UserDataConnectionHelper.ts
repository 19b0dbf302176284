import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Connection, MapperEvents } from "@quorvane/mapper_sqlcipher_driver";
import PQueue from "p-queue";
import { Logger } from "@/common/logsink";
import { TimingLogger } from "@/common/TimingLogger";
import { ClassList, MigrationClassList } from "@/node/model/db_model/SqlModelExport";
import type { SQLitePathUtils, StoreOwner } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { migrateStore, openStore } from "@/node/model/openStore";

const log = new Logger("node/model/MapperConnectionHelp");

/** The mapper's way into the stores of files and spaces, which the program's own tables reach without it. */
export class UserDataConnectionHelper {
  private readonly connections = new Map<string, Connection>();
  private readonly connectionQueue = new PQueue({ concurrency: 1 });
  private migration?: Promise<void>;

  constructor(
    private readonly storeFolder: string,
    private readonly paths: Pick<SQLitePathUtils, "getUserDBFilePath">,
    private readonly createLogger: () => MapperEvents,
  ) {}

  /** The open store of an account in a company, once the migration of all stores has run. */
  async getUserDataConnection(owner: StoreOwner): Promise<Connection> {
    await (this.migration ??= this.doSimpleAddColumnMigration());
    return this.connectionQueue.add(async () => {
      const file = await this.paths.getUserDBFilePath(owner);
      const name = `${basename(file, ".sqlite")}_connection`;
      const connection =
        this.connections.get(name) ?? (await openStore({ name, file, entities: ClassList, logger: this.createLogger() }));
      this.connections.set(name, connection);
      return connection;
    });
  }

  /** Gives the stores of all accounts the columns that their tables have got since. One that fails is left as it is. */
  async doSimpleAddColumnMigration(): Promise<void> {
    log.info("MapperConnectionHelper.doSimpleAddColumnMigration start");
    const timing = new TimingLogger("mapper-_doSimpleAddColumnMigration");
    for (const fileName of await readdir(this.storeFolder)) {
      if (!/^uin(?!Contact).*\.sqlite$/.test(fileName)) continue;
      const name = `_tempConnection_${basename(fileName, ".sqlite")}`;
      const file = join(this.storeFolder, fileName);
      try {
        await migrateStore({ name, file, migrations: MigrationClassList, logger: this.createLogger() });
        timing.addSplit(`migrationForUserData, databaseFileName is: ${fileName}`);
      } catch (error) {
        log.error(`MapperConnectionHelper:migrationForUserDataV2, databaseFileName ${fileName} error`, error);
      }
    }
    timing.dumpToLog();
    log.info("MapperConnectionHelper.doSimpleAddColumnMigration finished");
  }

  async close(): Promise<void> {
    for (const connection of this.connections.values()) await connection.close();
    this.connections.clear();
  }
}
