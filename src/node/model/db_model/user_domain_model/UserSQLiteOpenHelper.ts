/*
 * Creates the tables of an account's store, adds the columns that tables of an earlier version
 * lack, and then builds the indexes.
 */
import type { SQLiteHelper } from "@quorvane/nm-db";
import { BaseSQLiteOpenHelper } from "@/node/model/db_model/BaseSQLiteOpenHelper";
import { userIndexTexts, userTables } from "@/node/model/db_model/user_domain_model/tables";

/** Opens a store that holds an account's files, spaces, companies and recent files. */
export class UserSQLiteOpenHelper extends BaseSQLiteOpenHelper {
  getVersion(): number {
    return 1;
  }

  async onCreate(helper: SQLiteHelper): Promise<void> {
    for (const { createText } of userTables) await helper.createTable(createText);
    await helper.loadTableColumns();
    for (const { name, columnTexts } of userTables) {
      for (const [column, text] of columnTexts) {
        await this.ensureHasColumn(helper, name, column, `ALTER TABLE ${name} ADD COLUMN ${text}`);
      }
    }
    // Comes last: SQLite refuses an index on a column that is missing, and an older table may have
    // got it only in the loop above.
    for (const text of userIndexTexts) await helper.exec(text);
  }
}
