import type { SqlValue } from "@quorvane/nm-db";
import type { Column } from "./entity";

/** What the file keeps of a record's value. */
export function toStored({ type }: Column, value: unknown): SqlValue {
  if (value === undefined || value === null) return null;
  if (type === "boolean") return value ? 1 : 0;
  if (type === "datetime") return (value as Date).toISOString();
  if (type === "list") return (value as readonly unknown[]).join(",");
  if (type === "json") return JSON.stringify(value);
  return value as SqlValue;
}

export function fromStored({ type }: Column, value: SqlValue): unknown {
  if (value === null) return null;
  if (type === "boolean") return value !== 0;
  if (type === "datetime") return new Date(String(value));
  if (type === "list") return value === "" ? [] : String(value).split(",");
  if (type === "json") return JSON.parse(String(value));
  return value;
}
