/*
 * Drives `everyDay` with fake timers: nothing happens at 23:00 on the first day, one call has come
 * by 1:00, and no second by 21:00.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { everyDay } from "@/node/lib/everyDay";

test("what is done every day is done once on each, also after days on which the machine slept", async () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 1, 9) });
  onTestFinished(() => void vi.useRealTimers());
  const act = vi.fn();
  const stop = everyDay(act);
  const hour = 3_600_000;
  const timesAfter = (hours: number): number => {
    vi.advanceTimersByTime(hours * hour);
    return act.mock.calls.length;
  };
  expect([timesAfter(14), timesAfter(2), timesAfter(20)]).toEqual([0, 1, 1]);
  // Jumps a week ahead without firing timers, as sleep does; the missed days bring one call
  // together.
  vi.setSystemTime(new Date(2027, 0, 9));
  expect([timesAfter(1), timesAfter(1)]).toEqual([2, 2]);
  stop();
  expect(timesAfter(48)).toBe(2);
});
