import { bigIntSafeJsonStringify } from "@/node/model/logic_model/bigIntSafeJson";

/** A request body as the drive service reads it: a list repeats its key, everything but texts and numbers is JSON text. */
export const encodeForm = (body: Readonly<Record<string, unknown>>): string =>
  Object.entries(body)
    .map(([key, value]) => (Array.isArray(value) ? value : [value]).map((item) => encodePair(key, item)).join("&"))
    .join("&");

const encodePair = (key: string, value: unknown): string =>
  `${key}=${encodeURIComponent(typeof value === "string" || typeof value === "number" ? value : bigIntSafeJsonStringify(value))}`;
