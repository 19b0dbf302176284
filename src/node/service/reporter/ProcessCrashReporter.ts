/*
 * Goes through the crash folder at the shell's paths and reports the dumps that are new since the
 * installation time. A dump that was handled carries a mark on the file itself, which keeps later
 * runs from counting it again. Failures are logged at two levels: one ends the run, the other just
 * the dump at hand.
 */
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { existsSync } from "node:fs";
import { AppUtils } from "@/common/AppUtils";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import { getCrashFolder } from "@/common/node/NimbraCrashReporter";
import type { InvokeShell } from "@/node/lib/invoke";
import { ExtendedAttributeHelper } from "@/node/service/disk/ExtendedAttributeHelper";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import type { ReportFileUploader } from "@/node/service/reporter/ReportFileUploader";

/**
 * Drawn anew for each dump, so it is an average and not exactly every hundredth.
 */
const uploadedShare = 0.01;

/** Counts what crashed processes have left behind since this installation was first used, and uploads one in a hundred. */
export class ProcessCrashReporter {
  private readonly log = new Logger("ProcessCrashReporter");

  constructor(
    private readonly invokeShell: InvokeShell,
    private readonly preference: Preference,
    private readonly reports: Pick<ReportManager, "moniter">,
    private readonly uploader: Pick<ReportFileUploader, "upload">,
  ) {}

  /** With `force` every dump is reported and uploaded, handled or not. */
  async reportCrash(force = false): Promise<void> {
    this.log.info("start reportCrash ");
    try {
      const installTime = await AppUtils.getSupportDmpVersionInstallTime(this.preference);
      const temp = await this.invokeShell("mainService.getTempPath", [], true);
      const folder = getCrashFolder(await this.invokeShell("mainService.getUserDataPath", [], true), temp);
      const exists = existsSync(folder);
      this.log.info(`shellDmpDir = ${folder} exist = ${exists}`);
      if (!exists) return;
      // One dump after the other; files with other endings are left alone.
      for (const name of await readdir(folder))
        if (name.endsWith(".dmp")) await this.handle(join(folder, name), name, installTime, force);
    } catch (error) {
      this.log.warn("reportCrash fail ", error);
    }
  }

  private async handle(path: string, name: string, installTime: number, force: boolean): Promise<void> {
    // Caught per dump, so one that cannot be read or marked does not keep the rest from being
    // reported.
    try {
      const hasReported = await ExtendedAttributeHelper.isReported(path);
      const { birthtimeMs } = await stat(path);
      this.log.info(
        `${path} hasReported = ${hasReported} birthTime  = ${birthtimeMs} dmpFileVersionInstallTime = ${installTime} `,
      );
      // A dump must be younger than the installation: with an install time of 1000, one born at
      // 1000 is skipped and one at 1001 is reported.
      if (!force && (hasReported || birthtimeMs <= installTime)) return;
      // Marked first: a dump that makes the report fail must not do so at every start.
      await ExtendedAttributeHelper.setReported(path);
      lumiq.onEvent("found_crash_dump", { filename: name });
      this.reports.moniter({ sublogid: 4 }, { biz: "performance" });
      // Not awaited, so a slow upload does not hold up the next dump; `upload` catches its own
      // failures. A draw of 0.004 uploads, 0.01 no longer does.
      if (force || Math.random() < uploadedShare) void this.uploader.upload(path);
    } catch (error) {
      this.log.info("report fail ", path, error);
    }
  }
}
