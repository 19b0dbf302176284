/*
 * Checks that the two forms of a rule agree: the condition that SQLite evaluates and the `holds`
 * that asks a row in memory. The made-up rows are saved once, and then each rule selects from both
 * sides and the sets of file ids are compared.
 */
import { expect, test } from "vitest";
import { FileItem } from "./FileItem";
import * as rules from "./fileRules";
import { openTestTables } from "./tables.fixture";

/** One row for each step of a transfer. The other columns change at lengths of their own, so that all kinds meet. */
const rows = Array.from({ length: 14 * 15 }, (_, at) => {
  // Goes round the values by row number: row 16 gets 3 as `transformSubState` and, from the five
  // version states, the second.
  const pick = <Value>(...values: readonly Value[]): Value => values[at % values.length]!;
  return Object.assign(new FileItem(), {
    file_id: `f${at}`,
    transformSubState: 1 + (at % 14),
    versionState: pick(1, 2, 3, 4, 5),
    file_status: pick(1, 2, 100),
    recycle_del_vid: pick("", "7", "0", "", "7", "7", ""),
    file_type: pick(1, 2, -100, 10),
    isSaveAs: pick(0, 0, 1),
    syncFlag: pick(0, 1, 2, 1),
    uploadFileId: pick("", "sent", "sent", "", "other"),
    store_id: pick("", "sent"),
    uploadSize: pick("9", "10", ""),
    syncByteCount: pick(10, 9, 0, 8),
  });
});
/**
 * Rules that are plain strings have no `holds` and drop out. An exported `FileRule` is picked up
 * without being named here.
 */
const asked = Object.entries(rules).flatMap(([name, rule]) => (typeof rule === "object" ? [{ name, rule }] : []));

test("the store and a row in memory answer every rule alike", async () => {
  const tables = await openTestTables();
  await tables.files.save(rows, "test");
  const store = await tables.files.getSqliteHelper();
  for (const { name, rule } of asked) {
    const found = await store.query(`select file_id from File where ${rule}`, []);
    const expected = rows.filter((row) => rule.holds(row)).map(({ file_id }) => file_id);
    expect(new Set(found.map(({ file_id }) => file_id)), name).toEqual(new Set(expected));
    // A rule that no row meets, or that all of them meet, would agree without showing much. A new
    // rule may therefore need other values in `rows`.
    expect(found.length, name).toBeGreaterThan(0);
    expect(found.length, name).toBeLessThan(rows.length);
  }
  await tables.close();
});
