/*
 * Follows the figures of MemoryUsage to the report function set in lumiq, with real readings of
 * this process but a clock that the tests move.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { lumiq } from "@/common/lumiq";
import { formatMemSize, getCpuUsage } from "@/common/process/formatUtils";
import { MemoryUsage } from "@/common/process/memoryUsage";
import { readOwnUse } from "@/common/process/ownUse";

const report = vi.fn();
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setInterval", "Date"] });
  lumiq.setReport(report);
});
afterEach(() => void vi.useRealTimers());

test("a process is reported at once and every ten minutes, once however often it is asked for", async () => {
  const memory = new MemoryUsage(7, readOwnUse);
  await memory.startMonitor();
  // The id 7 is already in the monitored set, so this returns early; a second round would make
  // twelve events instead of six.
  await memory.startMonitor();
  const names = ["rss", "ws_total", "ws_private", "heap_total", "heap_used", "external"].map((name) => `memory_${name}`);
  expect(report.mock.calls.map(([name]) => name)).toEqual(names);
  for (const [, fields] of report.mock.calls)
    expect(fields).toEqual({ memorySize: expect.any(Number), appRunTime: 0, processType: "node" });
  expect(report.mock.calls.filter(([, { memorySize }]) => !(memorySize > 0))).toEqual([]);

  await vi.advanceTimersByTimeAsync(600_000);
  // The timer doesn't wait for the reading it starts, so the second six events may come a little
  // later.
  await vi.waitFor(() => expect(report).toHaveBeenCalledTimes(12));
  expect(report.mock.lastCall?.[1].appRunTime).toBeGreaterThanOrEqual(600_000);
});

test("after a figure that could not be read come the next ones", async () => {
  // The failed first reading is caught and logged, so startMonitor still goes on to set its timer.
  const readUse = vi.fn(readOwnUse).mockRejectedValueOnce(new Error("busy"));
  await new MemoryUsage(8, readUse).startMonitor();
  report.mockClear();
  await vi.advanceTimersByTimeAsync(600_000);
  await vi.waitFor(() => expect(report).toHaveBeenCalledTimes(6));
});

test("figures are cut, not rounded", () => {
  // 199.9 hundredths are cut to 199; below, 600 ms of work within 300 ms make 200 percent.
  expect(formatMemSize(1.999 * 1024 * 1024)).toBe(1.99);
  expect(getCpuUsage({ atMs: 1000, cpuMs: 50 }, { atMs: 1300, cpuMs: 650 })).toBe(200);
});
