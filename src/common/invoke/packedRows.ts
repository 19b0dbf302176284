/** What all rows say alike, how all texts begin and go on, or one value a row. */
type Column =
  | readonly [same: unknown]
  | readonly [beginning: string, ends: readonly string[]]
  | readonly [null, readonly unknown[]];

/** Rows column by column: in a folder of 10,000 files most columns would say the same ten thousand times. */
type PackedRows = { readonly count: number; readonly columns: Readonly<Record<string, Column>> };

type Row = Readonly<Record<string, unknown>>;
type RowList = ReadonlyArray<object>;

/** The rows of an answer are the answer itself or its `fileList`. */
function changeRows<Rows, Changed>(answer: unknown, change: (rows: Rows) => Changed): unknown {
  const { fileList } = (answer ?? {}) as { readonly fileList?: Rows };
  if (fileList) return { ...(answer as object), fileList: change(fileList) };
  return answer ? change(answer as Rows) : answer;
}

export const packAnswer = (answer: unknown): unknown => changeRows(answer, packRows);
export const unpackAnswer = (answer: unknown): unknown => changeRows(answer, unpackRows);

function packRows(list: RowList): PackedRows {
  const rows = list.map((row) => ("toJSON" in row ? (row as { toJSON(): Row }).toJSON() : (row as Row)));
  const names = Object.keys(rows[0] ?? {});
  const columns = names.map((name) => [name, packColumn(rows.map((row) => row[name] ?? null))] as const);
  return { count: rows.length, columns: Object.fromEntries(columns) };
}

function packColumn(values: readonly unknown[]): Column {
  const [first] = values;
  if (values.every((value) => value === first)) return [first];
  if (!values.every((value) => typeof value === "string")) return [null, values];
  const beginning = values.reduce(commonBeginning);
  return [beginning, values.map((value) => value.slice(beginning.length))];
}

function commonBeginning(a: string, b: string): string {
  if (b.startsWith(a)) return a;
  let length = 0;
  while (length < a.length && a[length] === b[length]) length++;
  return a.slice(0, length);
}

function unpackRows({ count, columns }: PackedRows): Row[] {
  const entries = Object.entries(columns);
  // The order of the columns is kept, and copies of one record are made faster than records of their own.
  const common = Object.fromEntries(entries.map(([name, [same]]) => [name, same]));
  const others = entries.flatMap(([name, [beginning, values]]) => (values ? [{ name, beginning, values }] : []));
  return Array.from({ length: count }, (_, at) => {
    const row: Record<string, unknown> = { ...common };
    for (const { name, beginning, values } of others)
      row[name] = beginning === null ? values[at] : `${beginning as string}${values[at] as string}`;
    return row;
  });
}
