import { createHash } from "node:crypto";

type Made = {
  readonly text: string;
  readonly by: string;
  /** How often the server may have it. */
  copies: number;
  /** Somebody who had it has saved a newer one or deleted it. */
  isGivenUp: boolean;
  /** Written into a file that may have been replaced or removed meanwhile: then only the private trash has it. */
  mayBeHidden: boolean;
};

export const digestOf = (text: string | Uint8Array): string => createHash("md5").update(text).digest("hex");

/** Everything that anybody has ever saved. No two are equal. */
export class Contents {
  private readonly made = new Map<string, Made>();
  /** What was in files before all was written. */
  private readonly halves = new Map<string, Made>();

  /** `name` tells them from those of other runs. */
  constructor(private readonly name: string) {}

  /** Of very different lengths, some in a row as long as the last one. */
  make(by: string): string {
    const count = this.made.size + 1;
    const text = `${String(count).padStart(4, "0")} by ${by} ${this.name}\n`.padEnd(count % 4 === 0 ? 40_000 : 40, ".");
    this.made.set(digestOf(text), { text, by, copies: 1, isGivenUp: false, mayBeHidden: false });
    return text;
  }

  giveUp(bytes: Uint8Array | { readonly md5: string }): void {
    const known = this.made.get("md5" in bytes ? bytes.md5 : digestOf(bytes));
    if (known) known.isGivenUp = true;
  }

  hide(text: string | Uint8Array): void {
    this.made.get(digestOf(text))!.mayBeHidden = true;
  }

  halve(bytes: Uint8Array, length: number): void {
    this.halves.set(digestOf(bytes.subarray(0, length)), this.made.get(digestOf(bytes))!);
  }

  copy(bytes: Uint8Array): void {
    const known = this.made.get(digestOf(bytes));
    if (known) known.copies++;
  }

  /** Not those of earlier rounds. */
  has(digest: string): boolean {
    return this.made.has(digest);
  }

  nameOf(digest: string): string {
    return this.made.get(digest)?.text.slice(0, 9).trim() ?? `unknown ${digest}`;
  }

  /** `served` are digests, as often as the server has them. What `isKept` need not go up. */
  check(served: readonly string[], isSomewhere: (digest: string) => boolean, isKept: (digest: string) => boolean): string[] {
    const faults: string[] = [];
    const counts = new Map<string, number>();
    for (const digest of served) counts.set(digest, (counts.get(digest) ?? 0) + 1);
    for (const [digest, { copies, isGivenUp, mayBeHidden }] of this.made) {
      const count = counts.get(digest) ?? 0;
      if (!isGivenUp && count === 0 && !isKept(digest)) {
        const isHidden = isSomewhere(digest);
        if (!isHidden || !mayBeHidden) faults.push(`${isHidden ? "hidden" : "lost"}: ${this.nameOf(digest)}`);
      }
      if (count > copies) faults.push(`doubled: ${this.nameOf(digest)} is on the server ${count} times`);
    }
    // A half may stay when the member has removed the file before the rest could go up.
    for (const digest of counts.keys())
      if (!this.made.has(digest) && !this.halves.get(digest)?.isGivenUp)
        faults.push(`damaged: the server has a content that nobody saved`);
    return faults;
  }
}
