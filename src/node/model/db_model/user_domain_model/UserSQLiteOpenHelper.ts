import type { SQLiteHelper } from "@quorvane/nm-db";
import { BaseSQLiteOpenHelper } from "@/node/model/db_model/BaseSQLiteOpenHelper";
import { userTableTexts } from "@/node/model/db_model/user_domain_model/tables";

/** Opens a store that holds an account's files, spaces, companies and recent files. */
export class UserSQLiteOpenHelper extends BaseSQLiteOpenHelper {
  getVersion(): number {
    return 1;
  }

  async onCreate(helper: SQLiteHelper): Promise<void> {
    for (const text of userTableTexts) await helper.createTable(text);
  }
}
