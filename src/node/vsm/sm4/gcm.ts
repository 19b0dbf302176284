/*
 * Encrypts or decrypts by adding an enciphered counter to the text, and computes a tag over the
 * added data, the cipher text and both lengths. Both directions run through one function and
 * differ only in which side is the cipher text. Decryption splits the tag off first and hands out
 * data only after the tags agree.
 */
import { _xor4, bitLength, bitSlice, clamp, concat, equal, type BitArray } from "@/node/vsm/sm4/bitArray";

/** Galois counter mode over a block cipher of 128 bits. For short messages: it multiplies bit by bit. */
export const name = "gcm";

type BlockCipher = { readonly doBlockCrypt: (block: BitArray) => BitArray };

const zero: BitArray = [0, 0, 0, 0];
/** Of the reduction. */
const constant = 0xe1000000;

export function encrypt(cipher: BlockCipher, plain: BitArray, iv: BitArray, added: BitArray = [], tagLength = 128) {
  return crypt(cipher, plain, iv, added, tagLength, true);
}

/** The tag stands at the end of the text. */
export function decrypt(cipher: BlockCipher, text: BitArray, iv: BitArray, added: BitArray = [], tagLength = 128): BitArray {
  // A text shorter than the tag gives 0: all of it is then taken for the tag, whose length
  // differs, so the check fails.
  const end = Math.max(0, bitLength(text) - tagLength);
  const { tag, data } = crypt(cipher, bitSlice(text, 0, end), iv, added, tagLength, false);
  if (!equal(tag, bitSlice(text, end))) throw new Error("gcm: tag doesn't match");
  return data;
}

function crypt(
  cipher: BlockCipher,
  input: BitArray,
  iv: BitArray,
  added: BitArray,
  tagLength: number,
  isEncrypting: boolean,
): { readonly tag: BitArray; readonly data: BitArray } {
  const key = cipher.doBlockCrypt(zero);
  // A vector of 96 bits is followed by a word of value 1; any other length is hashed together with
  // its length into a full block.
  const start = bitLength(iv) === 96 ? concat(iv, [1]) : hash(key, hash(key, zero, iv), [0, 0, ...lengthOf(iv)]);
  const output: number[] = [];
  // Counting works on a copy, as the tag needs the start value unchanged.
  const counter = [...start];
  for (let at = 0; at < input.length; at += 4) {
    // Only the last word counts, and it wraps from 0xffffffff to 0 without a carry. The first
    // block of text uses start + 1.
    counter[3] = ((counter[3] as number) + 1) | 0;
    output.push(..._xor4(input.slice(at, at + 4), cipher.doBlockCrypt(counter)));
  }
  // Each round yields four full words, so 40 bits of input give 128, cut back to 40 here.
  const data = clamp(output, bitLength(input));
  const sum = hash(key, hash(key, zero, added), isEncrypting ? data : input);
  const whole = hash(key, sum, [...lengthOf(added), ...lengthOf(input)]);
  return { tag: clamp(_xor4(whole, cipher.doBlockCrypt(start)), tagLength), data };
}

const lengthOf = (bits: BitArray): BitArray => [Math.floor(bitLength(bits) / 2 ** 32), bitLength(bits) | 0];

/** Goes on from `sum` with the blocks of `bits`, the last one filled up with zeros. */
function hash(key: BitArray, sum: BitArray, bits: BitArray): BitArray {
  let result = sum;
  for (let at = 0; at < bits.length; at += 4) result = multiply(_xor4(result, bits.slice(at, at + 4)), key);
  return result;
}

function multiply(one: BitArray, other: BitArray): BitArray {
  let product = zero;
  let [a, b, c, d] = other as [number, number, number, number];
  for (let bit = 0; bit < 128; bit++) {
    // Bits count from the upper end: bit 33 is in word 1, moved left by 1 to the sign position.
    if (((one[bit >> 5] as number) << (bit & 31)) & (1 << 31)) product = _xor4(product, [a, b, c, d]);
    const reduction = d & 1 ? constant : 0;
    // The right side is complete before anything is assigned, so each word receives the old lowest
    // bit of its neighbour.
    [a, b, c, d] = [(a >>> 1) ^ reduction, (a << 31) | (b >>> 1), (b << 31) | (c >>> 1), (c << 31) | (d >>> 1)];
  }
  return product;
}
