import { readFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

/** The command line of a running process, or the title that it has given itself; "" when there is none of that id. */
export const lookup = (pid: number): Promise<string> =>
  readFile(`/proc/${pid}/cmdline`, "utf8").then(
    (text) => text.replaceAll("\0", " ").trim(),
    () => "",
  );

/** Ends the process by force, and waits until it is gone. */
export async function kill(pid: number, timeoutMs = 30_000): Promise<void> {
  process.kill(pid, "SIGKILL");
  for (const until = performance.now() + timeoutMs; await lookup(pid); await wait(10))
    if (performance.now() > until) throw new Error("Kill process timeout");
}
