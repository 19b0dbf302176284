import type { Params } from "@quorvane/nm-db";

/** What a connection tells its logger. Parameters are the records' values: never the key of the file. */
export interface MapperEvents {
  /** Before each statement. */
  logQuery(sql: string, params: Params): void;
  logQueryError(error: Error & { readonly code?: string }, sql: string, params: Params): void;
  /** After a statement that took longer than the connection's limit. */
  logQuerySlow(timeMs: number, sql: string, params: Params): void;
  logSchemaBuild(message: string): void;
  logMigration(message: string): void;
  log(level: "info" | "warn" | "error", message: string): void;
}
