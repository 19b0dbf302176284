export type JsonToken = { readonly kind: "key" | "string" | "number" | "boolean" | "null" | "sign"; readonly text: string };

const tokens = /("(?:[^"\\]+|\\.)*")(?=(:)?)|(-?\d[\d.eE+-]*)|(true|false)|(null)|[^"\dtfn-]+/g;

/** The value as JSON, cut where its colour changes. */
export function jsonTokens(value: unknown): readonly JsonToken[] {
  const json = JSON.stringify(value, undefined, 4) ?? "";
  return [...json.matchAll(tokens)].map(([text, string, colon, number, boolean, nothing]) => {
    if (string) return { kind: colon ? "key" : "string", text };
    return { kind: number ? "number" : boolean ? "boolean" : nothing ? "null" : "sign", text };
  });
}
