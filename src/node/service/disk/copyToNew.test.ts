/*
 * Tries the copying of single files on a real disk, first with copyToNew alone and then through a
 * CopyThread. Each test gets two paths in a temporary folder of its own, of which only the first
 * is ever written by the test itself.
 */
import { mkdtempSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { CopyThread } from "@/node/service/disk/CopyThread";
import { copyToNew } from "@/node/service/disk/copyToNew";

function twoPaths(): readonly [from: string, to: string] {
  const folder = mkdtempSync(join(tmpdir(), "nb-copy-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return [join(folder, "from"), join(folder, "to")];
}

test("a copy ends though its file becomes shorter meanwhile", async () => {
  const [from, to] = twoPaths();
  writeFileSync(from, "", { mode: 0o700 });
  // Gives the file its size without writing content, so that the copy still has work left after 20
  // ms.
  truncateSync(from, 500_000_000);
  const copied = copyToNew(from, to);
  await delay(20);
  // The copy set out for 500,000,000 bytes: only a read of 0 bytes tells it that no more will
  // come.
  truncateSync(from, 1000);
  await copied;
  expect(statSync(to).mode & 0o777).toBe(0o700);
  await expect(copyToNew(from, to)).rejects.toMatchObject({ code: "EEXIST" });
});

test("a thread that ends fails the copies that it has in hand, and another one takes its place", async () => {
  const thread = new CopyThread();
  onTestFinished(() => thread.close());
  const [from, to] = twoPaths();
  await expect(thread.copy(from, to)).rejects.toMatchObject({ code: "ENOENT" });
  writeFileSync(from, "a");
  const lost = thread.copy(from, to);
  await Promise.all([expect(lost).rejects.toThrow("has ended"), thread.close()]);
  // The lost copy may or may not have made its target, and a leftover would fail the next one with
  // EEXIST.
  rmSync(to, { force: true });
  expect(await thread.copy(from, to)).toMatchObject({ size: 1 });
});
