import { SQLiteOpenHelper, type SQLiteHelper } from "@quorvane/nm-db";
import { entryFile } from "@/common/entryFile";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { isUnreadable } from "@/node/model/db_model/logger/databaseDamage";

const log = new Logger("BaseSQLiteOpenHelper");

/** What the stores of the program have in common. */
export abstract class BaseSQLiteOpenHelper extends SQLiteOpenHelper {
  constructor(sqliteFilePath: string, checkNeedShowMalformedError: () => Promise<void>) {
    super({
      sqliteFilePath,
      connectionPoolSize: 4,
      workerFile: entryFile("sqliteWorker"),
      log,
      onSqlError: (error, sql) => {
        const errorCode = error.code ?? "";
        log.error(`onSqlError, sql=${sql},code=${errorCode}`, error.message);
        if (isUnreadable(error)) void checkNeedShowMalformedError();
        FaultlogHelper.captureMessage(sql);
        lumiq.onEvent("sqlite_sql_error", { errorCode, sql });
      },
    });
  }

  /** The log may have grown large while the program ran; it is moved into the file while nobody reads. */
  override async onConfigure(helper: SQLiteHelper): Promise<void> {
    const startedAt = Date.now();
    let checkPointSuccess = 1;
    try {
      await helper.walCheckpoint();
    } catch (error) {
      checkPointSuccess = 0;
      log.warn("walCheckpoint fail", error);
    }
    lumiq.onEvent("sqlite_checkpoint", { checkPointSuccess, checkpointTime: Date.now() - startedAt });
  }

  /** The statement adds the column to a file of an earlier version. */
  protected async ensureHasColumn(helper: SQLiteHelper, table: string, column: string, sql: string): Promise<void> {
    if (helper.hasColumn(table, column)) return;
    log.info(`add colume ${table}[${column}] `, sql);
    await helper.exec(sql);
  }

  protected async ensureRenameColumn(helper: SQLiteHelper, table: string, from: string, to: string): Promise<void> {
    if (!helper.hasColumn(table, from)) return;
    const name = from === "check" ? `"${from}"` : from; // a word of SQL
    const sql = `ALTER TABLE ${table} RENAME ${name} TO ${to}`;
    log.info(`rename colume ${table}[${name}] to [${to}] `, sql);
    await helper.exec(sql);
  }
}
