import { AsyncResource } from "node:async_hooks";
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Logger } from "@/common/logsink";
import type { Differences, DriveComparison } from "@/node/service/sync/DriveComparison";
import type { DriveThreads } from "@/node/service/sync/DriveThreads";
import type { DriveWhiteListManager } from "@/node/service/disk/DriveWhiteListManager";
import type { Notice as RawNotice } from "@/node/service/sync/FolderWatches";
import type { FsEvent } from "@/node/service/sync/fsEvents";
import { foldersAbove, isInside } from "@/node/service/sync/matchFolders";
import { FsRetrySet } from "@/node/service/disk/FsRetrySet";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

/** When something was heard of a path, first and last. */
type Notice = {
  readonly firstAt: number;
  readonly lastAt: number;
  /** Somebody has written into the file, even if size and time are as before. */
  readonly isChange: boolean;
  /** Else the program alone wants to know. */
  readonly isMembers: boolean;
};

/** Nobody waits until it is quiet there. */
const longAgo = { firstAt: -Infinity, lastAt: -Infinity };

export type Found = Omit<Differences, "resting" | "unclear">;

export type WatcherParts = {
  readonly comparison: Pick<DriveComparison, "run">;
  /** The same, beginning the watches on its way. */
  readonly firstComparison: Pick<DriveComparison, "run">;
  readonly threads: Pick<DriveThreads, "watch" | "watchBelow">;
  readonly whiteList: Pick<DriveWhiteListManager, "hitWhiteList">;
  readonly times: WaitingTimes;
  /** The drive folder is not there, or another one is in its place. */
  readonly lost: () => void;
  /** Carries out what the member wishes, and answers what is left of it. The next comparison waits for it. */
  readonly handle: (found: Found) => Promise<readonly FsEvent[]>;
};

/**
 * Turns what the member does in the drive folder into events. Notices of the system only say where to look: what has happened shows by
 * comparison, once the places have been quiet for a while.
 */
export class NodeFsWatcher {
  private readonly log = new Logger("NodeFsWatcher");
  private readonly notices = new Map<string, Notice>();
  /** Nobody hears of what happens there, or could tell what has happened. */
  private readonly unwatched = new Set<string>();
  /** What the member has done there could not be seen to. Other comparisons would miss a save that has kept size and time. */
  private readonly unjudged = new Set<string>();
  /** When something was heard last that the program has not done itself. */
  private heardAt = -Infinity;
  /** Files that have become older than they were, also those that were edited since, and when the first and the last was found. */
  private older?: { readonly paths: Set<string>; readonly firstAt: number; lastAt: number };
  /** When there were none yet, by the clock. */
  private noneOlderAtMs = Infinity;
  private wantsAll = false;
  /** Until everything was compared once. What an earlier run of the program has left is tried again then. */
  private isFirst = true;
  /** Whoever wants something compared may be in a transaction. */
  private readonly ownContext = new AsyncResource("NodeFsWatcher");
  private timer?: NodeJS.Timeout;
  /** Everything is compared again after a failure. */
  private retryTimer?: NodeJS.Timeout;
  private running?: Promise<void>;
  private isStopped = true;

  constructor(private readonly parts: WatcherParts) {}

  /** Answers whether everything in the folder is watched, and as the rows tell. If not, the next comparison of all sees to it. */
  async watch(watchPath: string): Promise<boolean> {
    this.log.info(`start watch directory: ${watchPath}`);
    this.isStopped = false;
    this.isFirst = true;
    this.noneOlderAtMs = Date.now();
    this.unwatched.clear();
    await this.parts.threads.watch(watchPath, {
      noticed: (notices) => this.take(notices),
      unwatched: (folders) => {
        if (this.unwatched.size === 0) this.log.info("folders are not watched, but looked at now and then:", folders.length);
        for (const folder of folders) this.unwatched.add(folder);
      },
      lost: () => this.compareAll(),
    });
    const found = await this.parts.firstComparison.run({ suspects: new Set() });
    for (const path of found?.unclear ?? []) this.unwatched.add(path);
    // Also folders of spaces that nobody knows yet. Those that are watched by now are passed over.
    this.parts.threads.watchBelow([
      watchPath,
      ...(await readdir(watchPath).catch(() => [])).map((name) => join(watchPath, name)),
    ]);
    const isAsNoted = found !== undefined && found.events.length + found.orphans.length + found.resting.size === 0;
    if (isAsNoted) this.isFirst = false;
    return isAsNoted && this.notices.size === 0; // some may be of saves before the last stop
  }

