/*
 * Adds facts about the machine and its system to each event, and ignores how sending ends.
 */
import { cpus, platform, release } from "node:os";
import type { LumiqEvent } from "../types/lumiqevent";

/** Sees every event on its way, and may add fields to it. */
export interface Interceptor {
  /**
   * Runs before the event is queued, so added fields go out with it.
   */
  onAddEvent(event: LumiqEvent): void;
  onSendSuccess(events: readonly LumiqEvent[]): void;
  onSendFail(events: readonly LumiqEvent[], error: unknown): void;
}

export class OSDetailInterceptor implements Interceptor {
  constructor(private readonly mac: string) {}

  onAddEvent(event: LumiqEvent): void {
    event.addParam("A3", this.mac);
    event.addParam("A9", platform());
    event.addParam("A10", release());
    // Counts logical processors: a core with two threads makes two.
    event.addParam("cpuCores", cpus().length);
  }

  onSendSuccess(): void {}
  onSendFail(): void {}
}
