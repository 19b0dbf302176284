import { readdir, readlink, realpath } from "node:fs/promises";
import { join, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const openFiles = async (pid: number): Promise<readonly string[]> => {
  const folder = `/proc/${pid}/fd`;
  const names = await readdir(folder).catch(() => []); // it is gone, or another user's
  return Promise.all(names.map((name) => readlink(join(folder, name)).catch(() => "")));
};

/** Whether the process has a file below the folder open. */
export async function lookup(pid: number, folder: string): Promise<boolean> {
  const top = (await realpath(folder).catch(() => folder)) + sep;
  return (await openFiles(pid)).some((file) => file.startsWith(top));
}

/** Ends the process by force, and waits until it has let go of the folder. */
export async function kill(pid: number, folder: string, timeoutMs: number): Promise<void> {
  process.kill(pid, "SIGKILL");
  for (const until = performance.now() + timeoutMs; await lookup(pid, folder); await wait(10))
    if (performance.now() > until) throw new Error("Kill process timeout");
}
