import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DebounceQueue } from "@/common/debounce/DebounceQueue";
import { UniquePromiseFactory } from "@/common/debounce/UniquePromiseFactory";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("of a burst the first task runs, one interval after the last call", async () => {
  const queue = DebounceQueue.getQueue("burst", 2000);
  expect(DebounceQueue.getQueue("burst", 5)).toBe(queue);
  const ran: string[] = [];
  const add = (task: string): void => queue.addTask("a", () => ran.push(task));
  add("first");
  await vi.advanceTimersByTimeAsync(500);
  add("second");
  await vi.advanceTimersByTimeAsync(1000);
  add("third");
  await vi.advanceTimersByTimeAsync(1999);
  expect(ran).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(ran).toEqual(["first"]);
  add("fourth");
  await vi.advanceTimersByTimeAsync(2000);
  expect(ran).toEqual(["first", "fourth"]);
});

test("a key that is never quiet has its task run after the longest wait, again and again", async () => {
  const queue = DebounceQueue.getQueue("restless", 1000, 3500);
  const startedAt = Date.now();
  const ranAfter: number[] = [];
  for (let n = 0; n < 10; n += 1) {
    queue.addTask("a", () => ranAfter.push(Date.now() - startedAt));
    await vi.advanceTimersByTimeAsync(900);
  }
  await vi.advanceTimersByTimeAsync(5000);
  expect(ranAfter).toEqual([3500, 7100, 9100]);
});

test("a task that failed runs again with the next call for its key", async () => {
  const queue = DebounceQueue.getQueue("failing", 10);
  const task = vi.fn().mockRejectedValueOnce(new Error("disk full"));
  for (const one of [task, vi.fn(), vi.fn()]) {
    queue.addTask("a", one);
    await vi.advanceTimersByTimeAsync(10);
  }
  expect(task).toHaveBeenCalledTimes(2);
});

test("callers with one key share the operation and its failure; the next one starts anew", async () => {
  const factory = UniquePromiseFactory.getInstance("fetch");
  const operation = vi.fn().mockRejectedValueOnce(new Error("offline")).mockResolvedValue("a value");
  const ask = () => factory.uniqueAwait("a", operation);
  expect(await Promise.allSettled([ask(), ask()])).toEqual(
    Array.from({ length: 2 }, () => ({ status: "rejected", reason: new Error("offline") })),
  );
  expect(await Promise.all([ask(), ask()])).toEqual([undefined, undefined]);
  expect(operation).toHaveBeenCalledTimes(2);
});
