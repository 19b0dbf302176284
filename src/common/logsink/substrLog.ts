const longestText = 1024;
const cutMark = "[sub log...]";
const mostItems = 2;
const deepest = 4;

/**
 * One short line for any value, the same in Node and in pages: the inspector's notation without its blanks, four levels
 * deep, two items an array, long texts cut. What was met before in the same value shows as circular, so it always ends.
 */
export function substrLog(value: unknown): string {
  return render(value, deepest, new Set()).replace(/\s+/g, "");
}

function render(value: unknown, depth: number, met: Set<object>): string {
  if (typeof value === "string") return quote(cut(value));
  if (typeof value === "function") return quote("[Function]");
  if (typeof value === "bigint") return quote(String(value));
  if (typeof value !== "object" || value === null) return Object.is(value, -0) ? "-0" : String(value);
  if (depth < 0) return quote("[Object]");
  if (met.has(value)) return quote("[Circular]");
  if (ArrayBuffer.isView(value)) return quote(`[Buffer:${value.byteLength}]`);
  if (value instanceof Error) return quote(cut(`Error: ${value.message}`));
  if ("isLosslessNumber" in value) return quote((value as unknown as { value: string }).value);
  met.add(value);
  return Array.isArray(value) ? renderList(value, depth, met) : renderRecord(value, depth, met);
}

function renderList(list: readonly unknown[], depth: number, met: Set<object>): string {
  const items = list.slice(0, mostItems).map((item) => render(item, depth - 1, met));
  if (list.length > mostItems) items.push(quote(`[!!skip log:${list.length - mostItems}/${list.length}...]`));
  return `[${items.join(",")}]`;
}

function renderRecord(record: object, depth: number, met: Set<object>): string {
  const fields = Object.entries(record).map(([key, value]) => `${renderKey(key)}:${render(value, depth - 1, met)}`);
  return `{${fields.join(",")}}`;
}

const renderKey = (key: string): string => (/^[a-z_]\w*$/i.test(key) ? key : quote(key));

const cut = (text: string): string => (text.length > longestText ? text.slice(0, longestText - cutMark.length) + cutMark : text);

/** The first of the three quotation marks that the text does not hold; all three: single ones, escaped. */
function quote(text: string): string {
  const mark = !text.includes("'") ? "'" : !text.includes('"') ? '"' : !text.includes("`") && !text.includes("${") ? "`" : "'";
  const escaped = escapeCharacters(text);
  return mark + (mark === "'" ? escaped.replaceAll("'", "\\'") : escaped) + mark;
}

const named: Record<string, string> = { "\\": "\\\\", "\b": "\\b", "\t": "\\t", "\n": "\\n", "\f": "\\f", "\r": "\\r" };

export const escapeCharacters = (text: string): string => text.replace(/[\\\p{Cc}\p{Cs}]/gu, escapeCharacter);

function escapeCharacter(character: string): string {
  const code = character.charCodeAt(0).toString(16);
  return named[character] ?? (code.length > 2 ? `\\u${code}` : `\\x${code.toUpperCase().padStart(2, "0")}`);
}
