import { AsyncResource } from "node:async_hooks";
import { setImmediate, setTimeout as delay } from "node:timers/promises";

/** What comes alone is not held up. Thousands that come one after the other would each cost as much as a dozen. */
const shortestPauseMs = 25;

/**
 * Hands on together what comes while the last ones are still being dealt with: the slower the work, the more it takes at once. Each
 * caller's promise ends as the work on its item does.
 */
export function together<Item>(work: (items: readonly Item[]) => Promise<unknown>): (item: Item) => Promise<void> {
  // Whoever comes first may be in a transaction, which is not that of the others.
  const ownContext = new AsyncResource("together");
  let waiting: Item[] = [];
  let next: Promise<void> | undefined;
  let last: Promise<void> = Promise.resolve();
  let nextAt = 0;
  const begin = async (): Promise<void> => {
    await last;
    const pauseMs = nextAt - performance.now();
    await (pauseMs > 0 ? delay(pauseMs) : setImmediate());
    nextAt = performance.now() + shortestPauseMs;
    const items = waiting;
    waiting = [];
    next = undefined;
    await work(items);
  };
  return (item) => {
    waiting.push(item);
    if (next) return next;
    next = ownContext.runInAsyncScope(begin);
    last = next.catch(() => {});
    return next;
  };
}