  /** Without waiting until they are quiet. While nothing is watched nobody has to remember them: the next start looks everywhere. */
  compareSoon(paths: readonly string[]): void {
    if (this.isStopped) return;
    // A new record each time: one that a comparison has begun with goes when that has ended.
    for (const path of paths)
      this.notices.set(path, { ...longAgo, isChange: false, isMembers: false, ...this.notices.get(path) });
    if (paths.length > 0) this.wake(0);
  }

  /**
   * The same where the member has done something that is still to be seen to: it counts like a save of this moment. That is remembered over a
   * stop, for the next start sees only size and time.
   */
  compareSaved(paths: readonly string[]): void {
    for (const path of paths) this.notices.set(path, { ...longAgo, ...this.notices.get(path), isChange: true, isMembers: true });
    if (paths.length > 0) this.wake(0);
  }

  /** As saved ones: folders may be open again by then, and disks answer. */
  compareLater(paths: Iterable<string>): void {
    for (const path of paths) this.unjudged.add(path);
  }

  compareAll(): void {
    if (this.isStopped) return;
    this.dropRetry();
    this.wantsAll = true;
    this.wake(0);
  }

  /** The system had no watches left for some folders. Other programs may have ended meanwhile, and there may be new folders in these. */
  compareUnwatched(): void {
    const folders = [...this.unwatched];
    this.parts.threads.watchBelow(folders.filter((folder) => !this.unwatched.has(dirname(folder))));
    this.unwatched.clear();
    this.compareSoon(folders);
    const saved = [...this.unjudged];
    this.unjudged.clear();
    this.compareSaved(saved);
  }

  get isIdle(): boolean {
    return !this.running && !this.wantsAll && !this.retryTimer && (this.isStopped || this.notices.size === 0);
  }

  /** Whether the member has saved something since the last comparison. What the program itself wants compared can wait. */
  get hasNews(): boolean {
    return [...this.notices.values()].some((notice) => notice.isMembers && this.isQuiet(notice, this.shortestQuietMs));
  }

  /** Completes when nothing of it runs any more. */
  async stop(): Promise<void> {
    this.isStopped = true;
    clearTimeout(this.timer);
    this.timer = undefined;
    await this.running;
    this.dropRetry();
    for (const [path, { isChange }] of this.notices) if (!isChange) this.notices.delete(path);
    this.wantsAll = false;
  }

  private dropRetry(): void {
    clearTimeout(this.retryTimer);
    this.retryTimer = undefined;
  }

  private take(notices: readonly RawNotice[]): void {
    const now = performance.now();
    for (const { path, isChange } of notices) {
      // A file that the program waits for: the member's own write goes first.
      if (this.parts.whiteList.hitWhiteList(path, true, isChange) && !FsRetrySet.delete(path)) continue;
      this.heardAt = now;
      const known = this.notices.get(path);
      const firstAt = known && known.firstAt > 0 ? known.firstAt : now;
      this.notices.set(path, { firstAt, lastAt: now, isChange: isChange || (known?.isChange ?? false), isMembers: true });
    }
    if (this.notices.size > 0) this.wake(this.shortestQuietMs);
  }

  private get shortestQuietMs(): number {
    const { pairingMs, changeMs, createFileMs, folderSettleMs } = this.parts.times;
    return Math.min(pairingMs, changeMs, createFileMs, folderSettleMs);
  }

