import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { SQLiteHelper } from "./SQLiteHelper";
import type { SQLiteOptions } from "./SQLiteOptions";

/** Opens one kind of store. A store derives from it and says what its file must hold. */
export abstract class SQLiteOpenHelper {
  constructor(private readonly sqliteOptions: SQLiteOptions) {}

  /** The schema version that the code expects. */
  abstract getVersion(): number;

  /** Creates what is missing. It runs at every open, before the upgrade. */
  abstract onCreate(helper: SQLiteHelper): Promise<void>;

  /** Brings an older file up to the code's version. */
  async onUpgrade(_helper: SQLiteHelper, _fileVersion: number, _codeVersion: number): Promise<void> {}

  /** Brings a newer file down to the code's version. */
  async onDowngrade(_helper: SQLiteHelper, _fileVersion: number, _codeVersion: number): Promise<void> {}

  /** Runs at every open, when the file has its schema. */
  async onConfigure(_helper: SQLiteHelper): Promise<void> {}

  async open(): Promise<SQLiteHelper> {
    const { sqliteFilePath } = this.sqliteOptions;
    await mkdir(dirname(sqliteFilePath), { recursive: true, mode: 0o700 });
    // Whoever closes the file last removes its log.
    const helper = new SQLiteHelper(this.sqliteOptions, existsSync(`${sqliteFilePath}-wal`));
    try {
      await helper.setJournalMode("wal"); // readers go on beside a writer
      const fileVersion = await helper.getVersion();
      await helper.runInTransaction(() => this.onCreate(helper));
      if (fileVersion !== this.getVersion()) await this.changeVersion(helper, fileVersion);
      await this.onConfigure(helper);
      await helper.loadTableColumns();
      return helper;
    } catch (error) {
      await helper.close();
      throw error;
    }
  }

  /** A file that can't be brought to the code's version stays as it was and serves so; the next open tries again. */
  private async changeVersion(helper: SQLiteHelper, fileVersion: number): Promise<void> {
    const codeVersion = this.getVersion();
    try {
      await helper.runInTransaction(async () => {
        await (fileVersion < codeVersion
          ? this.onUpgrade(helper, fileVersion, codeVersion)
          : this.onDowngrade(helper, fileVersion, codeVersion));
        await helper.setVersion(codeVersion);
      });
    } catch (error) {
      this.sqliteOptions.log.error("open sqlitehelper fail ", error);
    }
  }
}
