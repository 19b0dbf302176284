import { fork, type ChildProcess } from "node:child_process";
import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import { Logger } from "@/common/logsink";

type Job = { readonly task: object; readonly resolve: (answer: never) => void; readonly reject: (error: Error) => void };

/** Worker processes that run one task each at a time. A burst of tasks starts them, and they end as the queue drains. */
export class ProcessPool {
  private readonly log = new Logger("ProcessPool");
  private readonly pendingTaskList: Job[] = [];
  private readonly running = new Map<ChildProcess, Job>();

  constructor(
    private readonly name: string,
    /** The worker's built program. */
    private readonly script: string,
    private readonly maxPoolSize: number,
  ) {}

  post<Answer>(task: object): Promise<Answer> {
    this.log.info(`[${this.name}] receive param `, task);
    return new Promise<Answer>((resolve, reject) => {
      this.pendingTaskList.push({ task, resolve, reject });
      if (this.running.size < this.maxPoolSize) this.startWorker();
      else
        this.log.info(`[${this.name}] All worker[${this.running.size}] is busy, pendingTaskList ${this.pendingTaskList.length}`);
    });
  }

  private startWorker(): void {
    const worker = fork(fileURLToPath(entryFile(this.script)), { stdio: ["ignore", "ignore", "inherit", "ipc"] });
    worker.on("message", (answer) => {
      this.running.get(worker)?.resolve(answer as never);
      this.runNext(worker);
    });
    worker.on("error", (error) => this.lose(worker, error.message));
    worker.on("exit", (code, signal) => this.lose(worker, signal ?? `code ${code}`));
    this.runNext(worker);
    this.log.info(`[${this.name}] Create a new worker ${this.running.size}`);
  }

  /** The oldest waiting task; a worker that finds none has done its work. */
  private runNext(worker: ChildProcess): void {
    const job = this.pendingTaskList.shift();
    if (job) {
      this.running.set(worker, job);
      worker.send(job.task);
    } else {
      this.running.delete(worker);
      worker.kill();
      this.log.info(`[${this.name}] Remove worker ${this.running.size}`);
    }
  }

  /** Its task may be what has killed it: that one fails, the others go on. */
  private lose(worker: ChildProcess, reason: string): void {
    const job = this.running.get(worker);
    if (!job) return;
    this.running.delete(worker);
    job.reject(new Error(`a worker of ${this.name} ended before its answer: ${reason}`));
    if (this.pendingTaskList.length > 0) this.startWorker();
  }
}
