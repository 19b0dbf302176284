/*
 * Tests free names and the making of a folder on real temporary folders, and the comparison of
 * paths on plain strings.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openTestDisk } from "@/node/service/disk/disk.fixture";
import { PathUitls } from "@/node/service/disk/PathUitls";

const paths = new PathUitls(openTestDisk(tmpdir));

/**
 * Each file holds its own name as text, so that a test can recognise it after a rename.
 */
async function folderWith(...names: readonly string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "nb-paths-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  for (const name of names) await writeFile(join(folder, name), name);
  return folder;
}

/**
 * The number goes before the last extension only. A leading dot begins none, so ".bashrc" gets it
 * at the end.
 */
const names = [
  { taken: ["report.docx", "report(1).docx"], name: "report.docx", want: "report(2).docx" },
  { taken: ["archive.tar.gz"], name: "archive.tar.gz", want: "archive.tar(1).gz" },
  { taken: ["notes.c++"], name: "notes.c++", want: "notes(1).c++" },
  { taken: [".bashrc"], name: ".bashrc", want: ".bashrc(1)" },
  { taken: [], name: "README", want: "README" },
];
test.each(names)("$name with $taken there is saved as $want", async ({ taken, name, want }) => {
  const folder = await folderWith(...taken);
  expect(await paths.addIndexnumberForDuplicatedName(folder, name)).toBe(join(folder, want));
});

test("a file in the place of a folder makes way and is kept", async () => {
  // With "Plans(1)" taken too, the file has to move on to "Plans(2)".
  const folder = await folderWith("Plans", "Plans(1)");
  await paths.ensureIsDirectory(join(folder, "Plans"));
  expect((await stat(join(folder, "Plans"))).isDirectory()).toBe(true);
  // The old text shows that the file was moved, not made anew.
  expect(await readFile(join(folder, "Plans(2)"), "utf8")).toBe("Plans");
});

/**
 * Whole names are compared and empty ones dropped: "/a//b/" is a, b, while "bc" is not "b". Equal
 * paths fail as 2 < 2 is false.
 */
const families = [
  { parent: "/a", child: "/a/b/c", want: true },
  { parent: "/a//b/", child: "/a/b/c", want: true },
  { parent: "/a/b", child: "/a/bc", want: false },
  { parent: "/a/b", child: "/a/b", want: false },
];
test.each(families)("$child below $parent: $want", ({ parent, child, want }) => {
  expect(PathUitls.isChildItem(parent, child)).toBe(want);
});
