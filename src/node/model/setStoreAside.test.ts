/*
 * Checks when a store is replaced by a new one and which files remain afterwards, using plain text
 * files in a temporary folder instead of real databases.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { markStore } from "@/common/node/storeMark";
import { openOrReplace } from "@/node/model/setStoreAside";

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-aside-"));
  file = join(folder, "a.sqlite");
  // A store with its log, and the remains of an earlier one. Each holds its own name, so its
  // content tells later where it came from.
  for (const end of ["", "-wal", ".damaged", ".damaged-shm"]) writeFileSync(file + end, `a.sqlite${end}`);
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => rmSync(folder, { recursive: true });
});

/** Fails as long as the file is there. */
const openWith = (code: string) => async (): Promise<string> => {
  if (readdirSync(folder).includes("a.sqlite")) throw Object.assign(new Error("can't open"), { code });
  return "new store";
};

test.each(["SQLITE_CORRUPT", "SQLITE_CORRUPT_INDEX", "SQLITE_NOTADB"])(
  "a new store takes the place of one with %s",
  async (code) => {
    expect(await openOrReplace(file, openWith(code))).toBe("new store");
    // The old `.damaged-shm` is gone: earlier remains are removed first, so they can't be mixed
    // with the files of this store.
    expect(readdirSync(folder)).toEqual(["a.sqlite.damaged", "a.sqlite.damaged-wal"]);
    expect(readFileSync(`${file}.damaged`, "utf8")).toBe("a.sqlite");
  },
);

test("one that was marked gives way though it opens, also when that was cut off", async () => {
  markStore(file);
  // This never fails, so only the mark can cause the replacement; it returns what the folder holds
  // at the moment of opening.
  const open = async (): Promise<readonly string[]> => readdirSync(folder);
  expect(await openOrReplace(file, open)).toEqual(["a.sqlite.damaged", "a.sqlite.damaged-wal"]);
  // Marked again with no store file, as after an interruption between renaming and removing the
  // mark. The rescued file must survive this second run.
  markStore(file);
  await openOrReplace(file, open);
  expect(readFileSync(`${file}.damaged`, "utf8")).toBe("a.sqlite");
});

test.each(["SQLITE_BUSY", "SQLITE_CANTOPEN", "SQLITE_READONLY", "SQLITE_FULL"])("%s is no damage", async (code) => {
  const before = readdirSync(folder);
  await expect(openOrReplace(file, openWith(code))).rejects.toMatchObject({ code });
  expect(readdirSync(folder)).toEqual(before);
});
