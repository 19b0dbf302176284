import { readFile } from "node:fs/promises";

/** In KiB: what a process holds in memory, and what of it no other process shares. */
type MemoryInfo = { readonly total: number; readonly private: number };

/** Zero on systems that don't tell it. */
export async function getMemoryInfo(): Promise<MemoryInfo> {
  if (process.platform !== "linux") return { total: 0, private: 0 };
  const status = await readFile("/proc/self/status", "utf8");
  const kibOf = (name: string): number => Number(new RegExp(`^${name}:\\s*(\\d+) kB$`, "m").exec(status)?.[1] ?? 0);
  return { total: kibOf("VmRSS"), private: kibOf("RssAnon") };
}
