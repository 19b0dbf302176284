/*
 * Runs matchFolders against real temporary folders, with known copies packed as the matcher
 * unpacks them. The first test takes its known state from a match against nothing, alters the disk
 * and matches again. The second nests folders deeper than a path can reach, then compares a direct
 * reading with one fed from the listing of FolderWatches.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { CopyFacts, PackedCopies } from "@/node/model/db_model/user_domain_model/knownCopy";
import { FolderWatches } from "@/node/service/sync/FolderWatches";
import { FolderReading } from "@/node/service/sync/FolderReading";
import { matchFolders, type FolderMatches } from "@/node/service/sync/matchFolders";

type Copy = CopyFacts & { readonly diskPath: string };
const pack = (copies: readonly Copy[]): PackedCopies => ({
  paths: copies.map(({ diskPath }) => diskPath).join("\0"),
  facts: copies.map((copy) => [copy.file_type, copy.statIno, copy.baseSize, copy.localBaseMTime].join(" ")).join("\0"),
});

/** Everything in a folder. */
function match(top: string, known: readonly Copy[], reading = new FolderReading().readAll([top], true)): FolderMatches {
  // With isDeep set, a copy can count as gone at any depth, not just directly in top. No suspects
  // are given, so only differing facts make an entry changed.
  return matchFolders(reading, { top, folders: [top], isDeep: true, known: [pack(known)], suspects: new Set() });
}

test("each difference is found, also below folders that are gone or not synced", async () => {
  const top = mkdtempSync(join(tmpdir(), "nb-match-"));
  onTestFinished(() => rmSync(top, { recursive: true }));
  const write = (path: string): void => {
    mkdirSync(join(top, path, ".."), { recursive: true });
    writeFileSync(join(top, path), path);
  };
  for (let n = 0; n < 20; n++) write(`folder ${n}/inner/file.txt`);
  const { fresh } = match(top, []);
  // Places are kept relative to top, as matchFolders looks them up: top plus "/folder 3/inner"
  // becomes "folder 3/inner".
  const known = fresh.map(({ path, isFolder, size, mtimeMs, statIno }) => ({
    diskPath: path.slice(top.length + 1),
    file_type: isFolder ? "1" : "2",
    statIno,
    baseSize: String(size),
    localBaseMTime: String(mtimeMs),
  }));

  rmSync(join(top, "folder 3"), { recursive: true });
  rmSync(join(top, "folder 4"), { recursive: true });
  // The size drops from 23 bytes, the path written as content, to 7, so the change shows even if
  // the time stays equal.
  for (const path of ["folder 5/inner/file.txt", "folder 6/inner/file.txt"]) writeFileSync(join(top, path), "changed");
  for (const path of ["page.doc", "page.files/picture.png", "new 1/a.txt", "new 2/a.txt"]) write(path);
  const matches = match(top, known);
  const below = (path: string): string => path.slice(top.length + 1);
  // The folder page.files is left out beside page.doc, and as it never joins the synced folders,
  // its picture is passed over too.
  expect(matches.fresh.map(({ path }) => below(path)).toSorted()).toEqual(
    ["new 1", "new 1/a.txt", "new 2", "new 2/a.txt", "page.doc"].toSorted(),
  );
  expect(matches.changed.map(({ path }) => below(path)).toSorted()).toEqual([
    "folder 5/inner/file.txt",
    "folder 6/inner/file.txt",
  ]);
  const gone = ["folder 3", "folder 4"].flatMap((folder) => [folder, `${folder}/inner`, `${folder}/inner/file.txt`]);
  expect(matches.gone.toSorted()).toEqual(gone);
});

test("what can't be read ends nobody's work, and counts neither as new nor as gone", () => {
  const top = mkdtempSync(join(tmpdir(), "nb-match-"));
  // Ten names of 240 characters and nine separators make 2409, so each half can be created by its
  // full path, but not both joined.
  const nest = join(...Array<string>(10).fill("d".repeat(240)));
  const [upper, lower] = [join(top, "upper", nest), join(top, "lower")];
  mkdirSync(upper, { recursive: true });
  mkdirSync(join(lower, nest), { recursive: true });
  renameSync(lower, join(upper, "lower")); // its path is longer now than the system takes
  // Removal goes by path as well, so the halves must be parted first.
  onTestFinished(() => {
    renameSync(join(upper, "lower"), lower);
    rmSync(top, { recursive: true });
  });
  const diskPath = join("upper", nest, "lower", nest);
  const copy = { file_type: "1", statIno: "1-1", baseSize: "", localBaseMTime: "" };
  const known = [
    { ...copy, diskPath },
    { ...copy, diskPath: "gone" },
  ];
  const { fresh, gone } = match(top, known);
  expect(gone).toEqual(["gone"]);
  // The folder upper and the ten nested in it already make 11.
  expect(fresh.length).toBeGreaterThan(10);

  const unwatched: string[] = [];
  const watches = new FolderWatches({ noticed: () => {}, unwatched: (folder) => unwatched.push(folder) });
  onTestFinished(() => watches.close());
  watches.add(top);
  expect(unwatched).toHaveLength(1);
  const listed = new FolderReading();
  for (const { path, names } of watches.list(top)) listed.read(path, names);
  expect(match(top, known, listed).gone).toEqual(["gone"]);
});
