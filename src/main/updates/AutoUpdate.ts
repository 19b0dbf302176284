/*
 * Links the pages' wish for a full update to the desktop's updater. A check asks the service for
 * update information, sets the feed and starts the updater, whose events then travel to all
 * windows as one kind of message. Two flags carry the state between calls: one keeps checks from
 * overlapping, the other opens the way to installing.
 */
import type { Invoke } from "@/common/contract/calls";
import { toErrorRecord } from "@/common/ipc/errorRecord";
import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import type { Desktop, UpdaterEvents } from "@/desktop/types";
import { broadcast } from "@/main/windows/broadcast";

/**
 * After one of these a new check may begin; "update-available" is not among them, because the
 * download still follows.
 */
const endOfCheck: ReadonlySet<keyof UpdaterEvents> = new Set(["error", "update-not-available", "update-downloaded"]);

export type AutoUpdateNeeds = { readonly desktop: Desktop; readonly invoke: Invoke; readonly preference: Preference };

/** Downloads and installs whole new versions when a page asks for it, and tells all windows how far it is. */
export class AutoUpdate {
  private readonly log = new Logger("autoUpdateLog");
  private isChecking = false;
  private isDownloaded = false;

  constructor(private readonly needs: AutoUpdateNeeds) {
    const { updater } = needs.desktop;
    const tell = (message: keyof UpdaterEvents, data: unknown): void => {
      if (endOfCheck.has(message)) this.isChecking = false;
      broadcast(needs.desktop, "autoUpdateMessage", { message, data });
    };
    updater.on("error", (error) => {
      this.log.error("the update has failed:", error);
      tell("error", toErrorRecord(error));
    });
    for (const name of ["checking-for-update", "update-available", "update-not-available", "download-progress"] as const)
      updater.on(name, (info?: object) => tell(name, info ?? ""));
    updater.on("update-downloaded", () => {
      this.isDownloaded = true;
      tell("update-downloaded", "");
    });
  }

  async check(product: string): Promise<void> {
    const { desktop, invoke } = this.needs;
    const { updateInfo } = (await invoke("autoUpdateManager.getAutoUpdateInfo", product)) ?? {};
    // The flag is looked at after the await and set with no further await between, so of two
    // requests that overlap only one reaches the updater.
    if (!updateInfo || this.isChecking) return;
    this.isChecking = true;
    try {
      // A feed that cannot be set is only logged, and the check below still runs.
      if (updateInfo.feedUrl) desktop.updater.setFeed(updateInfo.feedUrl);
    } catch (error) {
      this.log.error("autoUpdater.setFeedURL err:", error);
    }
    await desktop.updater.check();
  }

  /** Does nothing before a version is downloaded. */
  async install(version: string): Promise<void> {
    const { desktop, preference } = this.needs;
    // Both preferences are written even when nothing is downloaded; only the installation depends
    // on the flag.
    await preference.set("hadTryToForceUpdateVersion", version, true);
    await preference.set("hotUpdateDownloadSuccess", false, true);
    if (this.isDownloaded) desktop.updater.installAndQuit();
  }
}
