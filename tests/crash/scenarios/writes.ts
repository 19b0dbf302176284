/*
 * Writes to one store in several ways at once and checks that each write is there as a whole or
 * not at all. The work replaces a list of 300 rows under a rising number, while single rows and a
 * transaction that is bound to fail run beside it. The check wants one complete list, no older
 * than the last one told, and each single row that was told.
 */
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";
import { expectSound, type Scenario } from "../scenario";

const open = (folder: string): Promise<SQLiteHelper> =>
  new UserSQLiteOpenHelper(join(folder, "uin1.sqlite"), async () => {}).open();

const rowsPerSave = 300;
/** The id of the last save, in every row of it. */
const readSaves = (store: SQLiteHelper) =>
  store.query("select seq_id, count(*) as count from File where space_id='list' group by seq_id");

/** Long lists that replace one another, between single rows, and now and then a save that fails in the middle. */
export const scenario: Scenario = {
  async work(folder, tell) {
    const store = await open(folder);
    const before = Number((await readSaves(store))[0]?.["seq_id"] ?? 0);
    // The ids run from -1 to -300 in each save, so a new list takes the place of the old one;
    // seq_id alone tells them apart.
    const list = (save: number) =>
      Array.from({ length: rowsPerSave }, (_, n) => ({ local_id: -n - 1, file_id: `f${n}`, space_id: "list", seq_id: save }));
    for (let save = before + 1; ; save += 1) {
      // Not awaited here, so that it overlaps with the list and possibly the failing transaction,
      // whose rollback must not take it along.
      const single = store
        .insertEntity("File", { file_id: `single ${save}`, space_id: "single" })
        .then(() => tell(`single ${save}`));
      await store.insertEntityList("File", list(save));
      tell(`save ${save}`);
      const failing = store.runInTransaction(async () => {
        await store.insertEntityList("File", list(-1));
        throw new Error("fails on purpose");
      });
      // Takes the intended rejection and keeps rounds from piling up.
      await Promise.allSettled([single, failing]);
    }
  },

  async check(folder, told) {
    const store = await open(folder);
    try {
      await expectSound(store);
      const saves = await readSaves(store);
      const promised = Number(told.findLast((fact) => fact.startsWith("save"))?.slice(5) ?? 0);
      const isWhole = saves.length === 0 || (saves.length === 1 && saves[0]!["count"] === rowsPerSave);
      // A list left over from the failing transaction has seq_id -1, which is below 0 and so is
      // noticed even when no save was told. A save newer than the last one told is fine: the end
      // may have come just before the telling.
      if (!isWhole || Number(saves[0]?.["seq_id"] ?? 0) < promised) {
        throw new Error(`save ${promised} was stored, now there is ${JSON.stringify(saves)}`);
      }
      const singles = new Set(
        (await store.query("select file_id from File where space_id='single'")).map((row) => row["file_id"]),
      );
      const lost = told.filter((fact) => fact.startsWith("single") && !singles.has(fact));
      if (lost.length > 0) throw new Error(`lost: ${lost.join()}`);
    } finally {
      await store.close();
    }
  },
};
