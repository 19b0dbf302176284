import { Logger } from "@/common/logsink";

type Task = () => unknown;

/** Runs a task once its key has been quiet for a while. */
export class DebounceQueue {
  private static readonly queues = new Map<string, DebounceQueue>();
  private readonly log = new Logger("DebounceQueue");
  private readonly timers = new Map<string, NodeJS.Timeout>();

  private constructor(
    private readonly name: string,
    private readonly intervalMs: number,
  ) {}

  /** One queue a name, for the life of the process; it keeps the interval it was first asked for with. */
  static getQueue(name: string, intervalMs: number): DebounceQueue {
    const queue = this.queues.get(name) ?? new DebounceQueue(name, intervalMs);
    this.queues.set(name, queue);
    return queue;
  }

  /**
   * Of a burst the first task runs, one interval after the last call; the others are dropped. A key whose task is running or
   * has failed is still taken: a further call runs that same task again.
   */
  addTask(key: string, task: Task): void {
    const timer = this.timers.get(key);
    if (timer) timer.refresh();
    else
      this.timers.set(
        key,
        setTimeout(() => void this.run(key, task), this.intervalMs),
      );
  }

  private async run(key: string, task: Task): Promise<void> {
    try {
      await task();
      this.timers.delete(key);
    } catch (error) {
      this.log.error(`${this.name}: the task of ${key} failed`, error);
    }
  }
}
