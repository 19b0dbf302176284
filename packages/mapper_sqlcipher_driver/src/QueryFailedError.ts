import type { Params } from "@quorvane/nm-db";

export class QueryFailedError extends Error {
  override readonly name = "QueryFailedError";
  /** SQLite's name for what went wrong, as "SQLITE_CORRUPT". */
  readonly code?: string;

  constructor(
    readonly driverError: Error & { readonly code?: string },
    readonly sql: string,
    readonly params: Params,
  ) {
    super(driverError.message, { cause: driverError });
    this.code = driverError.code;
  }
}
