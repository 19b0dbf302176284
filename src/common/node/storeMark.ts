import { writeFileSync } from "node:fs";

/** Lies beside a store that can't be relied on: whoever opens it next sets it aside and begins a new one. */
export const storeMark = (file: string): string => `${file}.unreadable`;

export function markStore(file: string): void {
  writeFileSync(storeMark(file), "");
}
