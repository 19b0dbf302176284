export type SqlValue = string | number | bigint | boolean | Uint8Array | null;

/** One field a result column. A stored boolean reads back as 1 or 0. */
export type Row = Record<string, SqlValue>;

export type WriteResult = { readonly lastID: number; readonly changes: number };

/** What a connection and its thread say to each other. */
export type StatementRequest = {
  readonly id: number;
  readonly sql: string;
  readonly params: ReadonlyArray<SqlValue | undefined>;
  readonly firstOnly: boolean;
};
export type StatementResult = WriteResult & { readonly rows: Row[] };
export type StatementReply = { readonly id: number } & (
  | StatementResult
  | { readonly error: { readonly message: string; readonly code?: string } }
);
