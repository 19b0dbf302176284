import { getMemoryInfo } from "@quorvane/win-lib";
import type { ProcessUse } from "@/common/process/memoryUsage";

/** What this process takes: for the shell and the local service. Pages ask the shell. */
export async function readOwnUse(): Promise<ProcessUse> {
  const { user, system } = process.cpuUsage();
  return { bytes: process.memoryUsage(), workingSetKib: await getMemoryInfo(), cpuMs: (user + system) / 1000 };
}
