import { isInteger, parse, stringify } from "lossless-json";
import { quoteLongValues } from "@/common/exactIntegers";

/** An integer literal that a number may round: from 17 digits on, or 16 that begin with 9. In a text it does no harm. */
const longInteger = /(?:^|[:,[\s])-?(?:\d{17}|9\d{15})/;

/** JSON as usual, except that an integer beyond a number's precision becomes a BigInt instead of a rounded number. */
export const bigIntSafeJsonParse = (json: string): unknown =>
  longInteger.test(json) ? parseExactly(json, BigInt) : JSON.parse(json);

/**
 * The same with decimal text in place of a BigInt, for replies: what is read so can go on to pages as it is. A list of
 * thousands of files takes a third of the time, since the platform's own reader does the work wherever it can.
 */
export function parseWithTextIds(json: string): unknown {
  const quoted = quoteLongValues(json);
  return longInteger.test(quoted) ? parseExactly(json, String) : JSON.parse(quoted);
}

/** Writes a BigInt as its bare digits. */
export const bigIntSafeJsonStringify = (value: unknown): string => stringify(value) ?? "null";

function parseExactly(json: string, readLong: (digits: string) => unknown): unknown {
  const parseNumber = (digits: string): unknown => {
    const value = Number(digits);
    return Number.isSafeInteger(value) || !isInteger(digits) ? value : readLong(digits);
  };
  return parse(json, null, { parseNumber, onDuplicateKey: ({ newValue }) => newValue });
}
