/*
 * Runs TempFiles on real temporary folders: which leftovers its cleaning removes, which names it
 * spares, and that a failed folder read reaches the caller.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, readdir, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TempFiles } from "@/node/service/transfer/TempFiles";

test("what an earlier run has left goes; what others use or have just begun stays", async () => {
  const folder = await mkdtemp(join(tmpdir(), "nb-parts-"));
  const part = new TempFiles(() => folder, "77").pathOf({ fileItemId: 1, storeId: "a" });
  // A space after the UUID and a number other than 77 keep the last two names from matching.
  const [gone, kept] = [
    [`${randomUUID()}.pdf`, part.slice(folder.length + 1)],
    [".lock", `${randomUUID()} of mine.txt`, "78-1-x"],
  ];
  for (const name of [...gone, ...kept]) await writeFile(join(folder, name), "");
  // The copy is younger than this process, so it stays until the later start time below makes it
  // old.
  await new TempFiles(() => folder, "77").removeUnlessWanted(() => undefined);
  expect(await readdir(folder)).toContain(gone[0]);
  await new TempFiles(() => folder, "77", Date.now() + 1000).removeUnlessWanted(() => undefined);
  expect((await readdir(folder)).toSorted()).toEqual(kept.toSorted());
});

test("a folder that can't be read is not taken for an empty one", async () => {
  const folder = join(await mkdtemp(join(tmpdir(), "nb-parts-")), "loop");
  const files = new TempFiles(() => folder, "77");
  const missions = [{ fileItemId: 1, storeId: "a" }];
  await files.remove(missions);
  // A link to itself makes `readdir` fail with ELOOP; the missing folder before it passed as
  // empty.
  await symlink(folder, folder);
  await expect(files.remove(missions)).rejects.toThrow("ELOOP");
});