  private wake(delayMs: number): void {
    if (this.isStopped || this.running || (this.timer && delayMs > 0)) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      this.running = this.ownContext
        .runInAsyncScope(() => this.work())
        .finally(() => {
          this.running = undefined;
          if (this.wantsAll) this.wake(0);
          else if (this.notices.size > 0) this.wake(this.nextQuietMs());
        });
    }, delayMs);
  }

  /** After how long the first of the noticed places may be quiet. */
  private nextQuietMs(): number {
    let nextAt = Infinity;
    for (const { lastAt } of this.notices.values()) nextAt = Math.min(nextAt, lastAt + this.shortestQuietMs);
    return Math.max(0, Math.ceil(nextAt - performance.now()));
  }

  /** Never fails. */
  private async work(): Promise<void> {
    const { wantsAll, isFirst } = this;
    const [now, startedAtMs] = [performance.now(), Date.now()];
    const asked = new Map(this.notices);
    const quiet = [...asked].filter(([, notice]) => this.isQuiet(notice, this.shortestQuietMs));
    if (!wantsAll && quiet.length === 0) return;
    this.wantsAll = false;
    try {
      const suspects = new Set(findSaved(asked));
      // Folders that were away for a moment have no watches yet.
      const comparison = wantsAll && isFirst ? this.parts.firstComparison : this.parts.comparison;
      const found = await comparison.run({ ...(!wantsAll && { paths: [...asked.keys()] }), suspects });
      for (const [path, notice] of quiet) if (this.notices.get(path) === notice) this.notices.delete(path);
      if (!found) {
        this.compareLater(suspects);
        return this.parts.lost();
      }
      const unclear = new Set(found.unclear);
      for (const path of unclear) this.unwatched.add(path);
      this.compareLater([...suspects].filter((path) => unclear.has(path) || isInside(path, unclear)));
      this.noteOlder(found.events, startedAtMs);
      const events = this.choose(found, asked, isFirst);
      this.compareLater(findMoved(suspects, found.events));
      if (wantsAll) this.isFirst &&= found.orphans.length > 0; // these are seen to alone
      const isInStep = wantsAll && found.events.length === 0;
      const hasWork = isInStep || events.length + found.orphans.length > 0;
      const left = hasWork ? await this.parts.handle({ ...found, events }) : [];
      this.wantsAll ||= wantsAll && this.isFirst;
      for (const { path } of left) {
        const lastAt = Math.max(now, this.notices.get(path)?.lastAt ?? now);
        this.notices.set(path, { firstAt: now, lastAt, isChange: false, isMembers: true });
      }
    } catch (error) {
      this.log.error("the drive folder could not be compared", error);
      const lastAt = performance.now(); // not again at once
      for (const [path, notice] of quiet) if (this.notices.get(path) === notice) this.notices.set(path, { ...notice, lastAt });
      if (wantsAll) this.retryTimer = setTimeout(() => this.compareAll(), this.parts.times.retryMs).unref();
    }
  }

  /** Those that are complete. Others are looked at again when their places are quiet. */
  private choose({ events, resting }: Differences, asked: ReadonlyMap<string, Notice>, isFirst: boolean): readonly FsEvent[] {
    const isTurningBack = this.isTurningBack();
    const wanted = events.filter(({ path }) => isFirst || !resting.has(path) || asked.get(path)?.isMembers);
    const restless = this.findRestless();
    // The server has no place yet for what was moved into them. It is found again with them.
    const unfinished = new Set<string>();
    return wanted.filter((event) => {
      if (isInside(event.path, unfinished)) return false;
      const isSettled = this.isSettled(event, restless) && (!isTurningBack || this.isInNoBackup(event));
      if (!isSettled) this.lookAgain(event);
      if (!isSettled && event.kind === "CreateDir") unfinished.add(event.path);
      return isSettled;
    });
  }

  private lookAgain({ path, kind }: FsEvent): void {
    const now = performance.now();
    if (!this.notices.has(path))
      this.notices.set(path, { firstAt: now, lastAt: now, isChange: kind === "Change", isMembers: true });
  }

  private noteOlder(events: readonly FsEvent[], startedAtMs: number): void {
    const older = events.filter(({ isOlder }) => isOlder);
    if (older.length === 0) {
      this.older = undefined;
      this.noneOlderAtMs = startedAtMs;
      return;
    }
    const now = performance.now();
    this.older ??= { paths: new Set(), firstAt: now, lastAt: now };
    for (const { path } of older) {
      if (!this.older.paths.has(path)) this.older.lastAt = now;
      this.older.paths.add(path);
    }
  }

  /**
   * Somebody may be copying a backup over the drive folder. Whether it is one shows once the folder's mark has come, too, which may be the
   * last: until nothing more comes, nothing of it is carried out.
   */
  private isTurningBack(): boolean {
    const now = performance.now();
    const { restoreQuietMs, compareAllMs } = this.parts.times;
    return this.older !== undefined && now - this.heardAt < restoreQuietMs && now - this.older.firstAt < compareAllMs;
  }

  /**
   * What was written since is the member's, and need not wait for programs that never rest. While older files go on coming, it may be an
   * edit of one that nobody has seen yet, and what is still being copied gets its old time at its end.
   */
  private isInNoBackup({ path, writtenAtMs = 0 }: FsEvent): boolean {
    const { paths = new Set(), lastAt = 0 } = this.older ?? {};
    const { restoreQuietMs } = this.parts.times;
    const isDone = performance.now() - lastAt >= restoreQuietMs && Date.now() - writtenAtMs >= restoreQuietMs;
    return isDone && writtenAtMs > this.noneOlderAtMs && !paths.has(path);
  }

  /** Folders in which something is still going on, somewhere below them. */
  private findRestless(): ReadonlySet<string> {
    const folders = new Set<string>();
    for (const [place, notice] of this.notices) {
      if (this.isQuiet(notice, this.parts.times.folderSettleMs)) continue;
      for (const folder of foldersAbove(place)) {
        if (folders.has(folder)) break;
        folders.add(folder);
      }
    }
    return folders;
  }

  private isSettled({ kind, path, oldPath }: FsEvent, restless: ReadonlySet<string>): boolean {
    const { pairingMs, changeMs, createFileMs, folderSettleMs } = this.parts.times;
    const quietMs = { Change: changeMs, Create: createFileMs, CreateDir: folderSettleMs }[kind as "Change"] ?? pairingMs;
    for (const place of [path, oldPath]) {
      const notice = this.notices.get(place);
      if (notice && !this.isQuiet(notice, quietMs)) return false;
    }
    return kind !== "CreateDir" || !restless.has(path);
  }

  private isQuiet({ firstAt, lastAt }: Notice, quietMs: number): boolean {
    const now = performance.now();
    return now - lastAt >= quietMs || now - firstAt >= this.parts.times.longestNoiseMs;
  }
}

const findSaved = (notices: ReadonlyMap<string, Notice>): readonly string[] =>
  [...notices].filter(([, { isChange }]) => isChange).map(([path]) => path);

/** Where saved files may be after these events, if they or folders above them change their places. What the server refuses goes back. */
function findMoved(files: ReadonlySet<string>, events: readonly FsEvent[]): readonly string[] {
  const moves = events.filter(({ oldPath }) => oldPath !== "");
  if (moves.length === 0) return [];
  const targets = new Map(moves.map(({ oldPath, path }) => [oldPath, path]));
  const taken = new Set(targets.values());
  return [...files].flatMap((file) =>
    [file, ...foldersAbove(file)].flatMap((place) => {
      const target = targets.get(place);
      if (target !== undefined) return [file, target + file.slice(place.length)];
      return taken.has(place) ? [file] : [];
    }),
  );
}
