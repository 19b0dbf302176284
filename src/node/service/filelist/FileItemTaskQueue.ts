import { TurnQueue } from "@/node/lib/TurnQueue";

/** Lets what writes the server's records of one space do so one after the other. */
export class FileItemTaskQueue {
  private readonly queues = new Map<string, TurnQueue>();
  private lastPriority = 0;

  getQueue(spaceId: string): TurnQueue {
    let queue = this.queues.get(spaceId);
    if (!queue) {
      queue = new TurnQueue();
      this.queues.set(spaceId, queue);
    }
    return queue;
  }

  /** Greater than every earlier one: the folder that was opened last goes first. A clock may jump back. */
  nextPriority(): number {
    return ++this.lastPriority;
  }
}
