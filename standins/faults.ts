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
  /** How many requests it hits; all until it is lifted when absent. */
  readonly times?: number;
  readonly misdeed: Misdeed;
};

export class Faults {
  private readonly set: Array<{ readonly fault: Fault; left: number }> = [];

  add(fault: Fault): void {
    this.set.push({ fault, left: fault.times ?? Infinity });
  }

  lift(): void {
    this.set.length = 0;
  }

  /** Each has hit as many requests as it was to. */
  get areSpent(): boolean {
    return this.set.every(({ left }) => left === 0);
  }

  /** The misdeed due for a request; of several, the one set first. */
  take(peer: Fault["peer"], name: string): Misdeed | undefined {
    const due = this.set.find(({ fault, left }) => left > 0 && fault.peer === peer && (fault.name ?? name) === name);
    if (due) due.left--;
    return due?.fault.misdeed;
  }
}
