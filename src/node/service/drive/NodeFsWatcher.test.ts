/*
 * Drives the watcher with a comparison and a handler made up for the test, and checks that a
 * resting failed upload still gets its one try when an orphan is dealt with before it.
 */
import { expect, test } from "vitest";
import { shortTimes } from "@/node/service/drive/drive.fixture";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/drive/fsEvents";
import { NodeFsWatcher, type Found, type WatcherParts } from "@/node/service/drive/NodeFsWatcher";

test("a failed upload is tried again at a start, though another one that has lost its folder is seen to first", async () => {
  const failed: FsEvent = { kind: "Create", path: "/drive/a", oldPath: "", level: FsWatchEventLevel.Item, spaceType: 0 };
  const orphans = [{ uploadFilePath: "/drive/gone/b" }] as Found["orphans"][number][];
  const tried: string[] = [];
  const comparison = {
    // A copy of the orphans is handed over, since the handler empties the original array.
    run: async () => ({ events: [failed], resting: new Set([failed.path]), orphans: [...orphans], again: [] }),
  };
  const watcher = new NodeFsWatcher({
    comparison,
    firstComparison: comparison,
    threads: { watch: async () => {}, watchBelow: () => {} },
    times: shortTimes,
    handle: async (found: Found) => {
      // The round that finds the orphan only asks for the path again. The list is empty after
      // that, so a later round tries it.
      if (orphans.splice(0).length > 0) watcher.compareSoon([failed.path]);
      else tried.push(...found.events.map(({ path }) => path));
      return [];
    },
  } as unknown as WatcherParts);
  await watcher.watch("/drive");
  watcher.compareAll();
  await expect.poll(() => watcher.isIdle).toBe(true);
  await watcher.stop();
  expect(tried).toEqual([failed.path]);
});
