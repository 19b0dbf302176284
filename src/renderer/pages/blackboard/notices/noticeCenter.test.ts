/*
 * Runs `NoticeCenter` on fake timers with a fake host that is online, checking that an own change
 * and its echo emit once in either order, and that missing echoes bring a limited number of
 * reconnects.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NoticeCenter } from "@/renderer/pages/blackboard/notices/noticeCenter";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function create() {
  const emit = vi.fn();
  const reconnect = vi.fn();
  return { emit, reconnect, center: new NoticeCenter({ emit, reconnect, isOnline: () => true }) };
}
const change = { blackid: "1", postid: "2" };

test("an own change shows once, whether its echo comes after it or before", () => {
  const { emit, reconnect, center } = create();
  center.preconsume("POST_CHANGE", change);
  center.consume("POST_CHANGE", change);
  expect(emit).toHaveBeenCalledTimes(1);
  center.consume("POST_CHANGE", { ...change, postid: "3" });
  center.preconsume("POST_CHANGE", { ...change, postid: "3" });
  expect(emit).toHaveBeenCalledTimes(2);
  // Both pairs have been matched, which cleared their timers, so nothing is left to give up.
  vi.advanceTimersByTime(60_000);
  expect(reconnect).not.toHaveBeenCalled();
});

test("echoes that don't come have the connection made anew, once in ten seconds", () => {
  const { emit, reconnect, center } = create();
  for (const postid of ["1", "2", "3"]) center.preconsume("POST_CHANGE", { blackid: "1", postid });
  vi.advanceTimersByTime(10_000);
  // All three expire together: the first reconnects and sets the hold-off that stops the other
  // two.
  expect(reconnect).toHaveBeenCalledTimes(1);
  // Three own changes and this notice make four emits.
  center.consume("POST_CHANGE", { blackid: "1", postid: "3" });
  expect(emit).toHaveBeenCalledTimes(4); // too late to be taken for the own change
  center.preconsume("POST_CHANGE", { blackid: "1", postid: "4" });
  vi.advanceTimersByTime(10_000);
  expect(reconnect).toHaveBeenCalledTimes(2);
});
