/*
 * Hands queued tasks to worker threads, the most urgent first. `run` starts a thread if none is
 * free and the limit allows it, then puts the task in the set of its priority. `tryRunNextTask`
 * pairs ready workers with waiting tasks; it has to be called after each change that could make a
 * pair: a task queued, a worker started, a worker done or lost. The state of a worker decides
 * whether it gets work, and its place in `workers` whether it counts towards the limit.
 */
import { fileURLToPath } from "node:url";
import { Worker } from "node:worker_threads";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";
import {
  type BlockRequest,
  type HashReply,
  type HashRequest,
  priorities,
  type Priority,
  WorkerTask,
  WorkerTaskError,
} from "@/node/service/transfer/blocks/worker_task";

const WorkerState = { Initing: 0, Ready: 1, Working: 2, Error: 3 } as const;
type HashWorker = { readonly thread: Worker; state: (typeof WorkerState)[keyof typeof WorkerState] };

/** The threads that read, digest and encipher for all uploads. They start as work arrives, and end when there was none for a while. */
export class WorkerQueue {
  private readonly log = new Logger("node/module/Uploader");
  private readonly workers: HashWorker[] = [];
  private readonly rest: NodeJS.Timeout;
  /**
   * A Map and a Set keep the order of insertion: `takeNext` relies on it to go through the
   * priorities from first to last, and within one from the oldest task to the newest.
   */
  private readonly waiting = new Map(priorities.map((priority) => [priority, new Set<WorkerTask>()]));

  constructor(
    private readonly workerLimit = 1,
    /** The worker's built program. */
    private readonly script = "hash_worker",
    /** Each thread keeps some ten megabytes. */
    restMs = 30_000,
  ) {
    this.rest = setTimeout(() => this.endResting(), restMs).unref();
  }

  task<Result>(
    message: BlockRequest | HashRequest,
    priority: Priority,
    onProgress?: (readBytes: number) => void,
  ): WorkerTask<Result> {
    return new WorkerTask<Result>(message, priority, onProgress);
  }

  /**
   * Completes when the task has its place in the queue; its `result` comes later. A waiting one can be given again, to be done sooner.
   */
  async run<Result>(given: WorkerTask<Result>, priority = given.priority): Promise<void> {
    const task = given as WorkerTask;
    const isOneFree = this.workers.some(({ state }) => state === WorkerState.Ready);
    if (!isOneFree && this.workers.length < this.workerLimit)
      await this.forkWorker().catch((error: Error) => {
        // The others, ready or still starting, can take the task, so it is queued all the same.
        if (this.workers.length > 0) return;
        this.giveUpWaiting();
        throw new WorkerTaskError(`ForkWorkerError: ${error.message}`, "Inner");
      });
    // Taken out of each set first, so that a task given again changes its rank and is not queued
    // twice: a block read ahead as "PreBlockHash" moves up when `fetch` gives it as "BlockHash".
    for (const tasks of this.waiting.values()) tasks.delete(task);
    if (!task.isRunning) this.waiting.get(priority)?.add(task);
    this.tryRunNextTask();
  }

  async clear(): Promise<void> {
    await Promise.all(this.workers.splice(0).map(({ thread }) => thread.terminate()));
  }

  private async forkWorker(): Promise<void> {
    const thread = new Worker(fileURLToPath(entryFile(this.script)));
    thread.unref();
    const worker: HashWorker = { thread, state: WorkerState.Initing };
    // Listed before it is ready, so that calls made meanwhile count it towards the limit.
    this.workers.push(worker);
    // Listeners are called in the order they were added. These come before the ones that reject
    // below, so a failed worker has left the list when `run` looks at its length.
    thread.on("error", () => this.removeWorker(worker)).on("exit", () => this.removeWorker(worker));
    try {
      await new Promise<void>((done, fail) => {
        thread.once("message", ({ type }: HashReply) => type === "ready" && done());
        thread.once("error", fail).once("exit", (code) => fail(new Error(`it has ended with code ${code}`)));
      });
    } catch (error) {
      this.log.error("worker init error", thread.threadId, (error as Error).message);
      throw error;
    }
    worker.state = WorkerState.Ready;
    this.tryRunNextTask();
  }

  /** Without a worker nobody would ever answer them. */
  private giveUpWaiting(): void {
    if (this.workers.length > 0) return;
    for (const tasks of this.waiting.values()) for (const task of tasks) task.abort();
  }

  private removeWorker(worker: HashWorker): void {
    const at = this.workers.indexOf(worker);
    // "error" is followed by "exit", and a loss is reported by the task too; the first call does
    // the work.
    if (at < 0) return;
    this.workers.splice(at, 1);
    worker.state = WorkerState.Error;
    void worker.thread.terminate();
  }

  /** Those at work look again when they are done. */
  private endResting(): void {
    for (const worker of this.workers.filter(({ state }) => state === WorkerState.Ready)) this.removeWorker(worker);
  }

  private tryRunNextTask(): void {
    // Starts the countdown anew, even if it has run out. A worker that was busy then passes here
    // when it is done, and so gets its own time to rest.
    this.rest.refresh();
    for (const worker of this.workers.filter(({ state }) => state === WorkerState.Ready)) {
      const task = this.takeNext();
      if (task) this.runTaskWithWorker(worker, task);
    }
  }

  private takeNext(): WorkerTask | undefined {
    for (const tasks of this.waiting.values())
      for (const task of tasks) {
        tasks.delete(task);
        // Aborted tasks stay in their set until they are dropped here.
        if (!task.isFinished) return task;
      }
    return undefined;
  }

  private runTaskWithWorker(worker: HashWorker, task: WorkerTask): void {
    worker.state = WorkerState.Working;
    task.configWorker(worker.thread, (loss) => {
      if (loss) {
        this.log.error("workerTask run error inner", loss.message);
        this.removeWorker(worker);
        this.forkWorker().catch(() => this.giveUpWaiting()); // it is logged, and the next task tries again
      } else worker.state = WorkerState.Ready;
      this.tryRunNextTask();
    });
  }
}
