/*
 * Runs the self-checks of file places against a real SQLite file in a temporary folder, then
 * against a store that can't be opened. The expected lists follow the order in which the checks
 * are declared: file names, local paths, id paths.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { FileListAutomation } from "@/node/automation/filelist/FileListAutomation";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { UserSQLiteOpenHelper } from "@/node/model/db_model/user_domain_model/UserSQLiteOpenHelper";

test("an entry whose path doesn't lie in its folder's is found", async () => {
  const folder = await mkdtemp(join(tmpdir(), "nb-automation-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const store = await new UserSQLiteOpenHelper(join(folder, "user.sqlite"), async () => {}).open();
  // Vitest runs these hooks last first, so the store is closed before its folder is removed.
  onTestFinished(() => store.close());
  const place = (id: string, parent: string, path: string, ids: string) => ({
    file_id: id,
    father_id: parent,
    space_id: "s",
    name: `name ${id}`,
    relativePath: path,
    relativeIds: ids,
  });
  // Entry 1 has no folder row above it and drops out of the join. Entry 3 is the stray in both
  // ways: "AB/c" begins with "A" but not with "A/", and "13" lacks the separator between 1 and 3.
  const rows = [place("1", "s", "A", "1"), place("2", "1", "A/b", "1!2"), place("3", "1", "AB/c", "13")];
  for (const row of rows) await store.insertEntity("File", Object.assign(new FileItem(), row));

  const results = await new FileListAutomation(async () => store).run();
  expect(results.map(({ result }) => result)).toEqual(["SUCCESS", "FAIL", "FAIL"]);
  expect(results[1]?.desciption).toBe("3 name 3");
});

test("without a store the names alone are checked", async () => {
  // The name check never calls the store, so the rejection only reaches the other two.
  const results = await new FileListAutomation(() => Promise.reject(new Error("nobody is signed in"))).run();
  expect(results.map(({ result }) => result)).toEqual(["SUCCESS", "ERROR", "ERROR"]);
});
