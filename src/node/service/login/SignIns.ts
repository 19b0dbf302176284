import type { SignIn } from "@/node/service/login/SignIn";
import { SignedOutError } from "@/node/service/login/SignedOutError";

type Work<Services> = { readonly signIn: SignIn; readonly services: Services };

/** Whoever is signed in at the moment, with the services that were built for it. */
export class SignIns<Services> {
  private current?: Work<Services>;
  private lastEnd: Promise<unknown> = Promise.resolve();

  /** Nobody keeps it: the next call may be another member's. */
  get now(): Work<Services> {
    if (!this.current) throw new SignedOutError();
    return this.current;
  }

  /** The session is complete. What the last member has left to do is done first. */
  async begin(signal: AbortSignal, build: () => Work<Services>): Promise<void> {
    await this.lastEnd;
    if (!signal.aborted) this.current ??= build();
  }

  end(): Promise<unknown> {
    const { current } = this;
    this.current = undefined;
    if (current) this.lastEnd = current.signIn.end();
    return this.lastEnd;
  }
}
