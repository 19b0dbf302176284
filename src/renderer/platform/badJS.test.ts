/*
 * Checks that an error in a timer's callback is logged by the timer's guard alone, and that the
 * page's handler logs again once its pause is over. Timers wait in a queue that the test runs by
 * hand, so no real time passes.
 */
import { expect, test, vi } from "vitest";
import { type LogLine, setLogSink } from "@/common/logsink";
import { catchPageErrors } from "@/renderer/platform/badJS";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";

test("a timer's error is logged once, though the page hears of it too; a later one again", () => {
  vi.stubGlobal("desktop", createFakeBridge());
  const lines: string[] = [];
  setLogSink(({ msg }: LogLine) => void lines.push(msg.slice(2).join(" ")), 1);
  const timers: Array<() => void> = [];
  // Must be in place before `catchPageErrors`, which wraps whatever `window.setTimeout` is at that
  // moment.
  window.setTimeout = ((callback: (...args: unknown[]) => void, _delayMs: number, ...args: unknown[]) =>
    timers.push(() => callback(...args))) as unknown as typeof window.setTimeout;
  /** As the browser does. */
  const fire = (): void => {
    try {
      timers.shift()?.();
    } catch (error) {
      window.onerror?.(`Uncaught ${String(error)}`);
    }
  };

  catchPageErrors();
  const fail = (what: string): never => {
    throw new Error(what);
  };
  window.setTimeout(fail, 0, "first");
  fire();
  window.setTimeout(fail, 0, "second");
  // The queue held the handler's return and then "second"; turned round, "second" fails while the
  // handler is still suspended.
  timers.reverse(); // before the page's handler is back
  fire();
  expect(lines).toEqual(["'Error:first'", "'Error:second'"]);
  fire();
  window.onerror?.("Uncaught Error: outside a timer");
  expect(lines.slice(2)).toEqual(["Uncaught Error: outside a timer"]);
});
