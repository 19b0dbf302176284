import { isInteger, parse, stringify } from "lossless-json";

/** JSON as usual, except that an integer beyond a number's precision becomes a BigInt instead of a rounded number. */
export const bigIntSafeJsonParse = (text: string): unknown => parseExactly(text, BigInt);

/** The same with decimal text for long integers, so that the result can go on to pages as it is. */
export const parseWithTextIds = (text: string): unknown => parseExactly(text, String);

/** Writes a BigInt as its bare digits. */
export const bigIntSafeJsonStringify = (value: unknown): string => stringify(value) ?? "null";

/** An integer literal that a number may round: it has 17 digits or more, or 16 from 9 on. Within a text it does no harm. */
const longInteger = /(?:^|[:,[\s])-?(?:\d{17}|9\d{15})/;

/** The platform's own reader is several times faster, and exact while no integer is long. */
function parseExactly(text: string, readLong: (digits: string) => unknown): unknown {
  if (!longInteger.test(text)) return JSON.parse(text);
  const parseNumber = (digits: string): unknown => {
    const value = Number(digits);
    return Number.isSafeInteger(value) || !isInteger(digits) ? value : readLong(digits);
  };
  return parse(text, null, { parseNumber, onDuplicateKey: ({ newValue }) => newValue });
}
