import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { Power } from "@/desktop/types";

type PowerEvent = "suspend" | "resume" | "lock" | "unlock";

/** What `gdbus monitor` prints for the signals of the login service. */
const signals: ReadonlyArray<readonly [RegExp, PowerEvent]> = [
  [/\.Manager\.PrepareForSleep \(true,\)/, "suspend"],
  [/\.Manager\.PrepareForSleep \(false,\)/, "resume"],
  [/\.Session\.Lock \(\)/, "lock"],
  [/\.Session\.Unlock \(\)/, "unlock"],
];

export class PowerSignals implements Power {
  private readonly events = new Events<Record<PowerEvent, () => void>>();

  on(name: PowerEvent, handler: () => void): Undo {
    return this.events.on(name, handler);
  }

  emit(name: PowerEvent): void {
    this.events.emit(name);
  }

  /** Listens to the system. Where there is no such service, nothing is ever reported. */
  watch(): Undo {
    const monitor = ["gdbus", "monitor", "--system", "--dest", "org.freedesktop.login1"];
    // It would notice our death only at the next signal.
    const child = spawn("setpriv", ["--pdeathsig", "TERM", ...monitor], { stdio: ["ignore", "pipe", "ignore"] });
    child.on("error", () => {}); // not installed
    createInterface({ input: child.stdout }).on("line", (line) => this.read(line));
    return () => child.kill();
  }

  read(line: string): void {
    const signal = signals.find(([pattern]) => pattern.test(line));
    if (signal) this.emit(signal[1]);
  }
}
