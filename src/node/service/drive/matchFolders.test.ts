/*
 * Checks the matching of real folders in a temporary directory against packed rows. One test takes
 * what a first run finds as the known state, changes the disk, and matches it in two parts whose
 * results together must name each difference once. The other makes paths too long to read and
 * checks that they neither throw nor pass for deleted.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { copyColumns, type KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import { FolderWatches } from "@/node/service/drive/FolderWatches";
import { chooseHalf, matchFolders, readFolders, type FoldersToRead } from "@/node/service/drive/matchFolders";

test("two threads together find each difference once, also below folders that are gone or not synced", async () => {
  const top = mkdtempSync(join(tmpdir(), "nb-match-"));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const write = (path: string): void => {
    mkdirSync(join(top, path, ".."), { recursive: true });
    writeFileSync(join(top, path), path);
  };
  for (let n = 0; n < 20; n++) write(`folder ${n}/inner/file.txt`);
  const pack = (rows: readonly KnownCopy[]): string => JSON.stringify(rows.map((row) => copyColumns.map((name) => row[name])));
  const whole: FoldersToRead = { folders: [top], isDeep: true };
  // With no rows known, whatever is synced comes out as fresh, which gives the rows for the second
  // run.
  const { fresh } = matchFolders(readFolders(whole), { top, known: ["[]"], suspects: new Set() });
  const known = fresh.map(({ path, isFolder, size, mtimeMs, statIno }, at) => ({
    local_id: at,
    file_id: `f${at}`,
    file_type: isFolder ? 1 : 2,
    file_status: 1,
    diskPath: path.slice(top.length + 1),
    statIno,
    baseSize: String(size),
    localBaseMTime: String(mtimeMs),
  }));

  rmSync(join(top, "folder 3"), { recursive: true });
  rmSync(join(top, "folder 4"), { recursive: true });
  // The new text has 7 bytes and the old one, the file's own path, has 23, so the change shows
  // even if the time of writing were the same.
  for (const path of ["folder 5/inner/file.txt", "folder 6/inner/file.txt"]) writeFileSync(join(top, path), "changed");
  for (const path of ["page.doc", "page.files/picture.png", "new 1/a.txt", "new 2/a.txt"]) write(path);
  const half = await chooseHalf(top);
  expect(half.length).toBeGreaterThan(5);
  // One part reads everything but the chosen folders and the other only those, so together they
  // cover the tree without overlap.
  const parts: FoldersToRead[] = [
    { ...whole, except: half },
    { ...whole, folders: half },
  ];
  const matches = parts.map((part) => matchFolders(readFolders(part), { top, known: [pack(known)], suspects: new Set() }));
  const below = (path: string): string => path.slice(top.length + 1);
  // `page.files` is left out along with its picture: next to `page.doc` it isn't synced.
  expect(matches.flatMap((found) => found.fresh.map(({ path }) => below(path))).toSorted()).toEqual(
    ["new 1", "new 1/a.txt", "new 2", "new 2/a.txt", "page.doc"].toSorted(),
  );
  expect(matches.flatMap((found) => found.changed.map(({ row }) => row.diskPath)).toSorted()).toEqual([
    "folder 5/inner/file.txt",
    "folder 6/inner/file.txt",
  ]);
  // A lost folder is told of with all below it: 2 folders with 3 entries each make 6.
  const gone = ["folder 3", "folder 4"].flatMap((folder) => [folder, `${folder}/inner`, `${folder}/inner/file.txt`]);
  expect(matches.flatMap((found) => found.gone.map(({ diskPath }) => diskPath)).toSorted()).toEqual(gone);
});

test("what can't be read ends nobody's work, and counts neither as new nor as gone", () => {
  const top = mkdtempSync(join(tmpdir(), "nb-match-"));
  // Ten names of 240 characters and nine separators make 2409 characters, and the nest is used
  // twice in the final path.
  const nest = join(...Array<string>(10).fill("d".repeat(240)));
  const [upper, lower] = [join(top, "upper", nest), join(top, "lower")];
  mkdirSync(upper, { recursive: true });
  mkdirSync(join(lower, nest), { recursive: true });
  renameSync(lower, join(upper, "lower")); // its path is longer now than the system takes
  onTestFinished(() => {
    renameSync(join(upper, "lower"), lower);
    rmSync(top, { recursive: true });
  });
  const diskPath = join("upper", nest, "lower", nest);
  const row = [1, "f1", 1, 1, diskPath, "1-1", "", ""];
  const known = { top, known: [JSON.stringify([row, [2, "f2", 2, 1, "gone", "1-2", "1", "1"]])], suspects: new Set<string>() };
  const { fresh, gone } = matchFolders(readFolders({ folders: [top], isDeep: true }), known);
  // The row below the unreadable folder isn't called gone, though its entry was never found.
  expect(gone.map((one) => one.diskPath)).toEqual(["gone"]);
  // `upper` and the ten folders nested in it already make 11.
  expect(fresh.length).toBeGreaterThan(10);

  const unwatched: string[] = [];
  const watches = new FolderWatches({ noticed: () => {}, unwatched: (folder) => unwatched.push(folder) });
  onTestFinished(() => watches.close());
  watches.add(top);
  expect(unwatched).toHaveLength(1);
});
