import { SQLiteOpenHelper, type SQLiteHelper } from "@quorvane/nm-db";
import { entryFile } from "@/common/entryFile";
import { FaultlogHelper } from "@/common/node/FaultlogHelper";
import { markStore } from "@/common/node/storeMark";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { isUnreadable } from "@/node/model/db_model/logger/databaseDamage";
import { openOrReplace } from "@/node/model/setStoreAside";

const log = new Logger("BaseSQLiteOpenHelper");

/** What the stores of the program have in common. */
export abstract class BaseSQLiteOpenHelper extends SQLiteOpenHelper {
  private readonly opening: { isDone: boolean };

  constructor(
    private readonly file: string,
    checkNeedShowMalformedError: () => Promise<void>,
  ) {
    const opening = { isDone: false };
    super({
      sqliteFilePath: file,
      connectionPoolSize: 4,
      workerFile: entryFile("sqliteWorker"),
      log,
      onSqlError: (error, sql) => {
        const errorCode = error.code ?? "";
        log.error(`onSqlError, sql=${sql},code=${errorCode}`, error.message);
        // Damage that the opening finds is mended by it.
        if (opening.isDone && isUnreadable(error)) {
          remember(file);
          void checkNeedShowMalformedError();
        }
        FaultlogHelper.captureMessage(sql);
        lumiq.onEvent("sqlite_sql_error", { errorCode, sql });
      },
    });
    this.opening = opening;
  }

  /** Nobody is kept out by a damaged file: what it held comes from the server again. */
  override open(): Promise<SQLiteHelper> {
    return openOrReplace(this.file, async () => {
      const helper = await super.open();
      this.opening.isDone = true;
      return helper;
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

/** The program goes on with the file as well as it can; the next start begins a new one. */
function remember(file: string): void {
  try {
    markStore(file);
  } catch (error) {
    log.error(`${file} is damaged, and can't be marked:`, error);
  }
}
