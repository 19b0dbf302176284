import { dirname } from "node:path";
import PQueue from "p-queue";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import type { DriveIndexer } from "@/node/service/sync/DriveIndexer";
import type { DriveLists } from "@/node/service/sync/DriveLists";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/sync/fsEvents";
import type { Found, NodeFsWatcher } from "@/node/service/sync/NodeFsWatcher";
import { isInside } from "@/node/service/sync/matchFolders";
import { PermissionError } from "@/node/service/file/PermissionError";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { look } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import { isRefusal, isUnanswered } from "@/node/service/rest/HttpError";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { pauseAfter, type WaitingTimes } from "@/node/lib/waitingTimes";

/** An unpacked archive may have thousands of folders, and each costs ways to the server. */
const groupsAtOnce = 8;
/** Thousands of new files are handed over in parts: whatever the member saves meanwhile must not wait for all of them. */
const mostNewEntries = 50;

export type ChangeParts = {
  readonly signIn: Pick<SignIn, "tables">;
  readonly local: Pick<LocalFiles, "disk">;
  readonly indexer: DriveIndexer;
  readonly boxes: DriveBoxes;
  readonly lists: Pick<DriveLists, "forget">;
  readonly missions: Pick<MissionManager, "del">;
  readonly times: Pick<WaitingTimes, "retryMs" | "mostHandOverMs">;
  readonly comparison: Pick<NodeFsWatcher, "compareSoon" | "compareSaved" | "compareLater" | "compareAll" | "hasNews">;
  /** Whether the sync drive is to go on. */
  readonly isWanted: () => boolean;
};

/**
 * Has what the member does in the drive folder carried out, several folders side by side. What can't reach the server is not kept: its
 * paths are compared again after a while, and what is still to be done shows there.
 */
export class MemberChanges {
  private readonly log = new Logger("MemberChanges");
  /** Paths of wishes that could not reach the server. */
  private readonly postponed = new Set<string>();
  /** New entries that have made way for something newer. */
  private late: ReadonlySet<string> = new Set();
  /** How often in a row it could not be reached. */
  private failures = 0;
  private retryTimer?: NodeJS.Timeout;

  constructor(private readonly parts: ChangeParts) {}

  get isIdle(): boolean {
    return this.postponed.size === 0;
  }

  /**
   * The next comparison waits for it. Answers what is left for that one, because the member has done something else meanwhile. Never
   * fails for one change alone.
   */
  async carryOut({ events, orphans, again }: Found): Promise<readonly FsEvent[]> {
    const { boxes, comparison, times } = this.parts;
    if (orphans.length > 0) {
      await this.dropUploads(orphans);
      // One may have arrived meanwhile: then its file was renamed, and is not a new one.
      comparison.compareSoon(orphans.map((row) => row.uploadFilePath));
      comparison.compareSaved(events.flatMap(pathsOf));
      return [];
    }
    const refused = new Set<string>();
    const steps = planSteps(groupEvents(events));
    // From here on there are only new entries: those that are left are found again as they are.
    const firstOfNew = steps.findLastIndex(([group]) => !isCreation(group![0]!)) + 1;
    let makesWayAt = Infinity;
    let rest: readonly FsEvent[] = [];
    for (const [at, step] of steps.entries()) {
      const left: FsEvent[] = [];
      const late: FsEvent[] = [];
      if (at === firstOfNew) makesWayAt = performance.now() + times.mostHandOverMs;
      const turns = new PQueue({ concurrency: groupsAtOnce });
      await turns.addAll(
        this.newestFirst(step).map((group) => async () => {
          for (const part of isCreation(group[0]!) ? inChunks(group, mostNewEntries) : [group]) {
            if (late.length > 0 || (performance.now() >= makesWayAt && comparison.hasNews)) {
              late.push(...part);
              continue;
            }
            const outcome = left.length > 0 ? "unanswered" : await this.tryToHandOver(part);
            if (outcome === "unanswered") left.push(...part);
            if (outcome === "refused") for (const path of part.flatMap(pathsOf)) refused.add(path);
          }
        }),
      );
      if (left.length + late.length === 0) continue;
      rest = [...late, ...steps.slice(at + 1).flat(2)];
      if (left.length === 0) break;
      this.postpone([...left, ...rest], again);
      return [];
    }
    this.late = new Set(rest.map(({ path }) => path));
    // What is refused would be found, and asked for, without end.
    comparison.compareSoon(again.filter((path) => !refused.has(path) && !isInside(path, refused)));
    if (rest.length > 0) return rest;
    void boxes.endSilence();
    this.retryNow();
    return [];
  }

  /** The server can be reached again. */
  retryNow(): void {
    this.failures = 0;
    this.retry();
  }

  /** It did not answer for a moment. What has failed more than once waits its time. */
  retryFirst(): void {
    if (this.failures === 1) this.retry();
  }

