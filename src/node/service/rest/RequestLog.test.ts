/*
 * Runs the log on fake timers through one moment, so that the immediate lines and the summary can
 * be compared as one list.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { RequestLog } from "@/node/service/rest/RequestLog";

test("a thousand like requests are two lines a second, and tell of the slowest", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const lines: unknown[] = [];
  const log = new RequestLog({ info: (line) => void lines.push(line) });
  // The call with 1 ms is told at once; the other 999 only raise the count and the maximum.
  for (let costMs = 1; costMs <= 1000; costMs++) log.note("POST /a 200", costMs);
  log.note("POST /b 200", 7);
  vi.advanceTimersByTime(1000);
  log.note("POST /a 200", 8);
  expect(lines).toEqual([
    "POST /a 200 1 ms",
    "POST /b 200 7 ms",
    "POST /a 200 999 more within 1000 ms, each in at most 1000 ms",
    "POST /a 200 8 ms",
  ]);
});
