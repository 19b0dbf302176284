/*
 * Checks that a turn asked for within a turn of the same queue is refused in strict mode and
 * merely waits otherwise. The first test needs NB_STRICT to be set by the test run.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { TurnQueue } from "./TurnQueue";

test("a turn within a turn is refused, however deep it is; what comes later, or from another queue, is not", async () => {
  const [queue, other] = [new TurnQueue(), new TurnQueue()];
  const refused = /within a turn/;
  let later: Promise<string> | undefined;
  await queue.add(async () => {
    await expect(queue.add(async () => {})).rejects.toThrow(refused);
    await other.add(async () => {
      await delay(1);
      await expect(queue.add(async () => {})).rejects.toThrow(refused);
    });
    // Still carries the context of the turn, but by then the turn is marked as over.
    later = delay(20).then(() => queue.add(async () => "when the turn is over"));
  });
  expect(await later).toBe("when the turn is over");
});

test("at a member's, what nobody waits for has its turn", async () => {
  vi.stubEnv("NB_STRICT", undefined);
  const queue = new TurnQueue();
  const done: string[] = [];
  await queue.add(async () => {
    // Not awaited: the outer task would otherwise wait for one that can't start before it ends.
    void queue.add(async () => done.push("inner"));
    await delay(1);
    done.push("outer");
  });
  await queue.onIdle();
  expect(done).toEqual(["outer", "inner"]);
});
