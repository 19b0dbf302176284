/*
 * Feeds events straight into carryOut and records which calls reach a hand-made comparison and
 * indexer. Only some of the parts are given, hence the casts to ChangeParts. The tests follow
 * where paths go when a hand-over gets no answer, how a long run of new entries stops for news and
 * is taken up again, and what is compared while the root is away.
 */
import { expect, test, vi } from "vitest";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import { MemberChanges, type ChangeParts } from "@/node/service/sync/MemberChanges";
import { HttpError } from "@/node/service/rest/HttpError";

test("what a member does without the server waits one pause together, or until something gets through", async () => {
  vi.useFakeTimers();
  const compareSaved = vi.fn<(paths: readonly string[]) => void>();
  const createFileOrDirectory = vi.fn<(paths: readonly string[]) => Promise<void>>();
  const changes = new MemberChanges({
    comparison: { compareSaved, compareSoon() {} },
    indexer: { createFileOrDirectory },
    lists: { forget() {} },
    local: { disk: { root: { isThere: async () => true } } },
    boxes: { endSilence: async () => {} },
    times: { retryMs: 1000, mostHandOverMs: 1000 },
    isWanted: () => true,
  } as unknown as ChangeParts);
  const save = async (path: string): Promise<void> => {
    const event: FsEvent = { kind: "Create", path, oldPath: "", level: FsWatchEventLevel.Item, spaceType: 0 };
    await changes.carryOut({ events: [event], orphans: [], again: [] });
  };
  createFileOrDirectory.mockRejectedValue(new HttpError("no answer", { url: "" }));
  for (const path of ["/a", "/b", "/c", "/d"]) await save(path);
  // The first failure starts the timer, and the other three only add their paths, so one pause
  // ends in a single call with all four.
  vi.advanceTimersByTime(1000);
  expect(compareSaved.mock.calls).toEqual([[["/a", "/b", "/c", "/d"]]]);

  await save("/a");
  createFileOrDirectory.mockResolvedValue();
  await save("/e");
  // The success of /e ends in retryNow, which brings /a back although the clock has not moved
  // since it failed.
  expect(compareSaved).toHaveBeenLastCalledWith(["/a"]);
  vi.useRealTimers();
});

test("thousands of new files make way for what the member saves meanwhile, and go on after it", async () => {
  const sent: string[] = [];
  let hasNews = false;
  const comparison = {
    compareSoon() {},
    get hasNews() {
      return hasNews;
    },
  };
  const changes = new MemberChanges({
    comparison,
    indexer: {
      async createFileOrDirectory(paths: readonly string[]) {
        sent.push(...paths);
        // With mostHandOverMs at 0, hasNews alone decides. Parts hold 50 entries: after the
        // second, 100 are sent, and the third makes way.
        hasNews = sent.length >= 100;
      },
      async renameFolderOrFile(path: string) {
        sent.push(path);
      },
    },
    local: { disk: { root: { isThere: async () => true } } },
    boxes: { endSilence: async () => {} },
    times: { mostHandOverMs: 0 },
    isWanted: () => true,
  } as unknown as ChangeParts);
  const event = (kind: FsEvent["kind"], path: string, oldPath = ""): FsEvent => {
    return { kind, path, oldPath, level: FsWatchEventLevel.Item, spaceType: 0 };
  };
  const photos = Array.from({ length: 1000 }, (_, n) => event("Create", `/photos/${n}`));
  const left = await changes.carryOut({ events: photos, orphans: [], again: [] });
  expect([...sent, ...left.map(({ path }) => path)]).toEqual(photos.map(({ path }) => path));
  expect(left.length).toBeGreaterThan(800);

  sent.length = 0;
  hasNews = false;
  const saved = [event("Create", "/photos/saved"), event("Create", "/plans/saved")];
  // It has to be the same instance, which remembers the 900 left as late. The rename is a step of
  // its own before them.
  await changes.carryOut({ events: [event("Rename", "/b", "/a"), ...left, ...saved], orphans: [], again: [] });
  expect(sent.slice(0, 3)).toEqual(["/a", "/photos/saved", expect.any(String)]);
  // Both folders go side by side: /a, 50 of /photos, then /plans/saved as the 52nd. One after the
  // other, the photos would bring news first and it would be left over.
  expect(sent.slice(0, 60)).toContain("/plans/saved");
});

test("a change that comes while the drive folder is away for a moment is looked for again", async () => {
  const [compareAll, compareSaved] = [vi.fn(), vi.fn()];
  const changes = new MemberChanges({
    comparison: { compareSoon() {}, compareSaved, compareAll },
    local: { disk: { root: { isThere: async () => false } } },
    boxes: { endSilence: async () => {} },
    times: { mostHandOverMs: 1000 },
    isWanted: () => true,
  } as unknown as ChangeParts);
  const saved: FsEvent = { kind: "Change", path: "/a", oldPath: "", level: FsWatchEventLevel.Item, spaceType: 0 };
  await changes.carryOut({ events: [saved], orphans: [], again: [] });
  expect(compareAll).toHaveBeenCalled();
  // The run still ends in retryNow, which calls compareSaved with an empty list, so this can't ask
  // for the last call.
  expect(compareSaved).toHaveBeenCalledWith([saved.path]); // or nobody would see it where size and time are as before
});
