/*
 * Checks the way from a notice to a hand-over in two halves. The upper one runs NodeFsWatcher in
 * watchModel: find scripts what a comparison gives, notice speaks for the system, and handle
 * receives the chosen events and may change what find gives next. The lower one puts FolderWatches
 * and DriveThreads on real temporary folders and asks which paths are noticed. What depends on
 * timers or on the system's notices is polled for.
 */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { shortTimes } from "@/node/service/sync/drive.fixture";
import { DriveThreads } from "@/node/service/sync/DriveThreads";
import { FolderWatches, type Notice } from "@/node/service/sync/FolderWatches";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import { NodeFsWatcher, type Found } from "@/node/service/sync/NodeFsWatcher";

const fresh = (kind: "Create" | "CreateDir", path: string): FsEvent => ({
  kind,
  path,
  oldPath: "",
  level: FsWatchEventLevel.Item,
  spaceType: 0,
});

const nothing: Found = { events: [], orphans: [], again: [] };

/** Over a drive folder in which comparisons find what `find` gives. `notice` is the system's word. */
async function watchModel(find: () => Partial<Found>, handle: (found: Found) => void) {
  let notice: (notices: readonly Notice[]) => void = () => {};
  // What find gives overrides the empty defaults. It is asked at each run, also by the first
  // comparison inside watch, whose result never reaches handle.
  const comparison = { run: async () => ({ ...nothing, resting: new Set<string>(), unclear: [], ...find() }) };
  const watcher = new NodeFsWatcher({
    comparison,
    firstComparison: comparison,
    threads: { watch: async (_path, { noticed }) => void (notice = noticed), watchBelow: () => {} },
    whiteList: { hitWhiteList: () => false },
    times: shortTimes,
    lost: () => {},
    handle: async (found) => {
      handle(found);
      return [];
    },
  });
  await watcher.watch("/drive");
  // Only by now has watch put the real callback into notice.
  return { watcher, notice };
}

test("a failed upload is tried again at a start, though another one that has lost its folder is seen to first", async () => {
  const failed = fresh("Create", "/drive/a");
  const orphans = [{ uploadFilePath: "/drive/gone/b" }] as Found["orphans"][number][];
  const tried: string[] = [];
  const { watcher } = await watchModel(
    () => ({ events: [failed], resting: new Set([failed.path]), orphans: [...orphans] }),
    ({ events }) => {
      // compareSoon leaves a notice that is not the member's, and with that alone a resting path
      // is passed over. The second round takes it because isFirst stays set as long as orphans are
      // found.
      if (orphans.splice(0).length > 0) watcher.compareSoon([failed.path]);
      else tried.push(...events.map(({ path }) => path));
    },
  );
  watcher.compareAll();
  await expect.poll(() => watcher.isIdle).toBe(true);
  await watcher.stop();
  expect(tried).toEqual([failed.path]);
});

test("what was moved into a new folder waits until that is complete", async () => {
  const made = fresh("CreateDir", "/drive/space/new");
  const moved: FsEvent = { ...made, kind: "Move", path: "/drive/space/new/plan", oldPath: "/drive/space/plan" };
  let events = [made, moved];
  const handled: Array<readonly FsEvent[]> = [];
  const { watcher, notice } = await watchModel(
    () => ({ events }),
    (found) => {
      handled.push(found.events);
      events = [];
    },
  );
  // Once the move's own place is quiet, only the unfinished folder above holds it back.
  notice([{ path: moved.path, isChange: false }]);
  for (let n = 0; n < 10; n++) {
    // Each name is new and has its own firstAt, so longestNoiseMs does not cut the wait short. Ten
    // notices, half a settle time apart, keep the folder restless for about five settle times.
    notice([{ path: `${made.path}/${n}`, isChange: true }]);
    await delay(shortTimes.folderSettleMs / 2);
  }
  await expect.poll(() => watcher.isIdle).toBe(true);
  await watcher.stop();
  expect(handled).toEqual([[made, moved]]);
});

