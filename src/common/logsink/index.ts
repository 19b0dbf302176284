import { buildInfo, version } from "@/common/packageFacts";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import { substrLog } from "@/common/logsink/substrLog";
import { getProcessType } from "@/common/utils/ProcessUtils";

export type LevelName = "all" | "trace" | "debug" | "info" | "warn" | "error" | "fatal" | "mark" | "off";

/** A line as it travels between processes. */
export type LogLine = { readonly level: LevelName; readonly msg: readonly string[] };
export type LogSink = (line: LogLine) => void;

let sink: LogSink | undefined;
let prefix = "";

/** Modules log while they load, before their process has said where to. */
const early: Array<() => void> = [];
const mostEarly = 1000;

/** Once per process, after its kind is set: the shell writes to its files, every other process sends to the shell. */
export function setLogSink(next: LogSink, processId: number): void {
  prefix = `<Vaultry[${buildInfo.JOBNAME}]-[${version}] ${getProcessType()} ${processId}> `;
  sink = next;
  for (const deliverLate of early.splice(0)) deliverLate();
}

/** Parts are joined while secrets are looked for: "ticket:" and the ticket often are two of them. */
const joint = "\u0000";

function deliver(level: LevelName, parts: () => readonly string[]): void {
  if (sink) sink({ level, msg: hideSecrets(parts().join(joint)).split(joint) });
  else if (early.length < mostEarly) early.push(() => deliver(level, parts));
}

const asText = (value: unknown): string => (typeof value === "string" ? value : substrLog(value));

/** Writes parts that are texts already, with no prefix of ours: lines that another process has made. */
export function log(level: LevelName, ...parts: readonly string[]): void {
  deliver(level, () => parts);
}

/** Writes the lines of one source module. Texts are written whole, every other value as one short text. */
export class Logger {
  constructor(private readonly category = "") {}

  all = (...values: readonly unknown[]): void => this.write("all", values);
  trace = (...values: readonly unknown[]): void => this.write("trace", values);
  debug = (...values: readonly unknown[]): void => this.write("debug", values);
  info = (...values: readonly unknown[]): void => this.write("info", values);
  warn = (...values: readonly unknown[]): void => this.write("warn", values);
  error = (...values: readonly unknown[]): void => this.write("error", values);
  fatal = (...values: readonly unknown[]): void => this.write("fatal", values);
  mark = (...values: readonly unknown[]): void => this.write("mark", values);
  off = (...values: readonly unknown[]): void => this.write("off", values);

  private write(level: LevelName, values: readonly unknown[]): void {
    try {
      const texts = values.map(asText); // now: the line shows the values as they are at this moment
      deliver(level, () => [prefix, `[${this.category}]:`, ...texts]);
    } catch {
      // A value that can't be read, or a closed road to the shell, must not fail the caller.
    }
  }
}
