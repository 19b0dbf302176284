/*
 * Checks with real timers and a request that always fails that the preload pauses after a failure,
 * and that a new listing ends the pause early.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { FolderPreload, type FolderPreloadParts } from "@/node/service/filelist/FolderPreload";
import { SharedFetches } from "@/node/service/filelist/SharedFetches";

test("while nothing can be listed, folders ahead are asked for now and then only, and again once the member lists one", async () => {
  const ending = new AbortController();
  onTestFinished(() => ending.abort());
  const tables = {
    corps: { getFocusSpace: async () => "s" },
    files: { hasRunningTransfer: async () => false },
    rooms: { getRoomByRoomId: async () => ({ pageRequest: true }) },
  };
  const findUnlistedDir = vi.fn().mockRejectedValue(new Error("no network"));
  const preload = new FolderPreload({
    signIn: { signal: ending.signal, tables },
    request: { findUnlistedDir },
    fetches: new SharedFetches(),
    times: { preloadEveryMs: 5, preloadAfterMs: 20 },
  } as never as FolderPreloadParts);
  preload.noteListing();
  await vi.waitFor(() => expect(findUnlistedDir).toHaveBeenCalled());
  // The pause is 30 × 20 = 600 ms, so 300 ms lies well within it. With a tick every 5 ms, a
  // preload that didn't pause would have asked many times by now.
  await delay(300);
  expect(findUnlistedDir).toHaveBeenCalledTimes(1);
  preload.noteListing();
  await vi.waitFor(() => expect(findUnlistedDir).toHaveBeenCalledTimes(2));
});
