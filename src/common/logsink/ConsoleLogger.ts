import { localTime } from "@/common/localTime";
import { LevelMethods, type LevelName } from "@/common/logsink/LevelMethods";

/** For whoever sits at the terminal: nothing of it reaches the log. Standard output stays free for answers to other programs. */
export class ConsoleLogger extends LevelMethods {
  constructor(private readonly category = "") {
    super();
  }

  protected write(_level: LevelName, values: readonly unknown[]): void {
    const time = localTime(new Date()).replace("T", " ");
    console.error(`<Vaultry ${process.pid}> ${time} `, `[${this.category}]:`, ...values);
  }
}
