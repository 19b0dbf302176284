import { buildInfo, version } from "@/common/packageFacts";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import { LevelMethods, type LevelName } from "@/common/logsink/LevelMethods";
import { substrLog } from "@/common/logsink/substrLog";
import { getProcessType } from "@/common/utils/ProcessUtils";

/** A line as it travels between processes. */
export type LogLine = { readonly level: LevelName; readonly msg: readonly string[] };
export type LogSink = (line: LogLine) => void;

/** The log files leave these out; they are dropped where they are made. */
const unwritten: ReadonlySet<LevelName> = new Set(["all", "trace", "debug"]);

let sink: LogSink | undefined;
let ownPrefix = "";

/** Modules log while they load, before their process has said where to. */
const early: Array<() => void> = [];
const mostEarly = 1000;

/** Once per process, after its kind is set: the shell writes to its files, every other process sends to the shell. */
export function setLogSink(next: LogSink, processId: number): void {
  ownPrefix = `<Vaultry[${buildInfo.JOBNAME}]-[${version}] ${getProcessType()} ${processId}> `;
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
  if (!unwritten.has(level)) deliver(level, () => parts);
}

/** The same for values that still have to become texts. */
export function logWithCut(level: LevelName, ...values: readonly unknown[]): void {
  log(level, ...values.map(asText));
}

/** Writes the lines of one source module. Texts are written whole, every other value as one short text. */
export class Logger extends LevelMethods {
  constructor(
    private readonly category = "",
    /** Known only once the process has said where its lines go. */
    private readonly prefix = (): string => ownPrefix,
  ) {
    super();
  }

  protected write(level: LevelName, values: readonly unknown[]): void {
    if (unwritten.has(level)) return;
    try {
      const texts = values.map(asText); // now: the line shows the values as they are at this moment
      deliver(level, () => [this.prefix(), `[${this.category}]:`, ...texts]);
    } catch {
      // A value that can't be read, or a closed road to the shell, must not fail the caller.
    }
  }
}
