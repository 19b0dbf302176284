import { getMemoryInfo } from "@quorvane/win-lib";
import type { ProcessUse } from "@/common/process/memoryUsage";
import type { Target } from "@/desktop/chromium/devTools";

/** What the process of a page takes. Fails where that process can't be told: the figures of another one would be worse than none. */
export async function readPageUse(page: Target, browser: Target): Promise<ProcessUse> {
  const processId = await findProcess(page);
  const [heap, { processInfo }, workingSetKib] = await Promise.all([
    page.send("Runtime.getHeapUsage"),
    browser.send("SystemInfo.getProcessInfo"),
    getMemoryInfo(processId),
  ]);
  const own = processInfo.find(({ id }) => id === processId);
  if (!own) throw new Error("the page's process has ended");
  return {
    bytes: {
      rss: workingSetKib.total * 1024,
      heapTotal: heap.totalSize,
      heapUsed: heap.usedSize,
      external: heap.embedderHeapUsedSize + heap.backingStorageSize,
    },
    workingSetKib,
    cpuMs: own.cpuTime * 1000,
  };
}

type FirstLine = {
  readonly name: string;
  readonly args: { readonly data?: { readonly frames?: readonly { processId?: number }[] } };
};

/** The browser names a page's process only at the head of a recording of what the page does, so one is begun and ended at once. */
async function findProcess(page: Target): Promise<number> {
  let processId: number | undefined;
  const undos = [
    page.on("Tracing.dataCollected", ({ value }) => {
      const first = (value as FirstLine[]).find(({ name }) => name === "TracingStartedInBrowser");
      processId ??= first?.args.data?.frames?.[0]?.processId;
    }),
  ];
  try {
    const traceConfig = { includedCategories: ["disabled-by-default-devtools.timeline"] };
    await page.send("Tracing.start", { transferMode: "ReportEvents", traceConfig });
    const ended = new Promise<void>((resolve) => {
      undos.push(
        page.once("Tracing.tracingComplete", () => resolve()),
        page.onDetached(resolve),
      );
    });
    await page.send("Tracing.end");
    await ended;
  } finally {
    for (const undo of undos) undo();
  }
  if (processId === undefined) throw new Error("the browser doesn't tell the page's process");
  return processId;
}
