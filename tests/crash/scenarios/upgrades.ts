/*
 * Raises the version of one store by one at each opening, so that an end can fall between the
 * steps of an upgrade. The work tells a version once the opening that reached it is over. The
 * check opens the file without raising it and compares its version with its columns and rows: they
 * must belong together and not lie behind the last version told.
 */
import { join } from "node:path";
import type { SQLiteHelper } from "@quorvane/nm-db";
import { BaseSQLiteOpenHelper } from "@/node/model/db_model/BaseSQLiteOpenHelper";
import { expectSound, type Scenario } from "../scenario";

const rowCount = 500;

/** Every version adds a column and writes all rows in its own form. Version 0 is a file that no upgrade has seen. */
class VersionedStore extends BaseSQLiteOpenHelper {
  private version = 0;

  constructor(
    folder: string,
    private readonly steps: number,
  ) {
    super(join(folder, "versions.sqlite"), async () => {});
  }

  getVersion(): number {
    return this.version;
  }

  async onCreate(helper: SQLiteHelper): Promise<void> {
    // The target is relative to the file: with 1 step a file at version 3 is taken to 4, with 0
    // steps it stays as it is.
    this.version = (await helper.getVersion()) + this.steps;
    await helper.createTable("CREATE TABLE IF NOT EXISTS item (id integer PRIMARY KEY NOT NULL, form integer NOT NULL)");
    // One row is enough to skip the filling, so a filling cut short would not be made up for, and
    // the check would count fewer than 500.
    if (await helper.queryOne("select 1 from item")) return;
    await helper.runForEach("insert into item (form) values (?)", Array(rowCount).fill([0]));
  }

  override async onUpgrade(helper: SQLiteHelper, fileVersion: number, codeVersion: number): Promise<void> {
    for (let version = fileVersion + 1; version <= codeVersion; version += 1) {
      await helper.exec(`ALTER TABLE item ADD COLUMN since${version} text NOT NULL DEFAULT ''`);
      // Written in two halves, so that an upgrade stored only in part shows as two forms.
      for (const half of [0, 1]) await helper.update("update item set form=? where id%2=?", [version, half]);
    }
  }
}

export const scenario: Scenario = {
  async work(folder, tell) {
    for (;;) {
      const store = await new VersionedStore(folder, 1).open();
      tell(String(await store.getVersion()));
      await store.close();
    }
  },

  async check(folder, told) {
    const store = await new VersionedStore(folder, 0).open();
    try {
      await expectSound(store);
      const version = await store.getVersion();
      const forms = JSON.stringify(await store.query("select form, count(*) as count from item group by form"));
      const columns = (await store.getTableInfo("item")).length - 2;
      // At version 3 the table has 5 columns, less id and form 3, and one group of 500 rows with
      // form 3. The texts compare equal only while the query selects form before count.
      const isWhole = columns === version && forms === JSON.stringify([{ form: version, count: rowCount }]);
      if (!isWhole || version < Number(told.at(-1) ?? 0)) {
        throw new Error(`${told.at(-1)} was reached; version ${version} has ${columns} columns and ${forms}`);
      }
    } finally {
      await store.close();
    }
  },
};
