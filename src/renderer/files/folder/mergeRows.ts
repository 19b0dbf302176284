import type { FileRow, RowStates } from "@/common/contract/fileRow";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { formatFile, type FormatOptions } from "@/renderer/items/formatFile";

/** The stored row that an item was made of. */
const sources = new WeakMap<UIFileItem, FileRow>();

const isEqual = (a: FileRow, b: FileRow): boolean => {
  const keys = Object.keys(a) as Array<keyof FileRow>;
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key]);
};

export function toItem(row: FileRow, options: FormatOptions): UIFileItem {
  const item = formatFile(row, options);
  sources.set(item, row);
  return item;
}

/** The item with what the page knows before the store does. It keeps that until the stored row is another one. */
export function changeItem(item: UIFileItem, change: Partial<UIFileItem>): UIFileItem {
  const changed = { ...item, ...change };
  const source = sources.get(item);
  if (source) sources.set(changed, source);
  return changed;
}

/** The item once its row has other states. All else that the page knows of it stays. */
export function changeStates(item: UIFileItem, { local_id: _same, ...states }: RowStates): UIFileItem {
  const changed = changeItem(item, states);
  const source = sources.get(item);
  if (source) sources.set(changed, { ...source, ...states });
  return changed;
}

/** Items for the rows, in their order; those whose row has not changed since are the same objects. */
export function mergeRows(known: readonly UIFileItem[], rows: readonly FileRow[], options: FormatOptions): readonly UIFileItem[] {
  const byKey = new Map(known.map((item) => [item.fileItemId, item]));
  const seen = new Set<FileRow["local_id"]>();
  const items = rows.flatMap((row) => {
    if (seen.has(row.local_id)) return [];
    seen.add(row.local_id);
    const item = byKey.get(row.local_id);
    const source = item && sources.get(item);
    return [item && source && isEqual(source, row) ? item : toItem(row, options)];
  });
  return items.length === known.length && items.every((item, index) => item === known[index]) ? known : items;
}
