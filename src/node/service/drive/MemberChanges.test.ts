/*
 * Checks when uploads that failed are handed back for comparison, with fake timers and mocks in
 * place of the indexer and the comparison. Failures are gathered and handed over together, either
 * after the pause or as soon as another upload succeeds.
 */
import { expect, test, vi } from "vitest";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/drive/fsEvents";
import { MemberChanges, type ChangeParts } from "@/node/service/drive/MemberChanges";
import { HttpError } from "@/node/service/rest/HttpError";

test("what a member does without the server waits one pause together, or until something gets through", async () => {
  vi.useFakeTimers();
  const compareSoon = vi.fn<(paths: readonly string[]) => void>();
  const createFileOrDirectory = vi.fn<(paths: readonly string[]) => Promise<void>>();
  const changes = new MemberChanges({
    comparison: { compareSoon },
    indexer: { createFileOrDirectory },
    lists: { forget() {} },
    local: { disk: { root: { isThere: async () => true } } },
    boxes: {},
    times: { retryMs: 1000 },
    isWanted: () => true,
  } as unknown as ChangeParts);
  const save = async (path: string): Promise<void> => {
    const event: FsEvent = { kind: "Create", path, oldPath: "", level: FsWatchEventLevel.Item, spaceType: 0 };
    await changes.carryOut({ events: [event], orphans: [], again: [] });
  };
  createFileOrDirectory.mockRejectedValue(new HttpError("no answer", { url: "" }));
  for (const path of ["/a", "/b", "/c", "/d"]) await save(path);
  vi.advanceTimersByTime(1000);
  // One call with all four paths: a timer for each failure would have made four calls.
  expect(compareSoon.mock.calls).toEqual([[["/a", "/b", "/c", "/d"]]]);

  await save("/a");
  createFileOrDirectory.mockResolvedValue();
  await save("/e");
  // The fake clock has not moved since `/a` failed again, so only the success of `/e` can have
  // brought this.
  expect(compareSoon).toHaveBeenLastCalledWith(["/a"]);
  vi.useRealTimers();
});
