/*
 * Supplies the storage of a p-queue that runs one task at a time, and slips timed pauses into it.
 * `enqueue` measures windows of time; when one has run out and the backlog is long, it asks the
 * owning queue to add a waiting task. The store therefore needs its owner, which
 * `createSmartDelayPQueue` hands over once the queue exists.
 */
import { setTimeout as wait } from "node:timers/promises";
import PQueue, { type Queue, type QueueAddOptions } from "p-queue";
import { Logger } from "@/common/logsink";

type Run = () => Promise<unknown>;
/**
 * The mark travels with the options of `add` and tells pauses from the tasks of users.
 */
type AddOptions = QueueAddOptions & { readonly _isAutoDelayTask?: boolean };
type Owner = PQueue<SmartDelayFifoQueue, AddOptions>;

const windowMs = 100;
const longBacklog = 5;
const pauseMs = 200;

const log = new Logger("SmartDelayFifoQueue");

/**
 * What waits in a serial task queue, first in, first out. While tasks keep coming faster than they are done, a pause is put
 * behind the backlog now and then, so that others get at the disk too.
 */
export class SmartDelayFifoQueue implements Queue<Run, AddOptions> {
  private readonly items: Array<{ readonly run: Run; readonly isPause: boolean }> = [];
  private name?: string;
  private owner?: Owner;
  private windowStart?: number;

  get size(): number {
    return this.items.length;
  }

  /**
   * The first task opens a window, and the first one at least 100 ms later closes it, whether or
   * not a pause follows. With tasks at 0, 60 and 120 ms the third closes it; if 5 were waiting
   * before it, a pause is due. The next task opens a new window.
   */
  enqueue(run: Run, { _isAutoDelayTask: isPause = false }: Partial<AddOptions> = {}): void {
    const waiting = this.size;
    const now = Math.floor(performance.now());
    log.debug(`enqueue, [${this.name}], timestamp[${now}], queue.size[]${waiting}`);
    this.items.push({ run, isPause });
    this.windowStart ??= now;
    if (now - this.windowStart < windowMs) return;
    this.windowStart = undefined;
    if (waiting >= longBacklog) this.addPause(isPause);
  }

  dequeue(): Run | undefined {
    const item = this.items.shift();
    const kind = item?.isPause ? "inner_delay_task" : "user_task";
    log.debug(`dequeue, [${this.name}], queue.size[]${this.size}, out_task[${kind}]`);
    return item?.run;
  }

  /**
   * p-queue's `sizeBy` counts through this. Without the mark in the options, only tasks of users
   * are given.
   */
  filter({ _isAutoDelayTask: isPause = false }: Readonly<Partial<AddOptions>>): Run[] {
    return this.items.filter((item) => item.isPause === isPause).map(({ run }) => run);
  }

  setPriority(): never {
    throw new Error("tasks run in the order they came");
  }

  onlyCallOnceSetName(name: string): void {
    if (this.name === undefined) this.name = name;
    else log.error("SmartDelayFifoQueue:onlyCallOnceSetName, should only call this method one time");
  }

  onlyCallOnceSetOwnerPQueue(owner: Owner): void {
    if (!(owner instanceof PQueue))
      log.error("SmartDelayFifoQueue:onlyCallOnceSetOwnerPQueue, ownerPQueue must be PQueue object");
    else if (this.owner === undefined) this.owner = owner;
    else log.error("SmartDelayFifoQueue:onlyCallOnceSetOwnerPQueue, should only call this method one time");
  }

  private addPause(isPause: boolean): void {
    const { owner } = this;
    // Put off until the current `add` is over, as this runs inside it. A pause never brings on
    // another pause.
    if (!owner) log.error("SmartDelayFifoQueue:enqueue, but not set _ownerPQueue");
    else if (!isPause) setImmediate(() => void owner.add(() => wait(pauseMs), { _isAutoDelayTask: true }));
  }
}

/** A queue that runs one task at a time and lets others breathe. */
export function createSmartDelayPQueue(name: string): Owner {
  // PQueue creates its store itself, so the subclass notes each instance for the name and owner to
  // be set afterwards.
  const stores: SmartDelayFifoQueue[] = [];
  class Store extends SmartDelayFifoQueue {
    constructor() {
      super();
      stores.push(this);
    }
  }
  const owner: Owner = new PQueue({ concurrency: 1, queueClass: Store });
  for (const store of stores) {
    store.onlyCallOnceSetName(name);
    store.onlyCallOnceSetOwnerPQueue(owner);
  }
  return owner;
}
