import { createHash } from "node:crypto";

/** Numbers that look random and are the same for the same seed. */
export class Random {
  private readonly state: Uint32Array;

  constructor(seed: string) {
    const digest = createHash("sha256").update(seed).digest();
    this.state = Uint32Array.from([0, 4, 8, 12], (at) => digest.readUInt32LE(at));
  }

  /** From 0 up to, never reaching, 1. */
  next(): number {
    const state = this.state as unknown as [number, number, number, number];
    const sum = (state[0] + state[1] + state[3]) >>> 0;
    state[3] += 1;
    state[0] = state[1] ^ (state[1] >>> 9);
    state[1] = state[2] + (state[2] << 3);
    state[2] = ((state[2] << 21) | (state[2] >>> 11)) + sum;
    return sum / 2 ** 32;
  }

  /** A whole number from `least` to `most`, both included. */
  between(least: number, most: number): number {
    return least + Math.floor(this.next() * (most - least + 1));
  }

  chance(share: number): boolean {
    return this.next() < share;
  }

  pick<T>(list: readonly T[]): T {
    return list[this.between(0, list.length - 1)] as T;
  }

  /** Different ones, at most as many as there are. */
  pickSome<T>(list: readonly T[], count: number): T[] {
    const left = [...list];
    return Array.from({ length: Math.min(count, left.length) }, () => left.splice(this.between(0, left.length - 1), 1)[0] as T);
  }

  /** An id of 19 digits: well beyond 2^53, below 2^63. */
  id(): bigint {
    return (
      10n ** 18n * BigInt(this.between(1, 8)) +
      BigInt(this.between(0, 999_999_999)) * 10n ** 9n +
      BigInt(this.between(1, 999_999_999))
    );
  }
}
