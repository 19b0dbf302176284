import { Logger } from "@/common/logsink";

type Task = () => unknown;

type Entry = {
  readonly task: Task;
  timer?: NodeJS.Timeout;
  /** When the first call came that no run has followed yet. */
  waitsSince?: number;
};

/** Runs a task once its key has been quiet for a while. */
export class DebounceQueue {
  private static readonly queues = new Map<string, DebounceQueue>();
  private readonly log = new Logger("DebounceQueue");
  private readonly entries = new Map<string, Entry>();

  private constructor(
    private readonly name: string,
    private readonly intervalMs: number,
    private readonly longestWaitMs: number,
  ) {}

  /**
   * One queue a name, for the life of the process; it keeps the times it was first asked for with. A key that is never quiet
   * has its task run after the longest wait.
   */
  static getQueue(name: string, intervalMs: number, longestWaitMs = Infinity): DebounceQueue {
    const queue = this.queues.get(name) ?? new DebounceQueue(name, intervalMs, longestWaitMs);
    this.queues.set(name, queue);
    return queue;
  }

  /**
   * Of a burst the first task runs, one interval after the last call; the others are dropped. A key whose task is running or
   * has failed is still taken: a further call runs that same task again.
   */
  addTask(key: string, task: Task): void {
    const entry = this.entries.get(key) ?? { task };
    this.entries.set(key, entry);
    const now = performance.now();
    entry.waitsSince ??= now;
    const leftMs = entry.waitsSince + this.longestWaitMs - now;
    clearTimeout(entry.timer);
    entry.timer = setTimeout(() => void this.run(key, entry), Math.min(this.intervalMs, leftMs));
  }

  private async run(key: string, entry: Entry): Promise<void> {
    entry.waitsSince = undefined;
    try {
      await entry.task();
      if (entry.waitsSince === undefined) this.entries.delete(key);
    } catch (error) {
      this.log.error(`${this.name}: the task of ${key} failed`, error);
    }
  }
}
