import { readFile } from "node:fs/promises";

/** In KiB: what a process holds in memory, and what of it no other process shares. */
type MemoryInfo = { readonly total: number; readonly private: number };

/** Zero on systems that don't tell it of every process. */
export async function getMemoryInfo(processId: number = process.pid): Promise<MemoryInfo> {
  if (process.platform !== "linux") return { total: 0, private: 0 };
  const status = await readFile(`/proc/${processId}/status`, "utf8");
  const kibOf = (name: string): number => Number(new RegExp(`^${name}:\\s*(\\d+) kB$`, "m").exec(status)?.[1] ?? 0);
  return { total: kibOf("VmRSS"), private: kibOf("RssAnon") };
}
