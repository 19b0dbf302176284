/** An error as it crosses a process channel: there an `Error` itself would arrive as an empty record. */
export type ErrorRecord = {
  readonly message: string;
  readonly name?: string;
  readonly ret?: number;
  readonly code?: number | string;
  /** The member has changed their mind: nothing has failed. */
  readonly __CANCEL__?: boolean;
};

export function toErrorRecord(error: unknown): ErrorRecord {
  if (typeof error !== "object" || error === null) return { message: String(error) };
  const { message, name, ret, code, __CANCEL__ } = error as Partial<ErrorRecord>;
  return { message: String(message ?? "unknown failure"), name, ret, code, __CANCEL__ };
}

/** The error again, with its `ret`; any other value is what the other side failed with, and stays as it is. */
export function fromErrorRecord(value: unknown): unknown {
  if (typeof value !== "object" || value === null || !("message" in value)) return value;
  return Object.assign(new Error(String(value.message)), value);
}
