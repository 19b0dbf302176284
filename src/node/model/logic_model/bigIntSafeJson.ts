import { isInteger, parse, stringify } from "lossless-json";

/** JSON as usual, except that an integer beyond a number's precision becomes a BigInt instead of a rounded number. */
export const bigIntSafeJsonParse = (text: string): unknown =>
  parse(text, null, { parseNumber: toNumberOrBigInt, onDuplicateKey: ({ newValue }) => newValue });

/** Writes a BigInt as its bare digits. */
export const bigIntSafeJsonStringify = (value: unknown): string => stringify(value) ?? "null";

function toNumberOrBigInt(digits: string): number | bigint {
  const value = Number(digits);
  return Number.isSafeInteger(value) || !isInteger(digits) ? value : BigInt(digits);
}
