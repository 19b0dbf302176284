import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { SQLiteHelper } from "./SQLiteHelper";
import type { SQLiteOptions } from "./SQLiteOptions";

/** Opens one kind of store. A store derives from it and says what its file must hold. */
export abstract class SQLiteOpenHelper {
  constructor(private readonly options: SQLiteOptions) {}

  /** The schema version that the code expects. */
  abstract getVersion(): number;

  /** Creates what is missing. It runs at every open. */
  abstract onCreate(helper: SQLiteHelper): Promise<void>;

  async open(): Promise<SQLiteHelper> {
    await mkdir(dirname(this.options.sqliteFilePath), { recursive: true, mode: 0o700 });
    const helper = new SQLiteHelper(this.options);
    try {
      await helper.exec("PRAGMA journal_mode=wal;"); // readers go on beside a writer
      await this.onCreate(helper);
      if ((await helper.getVersion()) !== this.getVersion()) await helper.setVersion(this.getVersion());
      await helper.loadTableColumns();
      return helper;
    } catch (error) {
      await helper.close();
      throw error;
    }
  }
}
