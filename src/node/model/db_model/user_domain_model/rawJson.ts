import { Logger } from "@/common/logsink";
import type { RecordType } from "@/node/model/logic_model/record";

const log = new Logger("node/model/rawJson");

/** Reads the text of a raw JSON column. Old rows have it in quotation marks. */
export const parseRawJson = <Parsed>(type: RecordType<Parsed>, text: string): Parsed =>
  type.createFromBigIntSafeJsonObject(type.bigIntSafeJsonParse(text.replace(/^"/, "").replace(/"$/, "")));

/** Beside the rows and not in them: most rows of a long list are never asked. */
const parsedTexts = new WeakMap<object, Map<unknown, { readonly text: string; readonly parsed: unknown }>>();

/** The record that one raw JSON column of a row holds, or null. Each text is parsed once. */
export function readRawJson<Parsed>(row: object, member: string, type: RecordType<Parsed>, text: string): Parsed | null {
  if (text === "") return null;
  const known = parsedTexts.get(row) ?? new Map();
  parsedTexts.set(row, known);
  if (known.get(member)?.text !== text) known.set(member, { text, parsed: parseOrNull(row, member, type, text) });
  return known.get(member).parsed;
}

function parseOrNull<Parsed>(row: object, member: string, type: RecordType<Parsed>, text: string): Parsed | null {
  try {
    return parseRawJson(type, text);
  } catch (error) {
    log.error(`${row.constructor.name}, get ${member}() error: `, error);
    return null;
  }
}
