import { AsyncResource } from "node:async_hooks";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { readDriveMark, writeDriveMark } from "@/node/service/disk/DriveMark";
import type { FileUtils } from "@/node/service/disk/FileUtils";

/**
 * Counts, in the drive folder and in the store, what becomes of the company's copies. When the folder's count is behind, it is an older copy
 * of itself: one from a backup, say.
 */
export class DriveCount {
  private readonly log = new Logger("DriveCount");
  /** What has changed often does so in a turn of the drive folder, which is not that of the timer. */
  private readonly ownContext = new AsyncResource("DriveCount");
  private timer?: NodeJS.Timeout;
  private grownAt = -Infinity;

  constructor(
    private readonly corpId: string,
    private readonly corps: UserTables["corps"],
    private readonly disk: FileUtils,
    private readonly everyMs: number,
  ) {}

  async isBehind(): Promise<boolean> {
    const { counts } = await readDriveMark(this.disk.getDriveRoot());
    const corp = await this.corps.getCorpByCorpId(this.corpId);
    return (counts[this.corpId] ?? 0) < (corp?.driveCount ?? 0);
  }

  /** First in the folder: wherever the program ends, the one that is there never seems older than it is. */
  grow(): Promise<void> {
    return this.disk.inTurn(async () => {
      const { root } = this.disk;
      const { driveMark: id = "", driveCount = 0 } = (await this.corps.getCorpByCorpId(this.corpId)) ?? {};
      await this.disk.checkRoot(); // another one may have come meanwhile, and has its own mark
      const { id: present, counts } = await readDriveMark(root.getPath());
      if (present !== "" && present !== id) throw new Error("it is another drive folder");
      const count = Math.max(driveCount, counts[this.corpId] ?? 0) + 1;
      await writeDriveMark(root.getPath(), { id, counts: { ...counts, [this.corpId]: count } }, () => this.disk.checkRoot());
      root.noteCount({ corpId: this.corpId, count });
      await this.corps.updateColumnsByCorpId(this.corpId, { driveCount: count });
      this.grownAt = performance.now();
    });
  }

  /** Something has changed. What follows at once counts with it. */
  growSoon(): void {
    const pauseMs = Math.max(0, this.grownAt + this.everyMs - performance.now());
    this.timer ??= this.ownContext.runInAsyncScope(() => setTimeout(() => void this.finish(), pauseMs).unref());
  }

  /** Counts what has not been counted yet. Never fails: the next start counts, too. */
  async finish(): Promise<void> {
    if (!this.timer) return;
    clearTimeout(this.timer);
    this.timer = undefined;
    await this.grow().catch((error: unknown) => this.log.warn("the state of the drive folder is not counted", error));
  }
}
