import type { SeenRequest } from "./journal";

/** How a stand-in misbehaves. After a delay it answers as usual. */
export type Misdeed =
  /** Storage says a negative one as "User-ReturnCode", another in a reply of its own form. */
  | { readonly kind: "ret"; readonly ret: number }
  /** An HTTP status; on the Halyx link, the failure answer with this as its text. */
  | { readonly kind: "status"; readonly status: number }
  /** The drive server and Halyx answer with just this, whatever the request: an `err_code` in a good reply, half a reply, no JSON. */
  | { readonly kind: "text"; readonly text: string }
  /** On the Halyx link: the answer comes once more. */
  | { readonly kind: "twice" }
  /** Nothing is carried out. Of a download so many bytes arrive first. */
  | { readonly kind: "cut" | "silence"; readonly afterBytes?: number }
  /** The drive server and storage carry the request out and cut the connection in place of the answer. */
  | { readonly kind: "lost" }
  | { readonly kind: "delay"; readonly delayMs: number }
  /** The drive server carries the request out, and answers, only when its faults are lifted. */
  | { readonly kind: "hold" }
  /**
   * The member's sessions run out right before the request; on the Halyx link, the sign-in code it gives is stale; storage no longer
   * takes the key or cookie.
   */
  | { readonly kind: "runOut" }
  | StorageMisdeed;

/** What storage does besides. */
type StorageMisdeed =
  /** Takes or gives the first half of a block, and says so. */
  | { readonly kind: "half" }
  /** Takes the block, but wants to go on there. */
  | { readonly kind: "next"; readonly offset: number }
  /** Gives an error page of exactly the length that was asked for, with the status of a good reply when it has none. */
  | { readonly kind: "page"; readonly status?: number }
  /** Gives the bytes of that content instead, as a server that has not heard of the new version yet. */
  | { readonly kind: "stale"; readonly storeId: string };

export type Fault = {
  readonly peer: SeenRequest["peer"];
  /** "disk/home", "halyx_getVid"; every request when absent. */
  readonly name?: string;
  /** Of an address that several functions share, the one that it is aimed at. */
  readonly func?: number;
  /** Of storage: the SHA-1 of the plain file that it is aimed at. The others come and go as usual. */
  readonly sha?: string;
  /** The first request that it hits, counted from 1 since it was set: 2 fails the second page. */
  readonly nth?: number;
  /** How many requests it hits; when absent just that one with `nth`, else all until it is lifted. */
  readonly times?: number;
  readonly misdeed: Misdeed;
};

export class Faults {
  private readonly set: Array<{ readonly fault: Fault; met: number; left: number }> = [];
  private readonly held: Array<() => void> = [];

  add(fault: Fault): void {
    this.set.push({ fault, met: 0, left: fault.times ?? (fault.nth === undefined ? Infinity : 1) });
  }

  lift(): void {
    this.set.length = 0;
    for (const goOn of this.held.splice(0)) goOn();
  }

  /** Completes when they are lifted. */
  hold(): Promise<void> {
    return new Promise((resolve) => this.held.push(resolve));
  }

  /** Each has hit as many requests as it was to. */
  get areSpent(): boolean {
    return this.set.every(({ left }) => left === 0);
  }

  /** The misdeed due for a request; of several, the one set first. */
  take(peer: Fault["peer"], name: string, { func, sha }: Pick<Fault, "func" | "sha"> = {}): Misdeed | undefined {
    const isMeant = ({ fault }: { fault: Fault }): boolean =>
      fault.peer === peer && (fault.name ?? name) === name && (fault.func ?? func) === func && (fault.sha ?? sha) === sha;
    const aimed = this.set.filter(isMeant);
    for (const one of aimed) one.met++;
    const due = aimed.find(({ fault: { nth = 1 }, met, left }) => left > 0 && met >= nth);
    if (due) due.left--;
    return due?.fault.misdeed;
  }
}
