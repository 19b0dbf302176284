import { join } from "node:path";
import { Logger } from "@/common/logsink";
import { getLogRoot } from "@/common/node/logFolder";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import { getProcessType } from "@/common/utils/ProcessUtils";

/** What the desktop offers: finished memory images go below the application's temporary folder of the moment of the start. */
type Platform = {
  readonly app: { path(name: "temp" | "userData"): string; setPath(name: "temp", path: string): void };
  readonly crash: {
    start(options: {
      readonly product: string;
      readonly company: string;
      readonly submitUrl: string;
      readonly upload: boolean;
      readonly extra: Readonly<Record<string, string>>;
      readonly secrets: () => readonly string[];
    }): void;
  };
};

/** Where the memory images of crashed processes end up. */
export const getCrashFolder = (userData: string, temp: string): string =>
  OSUtils.isMacOs() ? join(temp, "Nimbra Crashes", "completed") : join(getLogRoot(userData), "Nimbra Crashes", "reports");

/** Has the memory images of crashed pages sent to the maker. The shell starts it for all pages: they can't themselves. */
export class NimbraCrashReporter {
  private readonly log = new Logger("NimbraCrashReporter");
  private isStarted = false;

  constructor(
    private readonly platform: Platform,
    private readonly submitUrl: string,
    /** The session's keys, which a page's memory may hold. */
    private readonly secrets: () => readonly string[],
  ) {}

  start(): void {
    if (this.isStarted) return this.log.info("crash report [enable = true] or runing[true]");
    this.log.info("crashReporter.start");
    this.isStarted = true;
    const { app, crash } = this.platform;
    const startedAt = performance.now();
    const temp = app.path("temp");
    try {
      if (!OSUtils.isMacOs()) app.setPath("temp", getLogRoot(app.path("userData")));
      crash.start({
        product: "nimbra",
        company: "nimbra",
        submitUrl: this.submitUrl,
        upload: true,
        extra: { processType: getProcessType(), release: version },
        secrets: this.secrets,
      });
      this.log.info(`start crash reporter costed ${Math.round(performance.now() - startedAt)}ms`);
    } catch (error) {
      this.log.info("start error ", error);
    } finally {
      app.setPath("temp", temp);
    }
  }
}
