/*
 * Checks with faked time how durations are read and how named timers wait, replace each other and
 * are taken back.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readDuration, Timers } from "@/renderer/utils/TimerHelper";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Case and blanks do not matter to the unit, and a text without a unit counts as ms.
 */
const durations = [
  ["90s", 90_000],
  ["5m", 300_000],
  ["10min", 600_000],
  ["30 minutes", 1_800_000],
  ["2 Hours", 7_200_000],
  ["1 days", 86_400_000],
  ["20 seconds", 20_000],
  ["250", 250],
  [40, 40],
] as const;
test.each(durations)("%s are %d ms", (text, ms) => expect(readDuration(text)).toBe(ms));

test("a wish waits until it can be fulfilled, once, and can be taken back by its name", () => {
  const timers = new Timers();
  const done: string[] = [];
  let isReady = false;
  timers.until(
    () => isReady,
    () => done.push("by interval"),
    "1s",
  );
  // "check" does not start with a digit, so it is taken as the name and the interval stays at 100
  // ms.
  timers.until(
    () => isReady,
    () => done.push("by name"),
    "check",
  );
  timers.until(
    () => isReady,
    () => done.push("taken back"),
    50,
    "gone",
  );
  timers.clear("gone");
  // The next ticks are due at 5,100 ms for the named wish and at 6,000 ms for the other, so 150 ms
  // more fulfil just the first.
  vi.advanceTimersByTime(5_000);
  isReady = true;
  vi.advanceTimersByTime(150);
  expect(done).toEqual(["by name"]);
  vi.advanceTimersByTime(5_000);
  expect(done).toEqual(["by name", "by interval"]);
});

test("of two timers of one name the later one runs", () => {
  const timers = new Timers();
  const done: number[] = [];
  // The second `wait` clears this one before it can run.
  timers.wait(100, () => done.push(1), "refresh");
  timers.wait(200, () => done.push(2), "refresh");
  vi.advanceTimersByTime(500);
  expect(done).toEqual([2]);
});
