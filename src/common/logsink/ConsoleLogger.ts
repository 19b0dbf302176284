import { LevelMethods, type LevelName } from "@/common/logsink/LevelMethods";

const minuteMs = 60_000;

/** For whoever sits at the terminal: nothing of it reaches the log. Standard output stays free for answers to other programs. */
export class ConsoleLogger extends LevelMethods {
  constructor(private readonly category = "") {
    super();
  }

  protected write(_level: LevelName, values: readonly unknown[]): void {
    const now = new Date();
    const local = new Date(now.getTime() - now.getTimezoneOffset() * minuteMs).toISOString();
    console.error(`<Vaultry ${process.pid}> ${local.slice(0, 23).replace("T", " ")} `, `[${this.category}]:`, ...values);
  }
}
