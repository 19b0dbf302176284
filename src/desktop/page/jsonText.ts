/**
 * Values between page and shell are JSON, with marks for what JSON lacks: bytes, `undefined` in a list (a left-out argument),
 * and things that stay on their side and are known by a number.
 */
const mark = "desktop:is";

export type Kept = { readonly kind: "window" | "function"; readonly id: number };
type Marked = { readonly [mark]: "bytes" | "undefined" | Kept["kind"]; readonly data?: string; readonly id?: number };

/** `keep` numbers a value that can't travel; nothing for all others. */
export function toText(value: unknown, keep: (value: unknown) => Kept | undefined = () => undefined): string {
  const text = JSON.stringify(value, function (this: unknown, name: string, plain: unknown) {
    const own = (this as Record<string, unknown>)[name]; // `plain` has been through toJSON
    if (own instanceof Uint8Array) return { [mark]: "bytes", data: base64(own) };
    if (own === undefined && Array.isArray(this)) return { [mark]: "undefined" };
    if (typeof own !== "object" && typeof own !== "function") return plain;
    const kept = keep(own);
    return kept ? { [mark]: kept.kind, id: kept.id } : plain;
  });
  return text ?? "null";
}

export function fromText(text: string, find: (kept: Kept) => unknown = () => undefined): unknown {
  if (!text.includes(mark)) return JSON.parse(text);
  return JSON.parse(text, (_name, value: unknown) => {
    if (typeof value !== "object" || value === null || !(mark in value)) return value;
    const { [mark]: kind, data = "", id = 0 } = value as Marked;
    if (kind === "bytes") return Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    return kind === "undefined" ? undefined : find({ kind, id });
  });
}

function base64(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let at = 0; at < bytes.length; at += 0x8000) parts.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
  return btoa(parts.join(""));
}