  stop(): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
    this.parts.comparison.compareSaved([...this.postponed]);
    this.postponed.clear();
    this.failures = 0;
  }

  /** The groups of a step and what is in each can be done in any order. */
  private newestFirst(step: readonly Group[]): readonly Group[] {
    if (this.late.size === 0) return step;
    const isLate = ({ path }: FsEvent): number => Number(this.late.has(path));
    const groups = step.map((group) => group.toSorted((one, other) => isLate(one) - isLate(other)));
    return groups.sort(([one], [other]) => isLate(one!) - isLate(other!));
  }

  private async tryToHandOver(group: Group): Promise<"done" | "refused" | "unanswered"> {
    if (!this.parts.isWanted()) return "done";
    // What is done while another drive folder is there would be done to its files. The member's may be back in a moment.
    if (!(await this.parts.local.disk.root.isThere())) {
      this.parts.comparison.compareSaved(group.flatMap(pathsOf));
      this.parts.comparison.compareAll();
      return "done";
    }
    try {
      await this.handOver(group);
      return "done";
    } catch (error) {
      if (isUnanswered(error)) return "unanswered";
      if (error instanceof PermissionError) await this.parts.indexer.showDialogForPermission();
      else {
        this.log.error("a change in the drive folder is not taken over", group[0]?.kind, group[0]?.path, error);
        if (!isRefusal(error)) return this.handOverClear(group);
      }
      return "refused";
    }
  }

  /** Where nobody can tell what lies there by now, a change waits alone. */
  private async handOverClear(group: Group): Promise<"done" | "refused" | "unanswered"> {
    const clear: FsEvent[] = [];
    for (const event of group) if (await canLook(event)) clear.push(event);
    const isOther = clear.length === group.length;
    this.parts.comparison.compareLater(group.filter((event) => isOther || !clear.includes(event)).flatMap(pathsOf));
    return isOther || clear.length === 0 ? "refused" : this.tryToHandOver(clear);
  }

  private async handOver(group: Group): Promise<void> {
    const { indexer, comparison } = this.parts;
    const { kind, path, oldPath, level, movedTo } = group[0]!;
    const paths = group.map((event) => event.path);
    if (level !== FsWatchEventLevel.Item) {
      await indexer.clearPlace(oldPath || path);
      if (kind === "Delete") await indexer.deleteFileOrDirectory(path);
      else await indexer.deleteImportantDirectory(oldPath, path, level);
      comparison.compareAll();
    } else if (kind === "Create" || kind === "CreateDir") await indexer.createFileOrDirectory(paths);
    else if (kind === "Change") await indexer.overrideUploadFile(paths);
    else if (kind === "Delete") await indexer.deleteFileOrDirectory(paths, movedTo);
    else if (kind === "Rename") await indexer.renameFolderOrFile(oldPath, path);
    else if (!(await indexer.moveFolderOrFile(oldPath, path))) comparison.compareAll(); // it is somewhere, and not gone
  }

  private postpone(events: readonly FsEvent[], again: readonly string[]): void {
    this.parts.lists.forget(); // the server may have done what it has not answered
    for (const path of [...events.flatMap(pathsOf), ...again]) this.postponed.add(path);
    // What the member does meanwhile makes the pause no longer.
    if (this.retryTimer) return;
    const pauseMs = pauseAfter(this.failures++, this.parts.times);
    this.log.warn(`the server can't be reached, ${events.length} changes wait for ${pauseMs} ms`);
    this.retryTimer = setTimeout(() => this.retry(), pauseMs).unref();
  }

  private retry(): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
    const paths = [...this.postponed];
    this.postponed.clear();
    this.parts.comparison.compareSaved(paths);
  }

  /** New files that are no longer where they began to go up. */
  private async dropUploads(rows: readonly FileItem[]): Promise<void> {
    const { missions, signIn } = this.parts;
    const ids = rows.map(({ local_id = 0 }) => local_id);
    await missions.del(ids);
    const left = (await signIn.tables.files.getFileItemById(ids)).filter((row) => row.isUploadingFileItem());
    await signIn.tables.files.deleteFileItem(left);
  }
}

const pathsOf = ({ path, oldPath }: FsEvent): readonly string[] => (oldPath === "" ? [path] : [path, oldPath]);

const canLook = (event: FsEvent): Promise<boolean> =>
  Promise.all(pathsOf(event).map((path) => look(path))).then(
    () => true,
    () => false,
  );

type Group = readonly FsEvent[];

const isCreation = ({ kind, level }: FsEvent): boolean =>
  (kind === "Create" || kind === "CreateDir") && level === FsWatchEventLevel.Item;

/** What can be done together: neighbours of one kind, new entries by their folder. */
function groupEvents(events: readonly FsEvent[]): readonly Group[] {
  const groups = new Map<string, FsEvent[]>();
  let places = 0; // a name may be free only after a rename
  for (const [at, event] of events.entries()) {
    const { kind, level, path, movedTo } = event;
    const isSingle = kind === "Rename" || kind === "Move" || level !== FsWatchEventLevel.Item || movedTo !== undefined;
    if (isSingle) places = at;
    const key = isSingle ? String(at) : isCreation(event) ? `${places} ${dirname(path)}` : kind;
    const group = groups.get(key);
    if (group) group.push(event);
    else groups.set(key, [event]);
  }
  return [...groups.values()];
}

/** The groups of a step can be done side by side: new entries of several folders, when none of these is new itself. */
function planSteps(groups: readonly Group[]): ReadonlyArray<readonly Group[]> {
  const steps: Group[][] = [];
  let added = new Set<string>();
  for (const group of groups) {
    const canJoin = isCreation(group[0]!) && added.size > 0 && !added.has(dirname(group[0]!.path));
    if (canJoin) steps.at(-1)!.push(group);
    else {
      steps.push([group]);
      added = new Set();
    }
    if (isCreation(group[0]!)) for (const { path } of group) added.add(path);
  }
  return steps;
}
