/*
 * Runs MovingTree on a small tree on disk and checks what stands in both places afterwards.
 * `beforeEach` builds a fresh tree for each test, as the tests delete and change parts of it. The
 * move has two steps: `copy()` leaves the old tree readable, and `removeOriginal()`, called after
 * it, takes away what was copied and has not changed since.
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
import { MovingTree } from "@/node/service/fs/MovingTree";

/**
 * Where this folder exists it is a mount of its own in memory, so a rename from the temporary
 * folder can't reach it. Elsewhere `other` falls back to `folder`.
 */
const memory = "/dev/shm";
let folder: string;
let other: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "nb-tree-"));
  other = existsSync(memory) ? mkdtempSync(join(memory, "nb-tree-")) : folder;
  mkdirSync(join(folder, "drive/a/b"), { recursive: true });
  writeFileSync(join(folder, "drive/a/one.txt"), "one", { mode: 0o600 });
  utimesSync(join(folder, "drive/a/one.txt"), 1_000, 2_000);
  writeFileSync(join(folder, "drive/a/b/two.txt"), "two");
  symlinkSync("a/one.txt", join(folder, "drive/link"));
  // Joined as bytes, because a string would be written as UTF-8, and 0xc4 0xe3 is no valid UTF-8.
  writeFileSync(Buffer.concat([Buffer.from(join(folder, "drive/a/")), Buffer.from([0xc4, 0xe3])]), "named by an old archive");
});
afterEach(() => {
  // Both may be the same folder; without `force` the second removal would then throw.
  for (const made of [folder, other]) rmSync(made, { recursive: true, force: true });
});

const places = [
  { name: "the same volume", to: () => join(folder, "new/drive") },
  { name: "another volume", to: () => join(other, "new/drive") },
];
test.each(places)("a tree arrives as it was on $name, and is gone from where it was", async ({ to }) => {
  // Also makes the parent of the target. The exact list of names below fails if this leftover gets
  // into the new tree.
  mkdirSync(`${to()}.moving/left by a move that was cut short`, { recursive: true });
  const tree = new MovingTree(join(folder, "drive"), to());
  await tree.copy();
  expect(readFileSync(join(folder, "drive/a/one.txt"), "utf8")).toBe("one");
  await tree.removeOriginal();
  expect(existsSync(join(folder, "drive"))).toBe(false);
  // Each of the two bytes that can't be decoded is read back as one U+FFFD.
  expect((readdirSync(to(), { recursive: true }) as string[]).sort()).toEqual([
    "a",
    "a/b",
    "a/b/two.txt",
    "a/one.txt",
    "a/\ufffd\ufffd",
    "link",
  ]);
  // `utimesSync` took seconds, so 2,000 comes back as 2,000,000 milliseconds. The mask cuts off
  // the bits for the file type.
  const { mode, mtimeMs } = statSync(join(to(), "a/one.txt"));
  expect([mode & 0o777, mtimeMs]).toEqual([0o600, 2_000_000]);
  expect(readlinkSync(join(to(), "link"))).toBe("a/one.txt");
});

test("what is saved in the old tree after it was copied stays there", async () => {
  const tree = new MovingTree(join(folder, "drive"), join(other, "drive-2"));
  await tree.copy();
  writeFileSync(join(folder, "drive/a/draft"), "one, changed");
  // Saving by rename, as many editors do, puts another file under the old name.
  renameSync(join(folder, "drive/a/draft"), join(folder, "drive/a/one.txt"));
  writeFileSync(join(folder, "drive/new.txt"), "new");
  await tree.removeOriginal();
  // `a` stays because it still holds a file; `a/b`, the link and the oddly named file are gone.
  expect((readdirSync(join(folder, "drive"), { recursive: true }) as string[]).sort()).toEqual(["a", "a/one.txt", "new.txt"]);
  expect(readFileSync(join(folder, "drive/a/one.txt"), "utf8")).toBe("one, changed");
});

test("what is deleted while the tree is copied ends nothing", async () => {
  const to = join(other, "drive-2");
  const deleted = ["link", "a/b"].map((path) => join(folder, "drive", path));
  // Each check for an abort deletes one more entry in the middle of the copy: first the link, then
  // `a/b`. Once the list is empty it falls back to `to`, where `force` lets a missing path pass.
  const whileCopying = { throwIfAborted: () => rmSync(deleted.shift() ?? to, { recursive: true, force: true }) };
  await new MovingTree(join(folder, "drive"), to, whileCopying as AbortSignal).copy();
  expect((readdirSync(to, { recursive: true }) as string[]).sort()).toEqual(["a", "a/one.txt", "a/\ufffd\ufffd"]);
});

test("a place that can't hold the tree is left as it was", async () => {
  const to = join(other, "drive-3");
  mkdirSync(join(to, "somebody's"), { recursive: true });
  await expect(new MovingTree(join(folder, "drive"), to).copy()).rejects.toThrow();
  // The failed copy must neither mix with what is there nor leave its `.moving` folder behind.
  expect(readdirSync(to)).toEqual(["somebody's"]);
  expect(existsSync(`${to}.moving`)).toBe(false);
  expect(lstatSync(join(folder, "drive/a/b/two.txt")).size).toBe(3);
});
