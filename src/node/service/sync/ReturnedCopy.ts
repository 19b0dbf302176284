import { setTimeout as delay } from "node:timers/promises";
import { basename, dirname, join, relative } from "node:path";
import { VersionAction, VersionState } from "@/common/constants/fileItem";
import { markerName } from "@/common/node/encodeFileName";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import type { DriveComparison } from "@/node/service/sync/DriveComparison";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import { PathType, type PathParser } from "@/node/service/sync/PathParser";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { FileWalker } from "@/node/service/disk/FileWalker";
import { look } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

const filesAtOnce = 8;
/** Of a mark that was copied with its time. */
const shortestAgeMs = 1_000;
/** A folder that was deleted takes one for each folder below it. */
const mostRounds = 100;

type ReturnedCopyParts = {
  readonly files: SignIn["tables"]["files"];
  readonly local: Pick<LocalFiles, "disk" | "copies" | "privateFolder">;
  readonly comparison: Pick<DriveComparison, "run">;
  readonly conflicts: Pick<ConflictCopies, "putAside" | "tell">;
  readonly parser: PathParser;
  readonly times: Pick<WaitingTimes, "restoreQuietMs">;
};

/**
 * The company's folder has come back as an older copy of itself, from a backup, say. What differs there from the rows is none of the
 * member's doing, so it is not carried out on the server, but undone here: what is older or gone comes anew, and what the server does not
 * have like that goes into a folder beside. Cut short at any moment, it goes on where it was.
 */
export class ReturnedCopy {
  private readonly log = new Logger("ReturnedCopy");
  /** Where files go that differ. */
  readonly aside: string;
  /** What was saved after it is the member's. Only where a backup has kept the times of its files can that be told. */
  private restoredAtMs = Infinity;

  constructor(
    private readonly company: string,
    private readonly parts: ReturnedCopyParts,
  ) {
    this.aside = `${company}（旧版本）`;
  }

  /** Completes when all is as the rows have it, and nobody copies anything there any more. */
  async catchUp(): Promise<void> {
    this.log.warn("the drive folder is an older copy of itself");
    const mark = await look(join(dirname(this.company), markerName));
    if (mark && mark.ctimeMs - mark.mtimeMs > shortestAgeMs) this.restoredAtMs = mark.ctimeMs;
    for (let round = 0; round < mostRounds; round++) {
      const changedAt = await this.findLastChange();
      const found = await this.parts.comparison.run({ suspects: new Set() });
      if (!found) throw new Error("the drive folder is away");
      // New files that had not gone up yet still do: they replace nothing.
      const events: FsEvent[] = [];
      for (const event of found.events)
        if (!(event.kind === "Create" && found.resting.has(event.path)) && !(await this.isNewWork(event))) events.push(event);
      await this.undoAll(events);
      if (events.length > 0) continue;
      await delay(this.parts.times.restoreQuietMs);
      if ((await this.findLastChange()) === changedAt) return;
    }
    throw new Error("the drive folder does not come to rest");
  }

  private async findLastChange(): Promise<number> {
    return FileWalker.findLastChange(this.company);
  }

  /** It goes up, with its folder. */
  private async isNewWork({ kind, path }: FsEvent): Promise<boolean> {
    if (kind === "Create") return this.isOwn(path);
    if (kind !== "CreateDir" || this.restoredAtMs === Infinity) return false;
    const files = (await FileWalker.flatListFile(path, "files")).filter((file) => basename(file) !== markerName);
    const areOwn = await Promise.all(files.map((file) => this.isOwn(file)));
    return files.length > 0 && areOwn.every(Boolean);
  }

  private async isOwn(path: string): Promise<boolean> {
    return ((await look(path))?.mtimeMs ?? 0) >= this.restoredAtMs;
  }

  /** First what has moved: it may lie in a folder that is to go. */
  private async undoAll(events: readonly FsEvent[]): Promise<void> {
    for (const { oldPath, path } of events) if (oldPath !== "") await this.putBack(path, oldPath);
    const own = events.filter(({ level, oldPath }) => level === FsWatchEventLevel.Item && oldPath === "");
    for (const { kind, path } of own) if (kind === "Create" || kind === "CreateDir") await this.settleNew(path);
    for (const { kind, path } of own) if (kind === "Delete") await this.bringAgain(path);
    const changed = own.filter(({ kind }) => kind === "Change");
    for (const some of inChunks(changed, filesAtOnce)) await Promise.all(some.map(({ path }) => this.settleChanged(path)));
  }

  private async putBack(path: string, oldPath: string): Promise<void> {
    const { disk } = this.parts.local;
    const outcome = await disk.inTurn(async () => {
      await disk.mkdir(dirname(oldPath));
      return disk.rename(path, oldPath);
    });
    if (outcome === "taken") await this.putAside(path);
  }

  private async settleNew(path: string): Promise<void> {
    const row = await this.parts.files.getFileByLocalPath(path);
    if (!row?.isFile() || !(await this.parts.local.copies.adopt(row))) await this.putAside(path);
  }

  private async settleChanged(path: string): Promise<void> {
    const row = await this.findRow(path);
    if (!row) return;
    if (await this.parts.local.copies.hasLocalChange(row)) {
      // Made from an older version, perhaps: both stay, side by side.
      const own = (await this.isOwn(path)) && (await this.parts.conflicts.putAside(row, "older-copy"));
      if (own) return this.parts.local.privateFolder.holds(own) ? this.parts.conflicts.tell(row, own) : undefined;
      await this.putAside(path);
      await this.parts.files.awaitVersion(row); // it comes once the sync drive is at work
    } else if (row.versionState === VersionState.Synced_LocalChanged) {
      row.performVersionAction(VersionAction.LocalChange_trigger_UpToDate);
      await this.parts.files.updateVersionState(row);
    }
  }

  private async bringAgain(path: string): Promise<void> {
    const row = await this.findRow(path);
    if (row?.isDirectory()) await this.parts.local.disk.inTurn(() => this.parts.local.disk.mkdir(path));
    else if (row) await this.parts.files.awaitVersion(row);
  }

  private async findRow(path: string): Promise<FileItem | undefined> {
    const { pathType, entity } = await this.parts.parser.parsePath(path);
    return pathType === PathType.FilePath && this.parts.local.disk.copyPath(entity) === path ? entity : undefined;
  }

  private async putAside(path: string): Promise<void> {
    const { disk } = this.parts.local;
    await disk.inTurn(async () => {
      if (!(await look(path))) return;
      const wanted = join(this.aside, relative(this.company, path));
      await disk.mkdir(dirname(wanted));
      const outcome = await disk.rename(path, (await look(wanted)) ? await disk.findFreePath(wanted) : wanted);
      if (outcome === "taken") throw new Error(`${path} can't be put aside`);
    });
  }
}
