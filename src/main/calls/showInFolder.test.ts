import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { showInFolder } from "@/main/calls/showInFolder";

test("of a folder that has not come here, the nearest one above is opened", async () => {
  const folder = await mkdtemp(join(tmpdir(), "nb-show-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const calls: string[] = [];
  const system = {
    openPath: async (path: string) => void calls.push(`open ${path}`),
    showInFolder: async (path: string) => void calls.push(`show ${path}`),
  };
  await showInFolder(system, folder);
  // Neither level exists, so the search climbs twice and ends at `folder`, which is opened, not
  // shown.
  await showInFolder(system, join(folder, "空间", "图纸"));
  expect(calls).toEqual([`show ${folder}`, `open ${folder}`]);
});
