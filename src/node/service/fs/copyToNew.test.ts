/*
 * Shortens a large file while `copyToNew` reads it, and checks that the promise still settles, the
 * mode is kept and an existing target is refused.
 */
import { mkdtempSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { copyToNew } from "@/node/service/fs/copyToNew";

test("a copy ends though its file becomes shorter meanwhile", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-copy-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [from, to] = [join(folder, "from"), join(folder, "to")];
  writeFileSync(from, "", { mode: 0o700 });
  // Grows the empty file to its size without writing the bytes.
  truncateSync(from, 500_000_000);
  const copied = copyToNew(from, to);
  await delay(20);
  truncateSync(from, 1000);
  await copied;
  expect(statSync(to).mode & 0o777).toBe(0o700);
  // `open` with "wx" fails before the `try`, so the cleanup there doesn't delete the first copy.
  await expect(copyToNew(from, to)).rejects.toMatchObject({ code: "EEXIST" });
});
