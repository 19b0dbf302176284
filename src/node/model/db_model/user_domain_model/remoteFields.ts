/** Copies what a server record has of a row's remote columns. Long integers of the record are texts; the row says which to keep so. */
export function fillRemoteFields<Remote extends object>(row: Remote, defaults: Remote, record: object): void {
  const values = record as Readonly<Record<string, unknown>>;
  const fields = row as Record<string, unknown>;
  for (const [name, initial] of Object.entries(defaults)) {
    const value = values[name] ?? undefined;
    if (value !== undefined) fields[name] = typeof initial === "number" ? Number(value) : value;
  }
}
