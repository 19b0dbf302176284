import { SQLiteConnection } from "./SQLiteConnection";
import type { SQLiteOptions } from "./SQLiteOptions";

/** Lends a connection for each statement. It opens one only when all others are at work, so a quiet store costs one thread. */
export class SQLiteConnectionPool {
  private readonly connections = new Set<SQLiteConnection>();
  private readonly lent = new Set<SQLiteConnection>();
  private readonly waiting: Array<(connection: SQLiteConnection) => void> = [];

  constructor(private readonly options: SQLiteOptions) {}

  async use<Result>(task: (connection: SQLiteConnection) => Promise<Result>): Promise<Result> {
    const connection = this.lend() ?? (await new Promise<SQLiteConnection>((resolve) => this.waiting.push(resolve)));
    try {
      return await task(connection);
    } finally {
      this.free(connection);
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.connections].map((connection) => connection.close()));
  }

  /** The connection opened first comes first: most statements stay prepared in it. */
  private lend(): SQLiteConnection | undefined {
    for (const connection of this.connections) if (connection.isLost) this.connections.delete(connection);
    let connection = [...this.connections].find((candidate) => !this.lent.has(candidate));
    if (!connection && this.connections.size < this.options.connectionPoolSize) {
      connection = new SQLiteConnection(this.options);
      this.connections.add(connection);
    }
    if (connection) this.lent.add(connection);
    return connection;
  }

  private free(connection: SQLiteConnection): void {
    this.lent.delete(connection);
    const next = this.waiting.length > 0 ? this.lend() : undefined;
    if (next) this.waiting.shift()?.(next);
  }
}
