export type SqlValue = string | number | bigint | boolean | Uint8Array | null;

/** One field a result column. A stored boolean reads back as 1 or 0. */
export type Row = Record<string, SqlValue>;

export type Params = ReadonlyArray<SqlValue | undefined>;

export type WriteResult = { readonly lastID: number; readonly changes: number };

/** What a connection and its thread say to each other. */
export type StatementRequest = {
  readonly id: number;
  readonly sql: string;
  readonly params?: Params;
  readonly firstOnly?: boolean;
  /** Instead of `params`: the statement runs once with each. */
  readonly paramLists?: readonly Params[];
  /** They are stored together, or none of them. */
  readonly isTransaction?: boolean;
};
export type StatementResult = WriteResult & { readonly rows: Row[]; readonly lastIDs?: readonly number[] };
export type StatementReply = { readonly id: number } & (
  | StatementResult
  | { readonly error: { readonly message: string; readonly code?: string } }
);
