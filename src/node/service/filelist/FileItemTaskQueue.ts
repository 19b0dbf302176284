import { AsyncResource } from "node:async_hooks";
import PQueue from "p-queue";

/** The turns of one space. */
type SpaceQueue = {
  /** Of the waiting tasks the one with the greatest priority goes first, of equal ones the oldest. Fails as the task does. */
  add<Result>(task: () => Promise<Result>, options?: { readonly priority?: number }): Promise<Result>;
};

/**
 * Lets what writes the server's records of one space do so one after the other. A task waits for no other task of the same space:
 * it would wait for ever.
 */
export class FileItemTaskQueue {
  private readonly queues = new Map<string, SpaceQueue>();
  private lastPriority = 0;

  getQueue(spaceId: string): SpaceQueue {
    let queue = this.queues.get(spaceId);
    if (!queue) {
      const turns = new PQueue({ concurrency: 1 });
      // Bound, or a task would run in the transaction of the one before it.
      queue = { add: (task, options) => turns.add(AsyncResource.bind(task), options) };
      this.queues.set(spaceId, queue);
    }
    return queue;
  }

  /** Greater than every earlier one: the folder that was opened last goes first. A clock may jump back. */
  nextPriority(): number {
    return ++this.lastPriority;
  }
}
