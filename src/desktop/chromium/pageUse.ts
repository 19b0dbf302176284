import { getMemoryInfo } from "@quorvane/win-lib";
import type { ProcessUse } from "@/common/process/memoryUsage";
import type { Target } from "@/desktop/chromium/devTools";

/**
 * What the process of a page takes. The browser doesn't say which process that is, but it tells the processor time of the
 * page and of each process: the one whose time is the nearest is the page's.
 */
export async function readPageUse(page: Target, browser: Target): Promise<ProcessUse> {
  await page.send("Performance.enable");
  const [{ metrics }, heap, { processInfo }] = await Promise.all([
    page.send("Performance.getMetrics"),
    page.send("Runtime.getHeapUsage"),
    browser.send("SystemInfo.getProcessInfo"),
  ]);
  await page.send("Performance.disable");

  const cpuSeconds = metrics.find(({ name }) => name === "ProcessTime")?.value ?? 0;
  const distance = ({ cpuTime }: { readonly cpuTime: number }): number => Math.abs(cpuTime - cpuSeconds);
  const [own] = processInfo.filter(({ type }) => type === "renderer").sort((a, b) => distance(a) - distance(b));
  const workingSetKib = own ? await getMemoryInfo(own.id) : { total: 0, private: 0 };
  return {
    bytes: {
      rss: workingSetKib.total * 1024,
      heapTotal: heap.totalSize,
      heapUsed: heap.usedSize,
      external: heap.embedderHeapUsedSize + heap.backingStorageSize,
    },
    workingSetKib,
    cpuMs: cpuSeconds * 1000,
  };
}
