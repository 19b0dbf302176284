/*
 * Collects the ids of files whose states were written, reads their rows in batches and hands them
 * to the plug-in service. Ids that come during a read wait for the next round.
 */
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { PluginService } from "@/node/service/plugin/PluginService";

/** Tells the plug-in how files stand after their states were written. One read at a time: the last word is the newest. */
export class FileStateNews {
  private readonly log = new Logger("node/service/FileStateNews");
  private readonly waiting = new Set<number>();
  private isTelling = false;

  constructor(
    private readonly files: Pick<UserTables["files"], "getFileItemByLocalIds">,
    private readonly plugIn: Pick<PluginService, "isShowing" | "doPushWithFileItems">,
  ) {}

  add(localIds: readonly number[]): void {
    if (!this.plugIn.isShowing) return;
    for (const id of localIds) this.waiting.add(id);
    // A running loop picks the new ids up itself; a second one could overtake it with older rows.
    if (!this.isTelling) void this.tell();
  }

  private async tell(): Promise<void> {
    this.isTelling = true;
    while (this.waiting.size > 0) {
      const ids = [...this.waiting];
      // Emptied before the read is awaited, so an id added meanwhile is read once more.
      this.waiting.clear();
      try {
        this.plugIn.doPushWithFileItems(await this.files.getFileItemByLocalIds(ids), "states");
      } catch (error) {
        this.log.warn("the plug-in does not hear of some files", error);
      }
    }
    this.isTelling = false;
  }
}
