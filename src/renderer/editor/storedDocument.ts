/** How documents travel and are stored. Only this program reads `numToAttrib`, where the document itself lies. */
export type DocumentRecord = {
  /** What it says, without the rest. */
  readonly text: string;
  readonly attribs: string;
  readonly numToAttrib: ReadonlyArray<readonly [name: string, value: string]>;
};

export const endOfText = "\u000F\u0003";
export const emptyRecord: DocumentRecord = { text: `\n${endOfText}`, attribs: "+3", numToAttrib: [] };

export const isSameDocument = (one: Partial<DocumentRecord>, other: Partial<DocumentRecord>): boolean =>
  JSON.stringify([one.text, one.numToAttrib]) === JSON.stringify([other.text, other.numToAttrib]);

type Writing = Readonly<Record<"base" | "record", Partial<DocumentRecord>>>;

/**
 * Whether the server has another text by now than the one that this was made of: a colleague's. When it has this one already, only
 * the answer to an earlier try was lost.
 */
export const isOutdated = ({ base, record }: Writing, latest: Partial<DocumentRecord>): boolean =>
  !isSameDocument(latest, base) && !isSameDocument(latest, record);

/** Of a text that came from outside. Throws when it is no JSON of a record. */
export function parseRecord(json: string): DocumentRecord & { readonly summary: string } {
  const { text, attribs, numToAttrib, summary } = JSON.parse(json) as Partial<Record<keyof DocumentRecord | "summary", unknown>>;
  const asText = (value: unknown): string => (typeof value === "string" ? value : "");
  const pairs = Array.isArray(numToAttrib) ? numToAttrib.filter((pair): pair is readonly unknown[] => Array.isArray(pair)) : [];
  return {
    text: asText(text),
    attribs: asText(attribs),
    numToAttrib: pairs.map(([name, value]) => [asText(name), asText(value)] as const),
    summary: asText(summary),
  };
}
