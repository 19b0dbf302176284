import { bigIntSafeJsonStringify } from "@/common/bigIntSafeJson";

/** One that stands in the body as it is: megabytes are encoded piece by piece, or everything else would wait for them. */
export class EncodedValue {
  constructor(readonly text: string) {}
}

/** A request body as the drive service reads it: a list repeats its key, everything but texts and numbers is JSON text. */
export const encodeForm = (body: Readonly<Record<string, unknown>>): string =>
  Object.entries(body)
    .map(([key, value]) => (Array.isArray(value) ? value.map((item) => encodePair(key, item)).join("&") : encodePair(key, value)))
    .join("&");

function encodePair(key: string, value: unknown): string {
  if (value instanceof EncodedValue) return `${key}=${value.text}`;
  if (typeof value === "string") return `${key}=${encodeURIComponent(value)}`;
  if (typeof value === "number" || typeof value === "bigint" || typeof value === "boolean") return `${key}=${value}`;
  return `${key}=${encodeURIComponent(bigIntSafeJsonStringify(value))}`;
}
