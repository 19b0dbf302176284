import type { Logger } from "@/common/logsink";

type Clock = { now(): number };
/** Whether a step's cost counts from the start or from the step before. */
export type TimeMode = "timeline" | "split";

type Step = { readonly step: string; readonly at: number; readonly cost: number };

/** Logs each step of an operation as it happens, and all of them at the end. */
export class AssertTime {
  private readonly startedAt: number;
  private readonly steps: Step[] = [];

  constructor(
    private readonly logger: Logger,
    private readonly clock: Clock,
    private readonly title: string,
    private readonly mode: TimeMode = "timeline",
  ) {
    this.startedAt = clock.now();
  }

  time(step: string): void {
    const at = this.clock.now();
    const cost = at - (this.mode === "timeline" ? this.startedAt : (this.steps.at(-1)?.at ?? this.startedAt));
    this.steps.push({ step, at, cost });
    this.logger.info(`AssertTime[${this.title}-${step}]: `, cost, "ms");
  }

  timeEnd(): void {
    const total = (this.steps.at(-1)?.at ?? this.clock.now()) - this.startedAt;
    const lines = this.steps.map(
      ({ step, cost }) => `${step} cost time: ${cost}ms, cost percent: ${((cost / total) * 100).toFixed(2)} %`,
    );
    const text = [
      "",
      `┏ AssertTime ${"-".repeat(19)}`,
      `${this.title} total cost time: ${total}ms`,
      ...lines,
      `┗ ${"-".repeat(28)}`,
      "",
    ];
    this.logger.info(text.join("\n"));
  }
}
