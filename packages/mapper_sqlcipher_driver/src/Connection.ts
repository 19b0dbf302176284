import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { SQLiteHelper, type Params, type Row } from "@quorvane/nm-db";
import { tableOf, type EntityClass } from "./entity";
import type { MapperEvents } from "./MapperEvents";
import { runMigrations, type Migration } from "./migrations";
import { QueryFailedError } from "./QueryFailedError";
import { Repository } from "./Repository";
import { buildSchema } from "./schema";

export type ConnectionSettings = {
  /** Unique among the open connections of the process. */
  readonly name: string;
  readonly driver: string;
  /** Created when it is missing. */
  readonly file: string;
  /** Enciphers the file. */
  readonly key?: string;
  /** Their tables, columns and indices are created where the file lacks them. */
  readonly entities: readonly EntityClass[];
  /** Those that the file does not record yet run at opening. */
  readonly migrations?: readonly Migration[];
  readonly logger: MapperEvents;
  readonly slowStatementMs: number;
  /** The built program of a database thread. */
  readonly workerFile: URL;
};

const openNames = new Set<string>();

/** Fails with the error of the step that failed; the name can then be opened again. */
export async function openConnection(settings: ConnectionSettings): Promise<Connection> {
  const { name, driver } = settings;
  if (driver !== "sqlite") throw new Error(`Missing driver: ${driver}`);
  if (openNames.has(name)) throw new Error(`connection ${name} is open already`);
  openNames.add(name);
  const connection = new Connection(settings);
  await connection.open();
  return connection;
}

/** A database file seen through the declared entities. */
export class Connection {
  private readonly helper: SQLiteHelper;

  constructor(private readonly settings: ConnectionSettings) {
    const { file, key, workerFile, logger } = settings;
    this.helper = new SQLiteHelper({
      sqliteFilePath: file,
      key,
      connectionPoolSize: 2, // a search goes on beside an import
      workerFile,
      log: {
        info: (...values) => logger.log("info", values.join(" ")),
        warn: (...values) => logger.log("warn", values.join(" ")),
        error: (...values) => logger.log("error", values.join(" ")),
      },
      // All other statements are told of below, with their parameters.
      onSqlError: (error, sql) => /^(begin|commit)/i.test(sql) && logger.logQueryError(error, sql, []),
    });
  }

  /** Once, by `openConnection`. */
  async open(): Promise<void> {
    const { file, entities, migrations = [], logger } = this.settings;
    try {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      await this.query("PRAGMA journal_mode=wal"); // readers go on beside a writer
      await this.transaction(() => buildSchema(this, entities.map(tableOf), logger));
      await runMigrations(this, migrations, logger);
    } catch (error) {
      await this.close();
      throw error;
    }
  }

  getRepository<Entity extends object>(entity: EntityClass<Entity>): Repository<Entity> {
    return new Repository(tableOf(entity), this);
  }

  /**
   * All that the task writes on this connection is stored, or nothing and the call fails as the task did. What others write
   * waits meanwhile, and what they read is what was there before. Within a transaction the task becomes a part of it.
   */
  transaction<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.helper.isInTransaction ? task() : this.helper.runInTransaction(task);
  }

  /** Runs one statement. What comes from outside is bound, in order, to its question marks. */
  query(sql: string, params: Params = []): Promise<Row[]> {
    this.settings.logger.logQuery(sql, params);
    return this.observe(sql, params, () => this.helper.query(sql, params));
  }

  /** Runs a writing statement once for each list of parameters, for all or none, and gives the ids of the added rows. */
  queryForEach(sql: string, paramLists: readonly Params[]): Promise<readonly number[]> {
    for (const params of paramLists) this.settings.logger.logQuery(sql, params);
    return this.observe(sql, [], () => this.helper.runForEach(sql, paramLists));
  }

  async hasTable(name: string): Promise<boolean> {
    return (await this.query("SELECT 1 FROM sqlite_master WHERE type='table' AND name=?", [name])).length > 0;
  }

  async close(): Promise<void> {
    await this.helper.close().finally(() => openNames.delete(this.settings.name));
  }

  private async observe<Result>(sql: string, params: Params, statement: () => Promise<Result>): Promise<Result> {
    const { logger, slowStatementMs } = this.settings;
    const startedAt = performance.now();
    try {
      const result = await statement();
      const timeMs = performance.now() - startedAt;
      if (timeMs > slowStatementMs) logger.logQuerySlow(timeMs, sql, params);
      return result;
    } catch (error) {
      logger.logQueryError(error as Error, sql, params);
      throw new QueryFailedError(error as Error, sql, params);
    }
  }
}
