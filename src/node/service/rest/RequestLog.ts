import type { Logger } from "@/common/logsink";

const momentMs = 1_000;

/** Tells of answered requests. Of many like ones in a moment, such as those of small uploads, it sums up all but the first. */
export class RequestLog {
  private readonly recent = new Map<string, { count: number; slowestMs: number }>();

  constructor(private readonly log: Pick<Logger, "info">) {}

  note(request: string, costMs: number): void {
    const recent = this.recent.get(request);
    if (!recent) {
      this.log.info(`${request} ${costMs} ms`);
      this.recent.set(request, { count: 0, slowestMs: 0 });
      setTimeout(() => this.sumUp(request), momentMs).unref();
      return;
    }
    recent.count++;
    recent.slowestMs = Math.max(recent.slowestMs, costMs);
  }

  private sumUp(request: string): void {
    const { count, slowestMs } = this.recent.get(request)!;
    this.recent.delete(request);
    if (count > 0) this.log.info(`${request} ${count} more within ${momentMs} ms, each in at most ${slowestMs} ms`);
  }
}
