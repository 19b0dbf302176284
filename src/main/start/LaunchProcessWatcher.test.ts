/*
 * Runs the watcher with a patience of 20 ms against a map in place of the preferences, and
 * compares the exact lumiq events of three starts.
 */
import { expect, test, vi } from "vitest";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import { LaunchProcessWatcher } from "@/main/start/LaunchProcessWatcher";

test("of a start that Halyx asks for it is reported whether the main page came, and of the first one who should have seen it", async () => {
  const kept = new Map<string, unknown>();
  const preference = {
    get: async (key: string) => kept.get(key),
    set: async (key: string, value: unknown) => void kept.set(key, value),
  };
  const reported: unknown[] = [];
  lumiq.setReport((...event) => reported.push(event));
  const create = () => new LaunchProcessWatcher(preference as unknown as Preference, { corpId: "1", vid: "2" }, () => {}, 20);
  const start = async (watcher: LaunchProcessWatcher, pageComes: boolean): Promise<void> => {
    reported.length = 0;
    await watcher.startWatch();
    // The second call clears the first one's timer, so one start leads to one verdict.
    await watcher.startWatch();
    if (pageComes) await watcher.setLaunchResult(1);
    await vi.waitFor(() => expect(reported.length).toBeGreaterThan(0));
  };
  await start(create(), true);
  expect(reported).toEqual([["nimbra_firstlaunch_success", {}]]);
  // A new watcher counts as a first start again. The 1 left in the map does not help it, since
  // startWatch writes 0.
  const watcher = create();
  await start(watcher, false);
  expect(reported).toEqual([
    ["nimbra_launch_fail", { isFirstLaunch: 1 }],
    ["nimbra_firstlaunch_fail", { expectCorpId: "1", expectVid: "2" }],
  ]);
  // The same watcher has used up its first start, so the flag is 0 and no first-launch event
  // follows.
  await start(watcher, false);
  expect(reported).toEqual([["nimbra_launch_fail", { isFirstLaunch: 0 }]]);
});
