import type { SeenRequest } from "./journal";

/** How a stand-in misbehaves. After a delay it answers as usual. */
export type Misdeed =
  | { readonly kind: "ret"; readonly ret: number }
  /** An HTTP status; on the Halyx link, the failure answer with this as its text. */
  | { readonly kind: "status"; readonly status: number }
  /** The drive server answers with just this, whatever the request: an `err_code` in a good reply, half a reply, no JSON. */
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "cut" }
  | { readonly kind: "silence" }
  | { readonly kind: "delay"; readonly delayMs: number }
  /** The member's sessions run out right before the request; on the Halyx link, the sign-in code it gives is stale. */
  | { readonly kind: "runOut" };

export type Fault = {
  readonly peer: SeenRequest["peer"];
  /** "disk/home", "halyx_getVid"; every request when absent. */
  readonly name?: string;
  /** Of an address that several functions share, the one that it is aimed at. */
  readonly func?: number;
  /** The first request that it hits, counted from 1 since it was set: 2 fails the second page. */
  readonly nth?: number;
  /** How many requests it hits; when absent just that one with `nth`, else all until it is lifted. */
  readonly times?: number;
  readonly misdeed: Misdeed;
};

export class Faults {
  private readonly set: Array<{ readonly fault: Fault; met: number; left: number }> = [];

  add(fault: Fault): void {
    this.set.push({ fault, met: 0, left: fault.times ?? (fault.nth === undefined ? Infinity : 1) });
  }

  lift(): void {
    this.set.length = 0;
  }

  /** Each has hit as many requests as it was to. */
  get areSpent(): boolean {
    return this.set.every(({ left }) => left === 0);
  }

  /** The misdeed due for a request; of several, the one set first. */
  take(peer: Fault["peer"], name: string, func?: number): Misdeed | undefined {
    const isMeant = ({ fault }: { fault: Fault }): boolean =>
      fault.peer === peer && (fault.name ?? name) === name && (fault.func ?? func) === func;
    const aimed = this.set.filter(isMeant);
    for (const one of aimed) one.met++;
    const due = aimed.find(({ fault: { nth = 1 }, met, left }) => left > 0 && met >= nth);
    if (due) due.left--;
    return due?.fault.misdeed;
  }
}