test.each(["Create", "CreateDir"] as const)("tens of thousands of new entries stop nobody else: %s", async (kind) => {
  const paths = Array.from({ length: 30_000 }, (_, n) => `/drive/space/${n}`);
  let events = paths.map((path) => fresh(kind, path));
  const { watcher, notice } = await watchModel(
    () => ({ events }),
    () => (events = []),
  );
  const before = performance.eventLoopUtilization();
  // A file is held back by its own notice, a folder by one from below it, through findRestless.
  // Going over all notices for each event would take 30,000 times 30,000, or 900 million, steps.
  notice(paths.map((path) => ({ path: kind === "Create" ? path : `${path}/file`, isChange: true })));
  await expect.poll(() => events.length, { timeout: 60_000 }).toBe(0);
  // Waiting for quiet does not count, only the time in which the event loop was busy.
  const { active: busyMs } = performance.eventLoopUtilization(before);
  await watcher.stop();
  expect(busyMs).toBeLessThan(2_000);
});

test("a folder that is removed and made anew at once is watched, though the disk gives it the same number", async () => {
  const root = mkdtempSync(join(tmpdir(), "nb-watch-"));
  const [folder, file] = [join(root, "build"), join(root, "build", "out")];
  const noticed = new Set<string>();
  const watches = new FolderWatches({ noticed: ({ path }) => void noticed.add(path), unwatched: () => {} });
  onTestFinished(() => {
    watches.close();
    rmSync(root, { recursive: true });
  });
  mkdirSync(folder);
  watches.add(root);
  rmSync(folder, { recursive: true });
  // Removal and creation follow without a turn of the event loop between them, so their notices
  // are handled when the new folder is already there.
  mkdirSync(folder);
  await expect.poll(() => noticed.has(folder)).toBe(true);
  writeFileSync(file, "new");
  await expect.poll(() => noticed.has(file)).toBe(true);
});

test("what is saved while thousands of folders are removed is noticed", async () => {
  const root = mkdtempSync(join(tmpdir(), "nb-watch-"));
  const noticed = new Set<string>();
  const watches = new FolderWatches({ noticed: ({ path }) => void noticed.add(path), unwatched: () => {} });
  onTestFinished(() => {
    watches.close();
    rmSync(root, { recursive: true });
  });
  for (let n = 0; n < 8_000; n++) {
    const folder = join(root, "modules", String(n % 100), String(n));
    mkdirSync(folder, { recursive: true });
    for (const name of ["a", "b", "c"]) writeFileSync(join(folder, name), "");
  }
  watches.add(root);
  // Another process removes them, so this one stays free to take notices meanwhile. The file is
  // written only after rm has succeeded; $0 is the root, passed as an argument.
  await promisify(execFile)("sh", ["-c", 'rm -r "$0/modules" && echo plan > "$0/plan"', root]);
  await expect.poll(() => noticed.has(join(root, "plan"))).toBe(true);
});

test("a space's folder that is made as soon as the watch is there is noticed", async () => {
  const root = mkdtempSync(join(tmpdir(), "nb-watch-"));
  const space = join(root, "space");
  const noticed = new Set<string>();
  const threads = new DriveThreads();
  onTestFinished(async () => {
    await threads.stop();
    rmSync(root, { recursive: true });
  });
  await threads.watch(root, {
    noticed: (notices) => notices.forEach(({ path }) => noticed.add(path)),
    unwatched: () => {},
    lost: () => {},
  });
  // Nothing waits between the end of watch and this call.
  mkdirSync(space);
  await expect.poll(() => noticed.has(space)).toBe(true);
});

test("what came into a folder before its watch began is told of", () => {
  const root = mkdtempSync(join(tmpdir(), "nb-watch-"));
  const paths = ["plan", "folder", join("folder", "inner")].map((name) => join(root, name));
  mkdirSync(paths[1]!);
  for (const file of [paths[0]!, paths[2]!]) writeFileSync(file, "");
  const noticed = new Set<string>();
  const watches = new FolderWatches({ noticed: ({ path }) => void noticed.add(path), unwatched: () => {} });
  onTestFinished(() => {
    watches.close();
    rmSync(root, { recursive: true });
  });
  watches.add(root);
  // Without an await since add, all three must be told of within that call. The root itself is not
  // among them.
  expect(noticed).toEqual(new Set(paths));
});
