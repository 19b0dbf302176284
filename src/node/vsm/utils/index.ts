/** Between texts and the bytes that ciphers take. */
export const stringToByteArrayInUtf8 = (text: string): Uint8Array => new TextEncoder().encode(text);

/** -1 stands for no text. */
export const utf8ByteArrayToString = (bytes: Uint8Array | readonly number[] | -1): string =>
  bytes === -1 ? "" : new TextDecoder("utf-8", { ignoreBOM: true }).decode(Uint8Array.from(bytes));

/**
 * The Buffer is needed because toString of a plain Uint8Array ignores "base64" and lists decimal
 * numbers.
 */
export const byteArrayToBase64 = (bytes: Uint8Array): string => Buffer.from(bytes).toString("base64");
/**
 * Characters outside the alphabet are skipped, so malformed text gives fewer bytes instead of an
 * error.
 */
export const base64ToByteArray = (text: string): Uint8Array => Buffer.from(text, "base64");

/** A pair that is not hexadecimal gives 0. */
export function hexToByteArray(text: string): Uint8Array {
  if (typeof text !== "string") throw new TypeError("Expected input to be a string");
  if (text.length % 2 !== 0) throw new RangeError("Expected string to be an even number of characters");
  // "0a" is read as 0x0a, 10; "zz" becomes NaN, which a byte array stores as 0.
  return Uint8Array.from({ length: text.length / 2 }, (_, at) => Number(`0x${text.slice(at * 2, at * 2 + 2)}`));
}

export const byteArrayToHex = (bytes: Uint8Array | readonly number[]): string => Buffer.from(bytes).toString("hex");
/**
 * Hands back the same array, so a later change to it is seen on both sides.
 */
export const byteArrayToByteArray = (bytes: Uint8Array): Uint8Array => bytes;
