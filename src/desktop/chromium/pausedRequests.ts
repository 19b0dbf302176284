import type { Protocol } from "devtools-protocol";
import type { Target } from "@/desktop/chromium/devTools";

export type PausedRequest = Protocol.Fetch.RequestPausedEvent;

/** Why requests of a target pass through the shell, and what it does with them. */
export type PauseRule = {
  /** None where the rule does not concern the target. */
  patterns(target: Target): readonly Protocol.Fetch.RequestPattern[];
  /** False leaves the request to the next rule, and in the end to the network. */
  handle(target: Target, request: PausedRequest): Promise<boolean>;
};

/** Dedicated workers can't be paused: their requests show on the page. */
const pausedTypes = new Set(["page", "iframe", "service_worker", "shared_worker"]);

/**
 * The one place that switches the pausing of requests on and off: a target has a single list of patterns, and a second one
 * replaces the first. Where no rule applies nothing is paused, since each pause costs some milliseconds.
 */
export class PausedRequests {
  private readonly targets = new Map<Target, string>();

  constructor(
    private readonly rules: readonly PauseRule[],
    private readonly reportFault: (error: unknown) => void,
  ) {}

  /** For a target that has not run yet. */
  prepare(target: Target): Array<Promise<unknown>> {
    if (!pausedTypes.has(target.info.type)) return [];
    this.targets.set(target, "");
    target.onDetached(() => this.targets.delete(target));
    target.on("Fetch.requestPaused", (request) => void this.handle(target, request));
    return [this.update(target)];
  }

  /** For the anchor, whose login at the relay has needs of its own. */
  forget(target: Target): void {
    this.targets.delete(target);
  }

  /** After a rule has changed what it concerns. */
  async updateAll(): Promise<void> {
    await Promise.all([...this.targets.keys()].map((target) => this.update(target)));
  }

  async update(target: Target): Promise<void> {
    const patterns = this.rules.flatMap((rule) => rule.patterns(target));
    const text = patterns.length > 0 ? JSON.stringify(patterns) : "";
    if (text === this.targets.get(target)) return;
    this.targets.set(target, text);
    try {
      await (text ? target.send("Fetch.enable", { patterns }) : target.send("Fetch.disable"));
    } catch (error) {
      if (!target.isDetached()) throw error;
    }
  }

  private async handle(target: Target, request: PausedRequest): Promise<void> {
    if (!this.targets.has(target)) return;
    const { requestId } = request;
    try {
      for (const rule of this.rules) if (await rule.handle(target, request)) return;
      await target.send("Fetch.continueRequest", { requestId });
    } catch (error) {
      if (target.isDetached() || /Invalid InterceptionId/.test(String(error))) return; // the page no longer waits
      this.reportFault(error);
      target.send("Fetch.failRequest", { requestId, errorReason: "Failed" }).catch(() => {}); // it has ended meanwhile
    }
  }
}
