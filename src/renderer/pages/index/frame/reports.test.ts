/*
 * Checks what is reported about a window that stutters and about the time that a start takes.
 */
import { afterEach, expect, test } from "vitest";
import { lumiq } from "@/common/lumiq";
import { createLaunchTiming } from "@/renderer/pages/index/frame/launchTiming";
import { createSlowCount } from "@/renderer/pages/index/frame/useFrameRate";

afterEach(() => lumiq.setReport(() => {}));

// In the first row the 60 breaks the run after four slow values, and the 10 after it starts a new
// one. In the second, 12 and four times 13 make 64, an average of 12.8, which is told as 12.
test.each([
  { name: "four slow seconds are none yet", runs: [10, 10, 10, 10, 60, 10], want: [] },
  { name: "five are, by their average", runs: [12, 13, 13, 13, 13, 12], want: [12] },
])("a window that stutters: $name", ({ runs, want }) => {
  const add = createSlowCount();
  expect(runs.flatMap((fps) => add(fps) ?? [])).toEqual(want);
});

// The first row gives 1300 - 1000 = 300 and 1500 - 1300 = 200. In the last the first wait is 60001
// ms, one over the limit, and that withholds the second wait of 1 ms as well.
test.each([
  { name: "both waits", shown: 1_000, skeleton: 1_300, list: 1_500, want: [300, 200] },
  { name: "nothing after a sign-in", isAfterLogin: true, shown: 1_000, skeleton: 1_300, list: 1_500, want: [] },
  { name: "nothing when the machine has slept", shown: 1_000, skeleton: 61_001, list: 61_002, want: [] },
])("a start reports $name, once", ({ isAfterLogin = false, shown, skeleton, list, want }) => {
  const told: unknown[] = [];
  lumiq.setReport((_name, { commonValue }) => void told.push(commonValue));
  const report = createLaunchTiming({ getLumiqTime: () => shown, getLaunchAfterLoginPage: () => isAfterLogin });
  report(skeleton, list);
  // A second report would add a 201 to the list, so the comparison below shows that it is ignored.
  report(skeleton, list + 1);
  expect(told).toEqual(want);
});
