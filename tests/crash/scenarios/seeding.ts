/*
 * Lets company stores be made out of the account's own store again and again, so that a sudden end
 * can fall into the middle of a copy. The work fills the account's file once, then opens a store
 * for one new company id after another, gives it a row of its own and tells its path. The check
 * goes through the same folder afterwards: no stray file may lie there, and a company's store must
 * hold all the rows the account began with, plus its own row if its path was told.
 */
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { SQLitePathUtils } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { expectSound, type Scenario } from "../scenario";

const uin = "1";
const accountRows = 100;
/** Rows so long that copying them takes a good part of a process's life. */
const name = "空间".repeat(5_000);
const open = (file: string): Promise<SQLiteHelper> => new UserSQLiteOpenHelper(file, async () => {}).open();

/** The account is known from another company: each further one gets a file of its own. */
const pathsIn = (folder: string): SQLitePathUtils =>
  new SQLitePathUtils(folder, { get: async <Value>() => [{ key: "1_first", uin }] as Value });

const hasRow = (store: SQLiteHelper, id: string) => store.queryOne("select 1 from File where file_id=?", [id]);

/** One company after the other is opened for the first time; the account's own file goes on being written. */
export const scenario: Scenario = {
  async work(folder, tell) {
    const paths = pathsIn(folder);
    const account = await open(paths.getOldDBFilePath({ uin }));
    // The rows are f0 to f98 and then "last", whose presence is taken to mean that all 100 are
    // there. A later run in the same folder therefore doesn't fill the file again.
    if (!(await hasRow(account, "last"))) {
      const rows = Array.from({ length: accountRows }, (_, n) => ({ file_id: n === accountRows - 1 ? "last" : `f${n}`, name }));
      await account.insertEntityList("File", rows);
    }
    for (;;) {
      const corpId = String(process.hrtime.bigint());
      const company = await open(await paths.getUserDBFilePath({ uin, corpId }));
      await company.insertEntity("File", { file_id: "own" });
      // Told only after the row is stored: from here on the check treats its absence as a loss.
      tell(paths.getNewDBFilePath({ uin, corpId }));
      await company.close();
      await account.insertEntity("File", { file_id: `beside ${corpId}` });
    }
  },

  async check(folder, told) {
    const paths = pathsIn(folder);
    await rm(await paths.getUserDBFilePath({ uin, corpId: "after" }), { force: true }); // the next seeding tidies up
    const names = await readdir(folder);
    // The id "after" has no digits, so this pattern would report that store if it were still
    // there.
    const left = names.filter((name) => !/^uin1(_corpId\d+)?\.sqlite(-wal|-shm|-journal)?$/.test(name));
    if (left.length > 0) throw new Error(`left behind: ${left.join()}`);

    for (const name of names.filter((each) => /_corpId\d+\.sqlite$/.test(each))) {
      const file = join(folder, name);
      const store = await open(file);
      try {
        await expectSound(store);
        // Rows named "beside" are left out, as their number depends on when the copy was taken. A
        // store with its own row counts 101, less 1 is 100; one cut off before that row counts
        // 100, less 0.
        const rows = Number(
          (await store.queryOne("select count(*) as count from File where file_id not like 'beside%'"))?.["count"],
        );
        const own = (await hasRow(store, "own")) ? 1 : 0;
        if (rows - own !== accountRows) throw new Error(`${name} began with ${rows - own} rows`);
        if (told.includes(file) && own === 0) throw new Error(`${name} has lost its own row`);
      } finally {
        await store.close();
      }
      for (const end of ["", "-wal", "-shm", "-journal"]) await rm(file + end, { force: true });
    }
  },
};
