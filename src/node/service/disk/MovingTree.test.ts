/*
 * Moves a small real tree on disk with `MovingTree` and then empties the old place through
 * `OldPlace`, as two separate steps: `copy` leaves the original whole and puts a note at the new
 * place, and `clearOld` works from that note. Each test gets a fresh tree from `beforeEach`. The
 * first two run both within a volume, where files get a second name, and towards `/dev/shm`, where
 * they are copied if that is another volume. The last two delete entries during the copying and
 * aim at a place that is already taken.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { MovingTree } from "@/node/service/disk/MovingTree";
import { OldPlace, type LeftEntry } from "@/node/service/disk/OldPlace";

/** Answers what was handed over. */
async function clearOld(to: string, take = (): void => {}): Promise<readonly string[]> {
  const places: string[] = [];
  const bring = async ({ place }: LeftEntry): Promise<undefined> => {
    // Noted before `take` may throw, so a refused entry is listed too.
    places.push(place);
    take();
  };
  // `clear` catches what `take` throws and leaves that entry where it was. When nothing is thrown,
  // the entry is removed though nothing was copied.
  for (const old of await OldPlace.list(to)) await old.clear(bring, 1);
  return places.toSorted();
}

const memory = "/dev/shm";
let folder: string;
let other: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-tree-"));
  // Without `/dev/shm` both are one folder, and the cases for another volume run on the same one.
  other = existsSync(memory) ? mkdtempSync(join(memory, "nb-tree-")) : folder;
  mkdirSync(join(folder, "drive/a/b"), { recursive: true });
  writeFileSync(join(folder, "drive/a/one.txt"), "one", { mode: 0o600 });
  utimesSync(join(folder, "drive/a/one.txt"), 1_000, 2_000);
  writeFileSync(join(folder, "drive/a/b/two.txt"), "two");
  symlinkSync("a/one.txt", join(folder, "drive/link"));
  // These two bytes are no valid UTF-8, so the name can only be given as a buffer.
  writeFileSync(Buffer.concat([Buffer.from(join(folder, "drive/a/")), Buffer.from([0xc4, 0xe3])]), "named by an old archive");
});
afterEach(() => {
  for (const made of [folder, other]) rmSync(made, { recursive: true, force: true });
});

/**
 * `to` is a function because `folder` and `other` are set only in `beforeEach`, after this table
 * is built.
 */
const places = [
  { name: "the same volume", to: () => join(folder, "new/drive") },
  { name: "another volume", to: () => join(other, "new/drive") },
];
test.each(places)("a tree arrives as it was on $name, and is gone from where it was", async ({ to }) => {
  mkdirSync(`${to()}.moving/left by a move that was cut short`, { recursive: true });
  await new MovingTree(join(folder, "drive"), to()).copy();
  expect(readFileSync(join(folder, "drive/a/one.txt"), "utf8")).toBe("one");
  expect(await clearOld(to())).toEqual([]);
  expect(existsSync(join(folder, "drive"))).toBe(false);
  // Each of the two bytes is read back as one U+FFFD. The note would be listed here too, had
  // `clearOld` not removed it.
  expect((readdirSync(to(), { recursive: true }) as string[]).sort()).toEqual([
    "a",
    "a/b",
    "a/b/two.txt",
    "a/one.txt",
    "a/\ufffd\ufffd",
    "link",
  ]);
  // `utimesSync` took seconds: 2_000 become 2_000_000 ms.
  const { mode, mtimeMs } = statSync(join(to(), "a/one.txt"));
  expect([mode & 0o777, mtimeMs]).toEqual([0o600, 2_000_000]);
  expect(readlinkSync(join(to(), "link"))).toBe("a/one.txt");
});

test.each(places)(
  "what is saved in the old tree after it was copied to $name is handed over, and stays until it is taken",
  async ({ to }) => {
    await new MovingTree(join(folder, "drive"), to()).copy();
    // Renamed into place to get a new inode. Writing into `one.txt` itself would, on the same
    // volume, change the copy as well, and nothing would be handed over.
    writeFileSync(join(folder, "drive/a/draft"), "one, changed");
    renameSync(join(folder, "drive/a/draft"), join(folder, "drive/a/one.txt"));
    mkdirSync(join(folder, "drive/new"));
    writeFileSync(join(folder, "drive/new/two.txt"), "new");
    // The old `two.txt` is still as it was copied, so it is removed without being handed over and
    // doesn't come back.
    rmSync(join(to(), "a/b/two.txt")); // the member has deleted it at the new place
    const left = ["a/one.txt", "new", "new/two.txt"];
    const refuse = (): never => {
      throw new Error("the disk is full");
    };
    expect(await clearOld(to(), refuse)).toEqual(left);
    expect(readFileSync(join(folder, "drive/a/one.txt"), "utf8")).toBe("one, changed");
    expect(await clearOld(to())).toEqual(left);
    expect(existsSync(join(folder, "drive"))).toBe(false);
    // The note went with the old folder, so no old place is listed any more.
    expect(await clearOld(to())).toEqual([]);
    expect(readdirSync(to()).toSorted()).toEqual(["a", "link"]);
  },
);

test("what is deleted while the tree is copied ends nothing", async () => {
  const to = join(other, "drive-2");
  const deleted = ["link", "a/b"].map((path) => join(folder, "drive", path));
  // Called before each chunk of a folder's entries, after their names were read: first `link`
  // goes, then `a/b`. Later calls remove `to`, which doesn't exist until the final rename.
  const whileCopying = { throwIfAborted: () => rmSync(deleted.shift() ?? to, { recursive: true, force: true }) };
  await new MovingTree(join(folder, "drive"), to, whileCopying as AbortSignal).copy();
  await clearOld(to);
  expect((readdirSync(to, { recursive: true }) as string[]).sort()).toEqual(["a", "a/one.txt", "a/\ufffd\ufffd"]);
});

test("a place that can't hold the tree is left as it was", async () => {
  const to = join(other, "drive-3");
  mkdirSync(join(to, "somebody's"), { recursive: true });
  // The rename onto a folder that isn't empty fails, after the whole draft was made.
  await expect(new MovingTree(join(folder, "drive"), to).copy()).rejects.toThrow();
  expect(readdirSync(to)).toEqual(["somebody's"]);
  expect(existsSync(`${to}.moving`)).toBe(false);
  expect(lstatSync(join(folder, "drive/a/b/two.txt")).size).toBe(3);
});
