/*
 * Shares a few workers among many digest tasks. run queues a task and wakes an idle worker if
 * there is one; next gives a free worker the waiting task with the smallest priority, and take
 * settles the task when the reply comes. A worker has one task at a time and becomes idle when
 * nothing waits. Through the handle that run returns, callers can move a waiting task forward or
 * withdraw it.
 */
import { Logger } from "@/renderer/platform/Logger";
import type { HashReply, HashRequest, HashRequests } from "@/renderer/editor/uploads/hashRequests";

/** The smallest number goes first: what is sent next, then whole files, then what is read ahead. */
export const hashPriority = { block_hash: 0, file_sha1: 1, file_md5: 2, pre_block_hash: 3 } as const;

const mostRetries = 5;

export type HashWorker = Pick<Worker, "postMessage" | "addEventListener">;

type Task = {
  /**
   * Kept whole, so that a retry can post it again.
   */
  readonly request: HashRequest;
  priority: number;
  retries: number;
  readonly done: (result: never) => void;
  readonly fail: (error: unknown) => void;
};

export type HashTask<Result> = {
  readonly result: Promise<Result>;
  /** A task that waits already goes earlier now. */
  readonly hurry: (priority: number) => void;
  /** Nobody wants the result any more: it never settles, unless it has begun. */
  readonly forget: () => void;
};

/** Threads that compute digests for all uploads of a page. */
export class HashPool {
  private readonly logger = new Logger("renderer/editor/uploads/HashPool");
  private readonly idle: HashWorker[] = [];
  private readonly waiting: Task[] = [];
  private readonly running = new Map<HashWorker, Task>();

  /** Completes when the worker is ready. */
  fork(worker: HashWorker): Promise<void> {
    return new Promise((ready, fail) => {
      worker.addEventListener("message", ({ data: reply }: MessageEvent<HashReply>) => {
        if (reply.type === "ready") ready();
        else this.take(worker, reply);
        // After ready, a result or a failure the worker is free. After a retry its task is still
        // running, so it gets no other.
        if (!this.running.has(worker)) this.next(worker);
      });
      worker.addEventListener("error", (event) => {
        this.logger.error("worker err:", event.message);
        // Once the worker has been ready this changes nothing, as the promise is settled. A worker
        // that breaks before that doesn't join the idle ones.
        fail(new Error("init worker fail!"));
        const task = this.running.get(worker);
        if (!task) return;
        this.running.delete(worker);
        task.fail(new Error(event.message));
        this.next(worker);
      });
    });
  }

  run<Type extends keyof HashRequests>(
    type: Type,
    data: HashRequest<Type>["data"],
    priority: number,
  ): HashTask<ReturnType<HashRequests[Type]>> {
    const task: Task = { request: { type, data }, priority, retries: 0, done: () => {}, fail: () => {} };
    // The executor runs at once, so the real done and fail are in place before a worker can get
    // the task.
    const result = new Promise<ReturnType<HashRequests[Type]>>((done, fail) => Object.assign(task, { done, fail }));
    this.waiting.push(task);
    const worker = this.idle.shift();
    if (worker) this.next(worker);
    return {
      result,
      // The smaller number wins, so a task can't be put back. Once it runs, its priority is no
      // longer looked at.
      hurry: (earlier) => void (task.priority = Math.min(task.priority, earlier)),
      forget: () => {
        const at = this.waiting.indexOf(task);
        if (at >= 0) this.waiting.splice(at, 1);
      },
    };
  }

  private take(worker: HashWorker, reply: Exclude<HashReply, { type: "ready" }>): void {
    const task = this.running.get(worker);
    if (!task) return;
    // retries goes from 0 to 4 for five repeats, so a sixth retry reply falls through and fails
    // the task. Between tries the worker stays with it.
    if (reply.type === "retry" && task.retries++ < mostRetries) return worker.postMessage(task.request);
    this.running.delete(worker);
    if (reply.type === "done") task.done(reply.data as never);
    else task.fail(new Error(reply.data));
  }

  private next(worker: HashWorker): void {
    // With equal priorities, <= keeps the one that has waited longer.
    const task = this.waiting.reduce<Task | undefined>(
      (first, other) => (first && first.priority <= other.priority ? first : other),
      undefined,
    );
    if (!task) return void this.idle.push(worker);
    this.waiting.splice(this.waiting.indexOf(task), 1);
    this.running.set(worker, task);
    worker.postMessage(task.request);
  }
}
