import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { type CpuMoment, formatMemSize, getCpuUsage } from "@/common/process/formatUtils";
import { getProcessType } from "@/common/utils/ProcessUtils";

/** What a process takes of the machine. */
export type ProcessUse = {
  readonly bytes: Readonly<Record<"rss" | "heapTotal" | "heapUsed" | "external", number>>;
  readonly workingSetKib: { readonly total: number; readonly private: number };
  /** Since the process began. */
  readonly cpuMs: number;
};

const intervalMs = 600_000;

/** Logs and reports every ten minutes what its process takes. One a process. */
export class MemoryUsage {
  private readonly log = new Logger("memoryUsage");
  private readonly monitored = new Set<number>();

  constructor(
    private readonly processId: number,
    private readonly readUse: () => Promise<ProcessUse>,
  ) {}

  /** A process is monitored until it ends, however often somebody signs in. */
  async startMonitor(processId = this.processId, processType: string = getProcessType()): Promise<void> {
    if (this.monitored.has(processId)) return this.log.info(`skip repeated pid[${processId}]`);
    this.log.info(`start monitor pid[${processId}]`);
    this.monitored.add(processId);

    const startedAt = Date.now();
    let last: CpuMoment = { atMs: 0, cpuMs: 0 }; // the first figure is that of the whole start
    const report = async (): Promise<void> => {
      const use = await this.readUse();
      this.reportMemory(use, { appRunTime: Date.now() - startedAt, processType });
      const now = { atMs: performance.now(), cpuMs: use.cpuMs };
      this.log.info(`cpu[${getCpuUsage(last, now)}]`);
      last = now;
    };
    const tryReport = (): Promise<void> => report().catch((error: unknown) => this.log.warn("the use can't be read", error));
    await tryReport();
    const timer: unknown = setInterval(() => void tryReport(), intervalMs);
    (timer as { unref?(): void }).unref?.(); // it must not keep a process from ending
  }

  private reportMemory({ bytes, workingSetKib }: ProcessUse, fields: { appRunTime: number; processType: string }): void {
    const sizes = {
      rss: formatMemSize(bytes.rss),
      ws_total: workingSetKib.total / 1024,
      ws_private: workingSetKib.private / 1024,
      heap_total: formatMemSize(bytes.heapTotal),
      heap_used: formatMemSize(bytes.heapUsed),
      external: formatMemSize(bytes.external),
    };
    this.log.info(
      `rss[${sizes.rss}MB] wsTotal[${sizes.ws_total}MB] wsPrivate[${sizes.ws_private}MB] ` +
        `heapTotal[${sizes.heap_total}MB] heapUsed[${sizes.heap_used}MB] external[${sizes.external}MB]`,
    );
    for (const [name, memorySize] of Object.entries(sizes)) lumiq.onEvent(`memory_${name}`, { memorySize, ...fields });
  }
}
