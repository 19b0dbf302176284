/*
 * Checks which names and kinds of entries the filter lets go to the server. The table passes
 * made-up candidates to `filterAmong`, so names, neighbours and ages are judged without touching
 * the disk. The second test asks `filter` about real entries in a fresh temporary folder, because
 * their kind comes from `lstat`.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";

// "20240101" is eight hex digits, so beside "budget.xlsx" it counts as a draft until its age
// exceeds 180,000 ms: at 0 it stays out, at 300,000 it goes up. With ".tmp" behind it, age doesn't
// help.
test.each([
  { name: "~$plan.docx", isSynced: false },
  { name: ".~lock.plan.docx#", isSynced: false },
  { name: "~wrd0001.tmp", isSynced: false },
  { name: "ppt12AB.tmp", isSynced: false },
  { name: "notes.swp", isSynced: false },
  { name: "trailing.", isSynced: false },
  { name: "trailing ", isSynced: false },
  { name: ".Nimbra", isSynced: false },
  { name: "20240101", siblings: ["budget.xlsx"], isSynced: false },
  { name: "20240101", siblings: ["budget.xlsx"], ageMs: 300_000, isSynced: true },
  { name: "20240101.tmp", siblings: ["budget.xlsx"], ageMs: 300_000, isSynced: false },
  { name: "20240101", siblings: ["budget.pdf"], isSynced: true },
  { name: "20240101", siblings: ["budget.xlsx"], isFolder: true, isSynced: true },
  { name: "letter.files", siblings: ["letter.doc"], isFolder: true, isSynced: false },
  { name: "letter.files", siblings: ["letter.doc"], isSynced: true },
  { name: "lu27772k9ax.tmp", isSynced: false },
  { name: "#notes.txt#", siblings: ["notes.txt"], isSynced: false },
  { name: "#notes.txt#", isSynced: true },
  { name: "books.db-journal", siblings: ["books.db"], isSynced: false },
  { name: "books.db-shm", siblings: ["books.db"], isSynced: false },
  { name: "books.db-wal", siblings: ["books.db"], isSynced: true },
  { name: "Reise-journal", siblings: ["Reise"], isSynced: true },
  { name: ".gitignore", isSynced: true },
  { name: "a~b.tmp", isSynced: true },
])("$name beside $siblings, saved $ageMs ago, goes to the server: $isSynced", ({ isSynced, ageMs = 0, ...given }) => {
  // `given` is spread last, so a row's own `isFolder` and `siblings` replace the defaults.
  const candidate = { isFolder: false, siblings: [], mtimeMs: Date.now() - ageMs, ...given };
  expect(DriveFileFilter.filterAmong(candidate)).toBe(isSynced);
});

test("only plain files and folders go to the server", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-filter-"));
  const at = (name: string): string => join(folder, name);
  writeFileSync(at("file"), "");
  mkdirSync(at("folder"));
  // `lstat` doesn't follow the link, so it is refused although its target is a file.
  symlinkSync("/etc/hosts", at("link"));
  execFileSync("mkfifo", [at("pipe")]);
  const answers = ["file", "folder", "link", "pipe", "gone"].map((name) => DriveFileFilter.filter(at(name)));
  // "gone" was never made: on ENOENT the harmless name alone decides, hence true.
  expect(await Promise.all(answers)).toEqual([true, true, false, false, true]);
});
