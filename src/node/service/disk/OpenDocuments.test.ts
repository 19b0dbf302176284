/*
 * Tests against a real temporary file how long a file counts as being made, with a faked clock set
 * around its last change.
 */
import { closeSync, mkdtempSync, openSync, rmSync, statSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { longestSaveMs, OpenDocuments } from "@/node/service/disk/OpenDocuments";

test("a new file is being made as long as its program goes on writing, however long that takes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "nb-open-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "draft");
  // A new instance each time, since one keeps its list of open files for a second and would miss
  // the close.
  const isBeingMade = (): Promise<boolean> => new OpenDocuments({ getPath: () => folder }).isBeingMade(path);
  const draft = openSync(path, "w");
  await delay(100);
  writeSync(draft, "mine");
  // An age of 119,999 ms is still below the limit, 120,000 is not.
  const clock = vi.spyOn(Date, "now").mockReturnValue(statSync(path).ctimeMs + longestSaveMs - 1);
  onTestFinished(() => clock.mockRestore());
  expect(await isBeingMade()).toBe(true);
  clock.mockReturnValue(statSync(path).ctimeMs + longestSaveMs);
  expect(await isBeingMade()).toBe(false);
  clock.mockRestore();
  // The handle stayed open throughout, so only age gave false.
  expect(await isBeingMade()).toBe(true);
  closeSync(draft);
  expect(await isBeingMade()).toBe(false);
});
