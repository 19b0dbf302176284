import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type LogLine, setLogSink } from "@/common/logsink";
import { moniter } from "@/common/moniter/moniter";
import { TimingLogger } from "@/common/TimingLogger";

let lines: string[];
beforeEach(() => {
  vi.useFakeTimers();
  lines = [];
  setLogSink(({ msg }: LogLine) => void lines.push(msg.slice(2).join(" ")), 1);
});
afterEach(() => void vi.useRealTimers());

test("a step timer writes its table in one line of the log", () => {
  const timer = new TimingLogger("sync");
  vi.advanceTimersByTime(30);
  timer.addSplit("read");
  vi.advanceTimersByTime(90);
  timer.addSplit("write");
  expect(timer.dumpToLog()).toBe(120);
  expect(lines).toEqual([
    "\nsync start \nsync     30.00ms \t25.00% read \nsync     90.00ms \t75.00% write \nsync end, totaly cost 120ms",
  ]);
});

const modes = [
  { mode: "timeline", costs: [30, 40], shares: ["75.00", "100.00"] },
  { mode: "split", costs: [30, 10], shares: ["75.00", "25.00"] },
] as const;
test.each(modes)("costs in mode $mode", ({ mode, costs, shares }) => {
  const timer = moniter.assertTime("open", mode);
  vi.advanceTimersByTime(30);
  timer.time("a");
  vi.advanceTimersByTime(10);
  timer.time("b");
  timer.timeEnd();
  expect(lines).toEqual([
    `AssertTime[open-a]:  ${costs[0]} ms`,
    `AssertTime[open-b]:  ${costs[1]} ms`,
    `
┏ AssertTime -------------------
open total cost time: 40ms
a cost time: ${costs[0]}ms, cost percent: ${shares[0]} %
b cost time: ${costs[1]}ms, cost percent: ${shares[1]} %
┗ ----------------------------
`,
  ]);
});
