/*
 * Fills a paused queue under a mocked clock and counts the pauses that land behind the backlog,
 * then lets it run to see that the tasks keep their order.
 */
import { expect, test, vi } from "vitest";
import { createSmartDelayPQueue } from "@/node/lib/SmartDelayFifoQueue";

/**
 * These sit on both sides of the limits: 5 waiting tasks and 100 ms are enough, 4 tasks or 99 ms
 * are not.
 */
const cases = [
  { name: "long and growing", waiting: 5, afterMs: 100, pauses: 1 },
  { name: "short", waiting: 4, afterMs: 100, pauses: 0 },
  { name: "long but fresh", waiting: 20, afterMs: 99, pauses: 0 },
];
test.each(cases)("a backlog that is $name gets $pauses pauses behind it", async ({ waiting, afterMs, pauses }) => {
  const clock = vi.spyOn(performance, "now").mockReturnValue(1000);
  const queue = createSmartDelayPQueue("test");
  const done: number[] = [];
  const add = (task: number): void => void queue.add(async () => void done.push(task));
  queue.pause();
  for (let task = 0; task < waiting; task++) add(task);
  clock.mockReturnValue(1000 + afterMs);
  add(waiting);
  // The pause is added in a `setImmediate` of its own, which was queued before this one.
  await new Promise((resolve) => setImmediate(resolve));
  expect(queue.sizeBy({ _isAutoDelayTask: true })).toBe(pauses);
  clock.mockRestore();
  queue.start();
  await queue.onIdle();
  expect(done).toEqual(Array.from({ length: waiting + 1 }, (_, task) => task));
});
