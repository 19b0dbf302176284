import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { hideSecrets } from "@/common/logsink/hideSecrets";
import type { App, CrashReporter, Page } from "@/desktop/types";

type Options = Parameters<CrashReporter["start"]>[0];

/**
 * One file a crash, where the local service looks for them. They hold text, no memory image, so none is sent to the service
 * that evaluates images.
 */
export class CrashRecords implements CrashReporter {
  private target: { readonly folder: string; readonly options: Options } | undefined;

  constructor(
    private readonly app: Pick<App, "name" | "path">,
    private readonly reportFault: (error: unknown) => void,
  ) {}

  /** The records go below the temporary folder of this moment. */
  start(options: Options): void {
    if (!this.target) process.on("uncaughtExceptionMonitor", (error) => this.record(error.stack ?? String(error)));
    this.target = { folder: join(this.app.path("temp"), `${this.app.name} Crashes`, "reports"), options };
  }

  /** For the layer: every page that it opens. */
  watch(page: Page): void {
    page.on("crashed", () => this.record(`the page ${page.url()} has crashed`, "render"));
  }

  /** The process may be about to end: nothing here can wait. */
  private record(text: string, processType?: string): void {
    if (!this.target) return;
    const { folder, options } = this.target;
    const { product, company, extra } = options;
    const record = { product, company, ...extra, ...(processType && { processType }), time: new Date().toISOString() };
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      const content = JSON.stringify({ ...record, text: hideSecrets(text) });
      writeFileSync(join(folder, `${randomUUID()}.dmp`), content, { mode: 0o600 });
    } catch (error) {
      this.reportFault(error);
    }
  }
}
