export type SQLiteConnectionOptions = {
  readonly sqliteFilePath: string;
  /** The file is enciphered with it, in the form of SQLCipher 4; without one it is a plain file. */
  readonly key?: string;
  /** The built program of a connection's thread, `sqliteWorker`. */
  readonly workerFile: URL;
  /** Told of every failed statement, before its caller is. Parameters stay out of it: they may be secrets. */
  readonly onSqlError: (error: Error & { readonly code?: string }, sql: string) => void;
};

export type SQLiteOptions = SQLiteConnectionOptions & {
  /** The most connections, each with its thread, that are opened to the file. */
  readonly connectionPoolSize: number;
  readonly log: SQLiteLog;
};

type SQLiteLog = Readonly<Record<"info" | "warn" | "error", (...values: unknown[]) => void>>;
