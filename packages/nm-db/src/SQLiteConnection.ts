import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { SQLiteConnectionOptions } from "./SQLiteOptions";
import type { Params, StatementReply, StatementRequest, StatementResult } from "./statement";

type Waiting = { readonly sql: string; resolve(result: StatementResult): void; reject(error: Error): void };

/** One open handle on a database file, in a thread of its own that keeps each statement prepared. */
export class SQLiteConnection {
  private readonly worker: Worker;
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;
  private lost?: Error;

  constructor(private readonly options: SQLiteConnectionOptions) {
    const { workerFile, sqliteFilePath, key } = options;
    this.worker = new Worker(workerFile, { workerData: { sqliteFilePath, key } });
    this.worker.unref();
    this.worker.on("message", (reply: StatementReply) => this.settle(reply));
    this.worker.on("error", (error) => this.lose(error));
    this.worker.on("exit", () => this.lose(new Error("the database connection is closed")));
  }

  get isLost(): boolean {
    return this.lost !== undefined;
  }

  /** Runs one statement; a failure carries SQLite's symbolic result code as `code`. */
  run(sql: string, params: Params = [], firstOnly = false): Promise<StatementResult> {
    return this.ask({ sql, params, firstOnly });
  }

  /**
   * Runs one writing statement for each list of parameters and gives the row ids. All travel to the thread together;
   * they are stored together only within a transaction, which they are themselves with `isTransaction`.
   */
  async runForEach(sql: string, paramLists: readonly Params[], isTransaction = false): Promise<readonly number[]> {
    return (await this.ask({ sql, paramLists, isTransaction })).lastIDs ?? [];
  }

  private ask(request: Omit<StatementRequest, "id">): Promise<StatementResult> {
    return new Promise((resolve, reject) => {
      if (this.lost) return reject(this.lost);
      const id = ++this.lastId;
      this.worker.postMessage({ id, ...request } satisfies StatementRequest); // fails for what can't be sent, such as a function
      this.waiting.set(id, { sql: request.sql, resolve, reject });
      this.worker.ref(); // a process must not end between a statement and its answer
    });
  }

  /** After the statements that it was given before. */
  async close(): Promise<void> {
    if (this.lost) return;
    this.worker.ref();
    this.worker.postMessage("close");
    await once(this.worker, "exit").catch(() => {}); // a thread that fails over it has ended too, and what was committed stays
  }

  private settle(reply: StatementReply): void {
    const call = this.waiting.get(reply.id);
    this.waiting.delete(reply.id);
    if (this.waiting.size === 0) this.worker.unref();
    if (!call) return;
    if (!("error" in reply)) return call.resolve(reply);
    const error = Object.assign(new Error(reply.error.message), { code: reply.error.code });
    this.options.onSqlError(error, call.sql);
    call.reject(error);
  }

  private lose(error: Error): void {
    this.lost ??= error;
    for (const call of this.waiting.values()) call.reject(this.lost);
    this.waiting.clear();
  }
}
