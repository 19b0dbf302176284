import { Logger } from "@/common/logsink";

type Split = { readonly name: string; readonly at: number };

/** Takes the times of an operation's steps and writes them as one table at its end. */
export class TimingLogger {
  private static readonly log = new Logger("TimingLogger");
  private readonly startedAt = performance.now();
  private readonly splits: Split[] = [];

  constructor(private readonly label: string) {}

  addSplit(name: string): void {
    this.splits.push({ name, at: performance.now() });
  }

  addSplitWithLog(name: string, logger: Logger): void {
    this.addSplit(name);
    logger.info(name);
  }

  /** Answers the whole time in milliseconds. */
  dumpToLog(intoLog = true): number {
    const total = performance.now() - this.startedAt;
    const lines = this.splits.map(({ name, at }, index) => {
      const cost = at - (this.splits[index - 1]?.at ?? this.startedAt);
      const share = `${((cost / total) * 100).toFixed(2)}%`;
      return `${this.label}  ${cost.toFixed(2).padStart(8)}ms \t${share.padStart(6)} ${name} \n`;
    });
    const text = `\n${this.label} start \n${lines.join("")}${this.label} end, totaly cost ${total}ms`;
    if (intoLog) TimingLogger.log.info(text);
    else console.log(text);
    return total;
  }
}
