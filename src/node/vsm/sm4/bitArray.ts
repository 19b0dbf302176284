/**
 * Bits from the most significant end on, in words of 32. A last word that is not full has its count of bits above its data, as so many
 * times 2^40; bit operations see only the data.
 */
export type BitArray = readonly number[];

const mark = 2 ** 40;

/** `word` holds the bits at its upper end. */
const cut = (bits: number, word: number): number => (bits === 32 ? word | 0 : ((word & (-1 << (32 - bits))) >>> 0) + bits * mark);

/** A word of the lowest so many bits of `word`. */
export const partial = (bits: number, word: number): number => cut(bits, word << (32 - bits));
const getPartial = (word: number): number => Math.round(word / mark) || 32;

export const bitLength = (bits: BitArray): number =>
  bits.length === 0 ? 0 : (bits.length - 1) * 32 + getPartial(bits.at(-1) as number);

/** So many bits, 32 at most, as a number. */
function extract(bits: BitArray, start: number, count: number): number {
  const [at, shift] = [Math.floor(start / 32), start % 32];
  const next = shift === 0 ? 0 : (bits[at + 1] ?? 0) >>> (32 - shift);
  return (((bits[at] ?? 0) << shift) | next) >>> (32 - count);
}

export function bitSlice(bits: BitArray, from: number, to = bitLength(bits)): BitArray {
  const length = Math.max(0, Math.ceil((to - from) / 32));
  return Array.from({ length }, (_, word) => {
    const start = from + word * 32;
    const count = Math.min(32, to - start);
    return partial(count, extract(bits, start, count));
  });
}

export function clamp(bits: BitArray, length: number): BitArray {
  return bitLength(bits) <= length ? bits : bitSlice(bits, 0, length);
}

/** Moves the bits behind the first `shift` ones, which are those at the upper end of `carry`. */
function _shiftRight(bits: BitArray, shift: number, carry: number): BitArray {
  const words: number[] = [];
  let rest = carry;
  for (const word of bits) {
    words.push(rest | (word >>> shift));
    rest = word << (32 - shift);
  }
  const length = bitLength(bits) + shift;
  return clamp([...words, rest], length);
}

export function concat(one: BitArray, other: BitArray): BitArray {
  const last = one.at(-1);
  if (last === undefined || getPartial(last) === 32 || other.length === 0) return [...one, ...other];
  return [...one.slice(0, -1), ..._shiftRight(other, getPartial(last), last | 0)];
}

/** Looks at every word, whatever the first difference: time tells nothing. */
export function equal(one: BitArray, other: BitArray): boolean {
  if (bitLength(one) !== bitLength(other)) return false;
  return one.reduce((difference, word, at) => difference | (word ^ (other[at] as number)), 0) === 0;
}

export const _xor4 = (one: BitArray, other: BitArray): BitArray => [0, 1, 2, 3].map((at) => (one[at] ?? 0) ^ (other[at] ?? 0));

export function bytesToBits(bytes: Uint8Array): BitArray {
  const padded = Buffer.concat([bytes, Buffer.alloc(3)]);
  const words = Array.from({ length: Math.ceil(bytes.length / 4) }, (_, at) => padded.readInt32BE(at * 4));
  return clamp(words, bytes.length * 8);
}

export function bytesFromBits(bits: BitArray): Uint8Array {
  return Uint8Array.from({ length: bitLength(bits) / 8 }, (_, at) => extract(bits, at * 8, 8));
}

/** Turns round the bytes of every word, in place. */
export function byteswapM(words: number[]): number[] {
  for (const [at, word] of words.entries())
    words[at] = (word >>> 24) | ((word >>> 8) & 0xff00) | ((word & 0xff00) << 8) | (word << 24);
  return words;
}
