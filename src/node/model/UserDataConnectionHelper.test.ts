import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { expect, onTestFinished, test, vi } from "vitest";
import { MapperLogger } from "@/node/model/db_model/logger/MapperLogger";
import { FileItemLocalFields } from "@/node/model/db_model/user_domain_model/FileItem";
import { userTables } from "@/node/model/db_model/user_domain_model/tables";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { UserDataConnectionHelper } from "@/node/model/UserDataConnectionHelper";

test("stores of files, and nothing else in the folder, get the columns that they lack, and open then", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-user-data-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "uin7.sqlite");
  const store: SQLiteHelper = await new UserSQLiteOpenHelper(file, async () => {}).open();
  await store.exec("ALTER TABLE File DROP COLUMN corpName");
  await store.insert("INSERT INTO File (file_id) VALUES ('a')");
  await store.close();
  for (const name of ["uin7.sqlite-journal", "uinContact2_7.sqlite", "uin8.sqlite"]) {
    writeFileSync(join(folder, name), "no database, but long enough to be taken for one".repeat(100));
  }

  const logQueryError = vi.fn();
  const logMigration = vi.fn();
  const stores = new UserDataConnectionHelper(
    folder,
    { getUserDBFilePath: async () => file },
    () => new MapperLogger([{ logQueryError, logMigration }]),
  );
  onTestFinished(() => stores.close());
  const connection = await stores.getUserDataConnection({ uin: "7", corpId: "12" });
  expect(await connection.getRepository(FileItemLocalFields).find()).toMatchObject([{ local_id: 1, file_id: "a", corpName: "" }]);
  expect(logMigration).toHaveBeenCalledTimes(userTables.length);
  expect(logQueryError).toHaveBeenCalledOnce();
});
