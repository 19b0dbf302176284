import { SQLiteConnection } from "./SQLiteConnection";
import type { SQLiteOptions } from "./SQLiteOptions";

type Waiting = { readonly isWrite: boolean; readonly take: (connection: SQLiteConnection) => void };

/**
 * Lends connections. All writes go through the first one, so that none of them finds the file locked by another. Reads take
 * any, that one last, or a long read would keep the writes waiting. A further one is opened only when the others are at work,
 * so a quiet store costs one thread.
 */
export class SQLiteConnectionPool {
  private readonly connections: SQLiteConnection[] = [];
  private readonly lent = new Set<SQLiteConnection>();
  private waiting: Waiting[] = [];
  private closing?: Promise<void>;
  private onIdle?: () => void;

  constructor(private readonly options: SQLiteOptions) {}

  async use<Result>(isWrite: boolean, task: (connection: SQLiteConnection) => Promise<Result>): Promise<Result> {
    if (this.closing) throw new Error(`the store is closed: ${this.options.sqliteFilePath}`);
    const connection =
      this.lend(isWrite) ?? (await new Promise<SQLiteConnection>((take) => this.waiting.push({ isWrite, take })));
    try {
      return await task(connection);
    } finally {
      this.lent.delete(connection);
      this.serveWaiting();
    }
  }

  get isWriteAwaited(): boolean {
    return this.waiting.some(({ isWrite }) => isWrite);
  }

  /** What was asked before still runs; what comes later fails. */
  close(): Promise<void> {
    return (this.closing ??= this.closeAll());
  }

  private async closeAll(): Promise<void> {
    if (this.lent.size > 0) await new Promise<void>((resolve) => (this.onIdle = resolve));
    // Of two that close in the same moment each leaves the log to the other: to the next start it would look as if this one had been killed.
    const [first, ...others] = this.connections;
    await Promise.all(others.map((connection) => connection.close()));
    await first?.close();
  }

  private lend(isWrite: boolean): SQLiteConnection | undefined {
    const open = [...this.connections.keys()].reverse();
    const all = open.length < this.options.connectionPoolSize ? [...open, open.length] : open;
    for (const n of isWrite ? [0] : all) {
      let connection = this.connections[n];
      if (!connection || connection.isLost) this.connections[n] = connection = new SQLiteConnection(this.options);
      if (this.lent.has(connection)) continue;
      this.lent.add(connection);
      return connection;
    }
    return undefined;
  }

  private serveWaiting(): void {
    this.waiting = this.waiting.filter(({ isWrite, take }) => {
      const connection = this.lend(isWrite);
      if (connection) take(connection);
      return !connection;
    });
    if (this.lent.size === 0) this.onIdle?.();
  }
}
