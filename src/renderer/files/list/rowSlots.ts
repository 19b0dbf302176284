import type { UIFileItem } from "@/common/contract/uiFileItem";

/** Which elements a file is drawn with, by `fileItemId`. */
export type RowSlots = ReadonlyMap<UIFileItem["fileItemId"], number>;

/**
 * A file keeps its elements while it is drawn, and whoever comes takes over those of one that has left: to make them anew
 * would cost a fast scroll most of its frames.
 */
export function assignSlots(files: readonly UIFileItem[], before: RowSlots = new Map()): RowSlots {
  const slots = new Map<UIFileItem["fileItemId"], number>();
  for (const { fileItemId } of files) {
    const slot = before.get(fileItemId);
    if (slot !== undefined) slots.set(fileItemId, slot);
  }
  const taken = new Set(slots.values());
  let next = 0;
  for (const { fileItemId } of files) {
    if (slots.has(fileItemId)) continue;
    while (taken.has(next)) next++;
    slots.set(fileItemId, next++);
  }
  return slots;
}
