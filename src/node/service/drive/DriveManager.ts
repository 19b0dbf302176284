import { dirname, join } from "node:path";
import PQueue from "p-queue";
import { VersionState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { MissionOptions } from "@/common/contract/missionManager";
import { Logger } from "@/common/logsink";
import { FileLock } from "@/common/node/FileLock";
import type { EventCenter } from "@/node/lib/serviceEvents";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { CompanyFolder } from "@/node/service/drive/CompanyFolder";
import { DriveComparison } from "@/node/service/drive/DriveComparison";
import type { DriveIndexer } from "@/node/service/drive/DriveIndexer";
import type { DriveLists } from "@/node/service/drive/DriveLists";
import { DriveThreads } from "@/node/service/drive/DriveThreads";
import type { DriveWhiteListManager } from "@/node/service/drive/DriveWhiteListManager";
import type { DownStreamSynchronizer } from "@/node/service/drive/DownStreamSynchronizer";
import type { EarlyUploads } from "@/node/service/drive/EarlyUploads";
import { FsWatchEventLevel, type FsEvent } from "@/node/service/drive/fsEvents";
import { NodeFsWatcher, type Found } from "@/node/service/drive/NodeFsWatcher";
import { TransferRetries } from "@/node/service/drive/TransferRetries";
import type { UploadRestarter } from "@/node/service/drive/UploadRestarter";
import { PermissionError } from "@/node/service/file/PermissionError";
import type { LocalFiles } from "@/node/service/fs/createLocalFiles";
import { identityOf, look } from "@/node/service/fs/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import { HttpError } from "@/node/service/rest/HttpError";
import { SpaceFolders } from "@/node/service/room/SpaceFolders";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { WaitingTimes } from "@/node/service/waitingTimes";

const longestPause = 60;
/** An unpacked archive may have thousands of folders, and each costs ways to the server. */
const groupsAtOnce = 8;

export type DriveParts = {
  readonly signIn: SignIn;
  readonly local: LocalFiles;
  readonly indexer: DriveIndexer;
  readonly lists: DriveLists;
  readonly downStream: DownStreamSynchronizer;
  readonly earlyUploads: EarlyUploads;
  readonly restarter: UploadRestarter;
  readonly missions: MissionManager;
  readonly whiteList: DriveWhiteListManager;
  readonly events: EventCenter;
  readonly times: WaitingTimes;
  /** The company's folder is there from now on. */
  readonly refreshFinderSync: () => void;
};

/** Keeps the drive folder and the server in step, both ways, from the sign-in to its end. */
export class DriveManager {
  private readonly log = new Logger("DriveManager");
  private readonly threads = new DriveThreads();
  private readonly folder: CompanyFolder;
  private readonly spaces: SpaceFolders;
  private readonly watcher: NodeFsWatcher;
  private readonly retries: TransferRetries;
  private readonly undos: Array<() => void> = [];
  /** Wishes of the member that could not reach the server. */
  private readonly postponed = new Set<string>();
  private pauses = 0;
  private retryTimer?: NodeJS.Timeout;
  private claimTimer?: NodeJS.Timeout;
  /** Starts and stops, one after the other. */
  private turn: Promise<void> = Promise.resolve();
  private turns = 0;
  private lock?: FileLock;
  private isWanted = false;
  /** The company's folder. */
  private watched = { path: "", statIno: "" };

  constructor(private readonly parts: DriveParts) {
    const { signIn, local, missions, restarter, whiteList, times } = parts;
    const { tables, corpId } = signIn;
    this.folder = new CompanyFolder(corpId, tables, local.disk);
    this.spaces = new SpaceFolders(local.disk, tables);
    const tellOfNameless = (paths: readonly string[]): void => parts.indexer.tellOfNameless(paths);
    const compareBy = (match: DriveThreads["match"]): DriveComparison =>
      new DriveComparison(corpId, local.disk, { ...local, tables, threads: { match }, tellOfNameless });
    const handle = (found: Found): Promise<void> => this.handle(found);
    const lost = (): void => void this.reopen();
    this.watcher = new NodeFsWatcher({
      comparison: compareBy((asked) => this.threads.match(asked)),
      firstComparison: compareBy((asked) => this.threads.matchAndWatch(asked)),
      threads: this.threads,
      whiteList,
      times,
      lost,
      handle,
    });
    this.retries = new TransferRetries({ files: tables.files, disk: local.disk, tree: local.tree, missions, restarter, times });
  }

  /** Completes when the folder is compared for the first time, or when it is known that it can't be yet: then it is tried again. */
  start(): Promise<void> {
    this.isWanted = true;
    return this.inTurn(() => this.begin());
  }

  /** Completes when nothing touches the folder any more. */
  stop(): Promise<void> {
    this.isWanted = false;
    return this.inTurn(() => this.end());
  }

  compareSoon(paths: readonly string[]): void {
    this.watcher.compareSoon(paths);
  }

  compareAll(): void {
    this.watcher.compareAll();
  }

  /** Whether everything that is known of has been dealt with, but for transfers under way. */
  get isIdle(): boolean {
    return (
      this.turns === 0 && this.watcher.isIdle && this.parts.downStream.isIdle && this.postponed.size === 0 && this.retries.isIdle
    );
  }

  private inTurn(task: () => Promise<void>): Promise<void> {
    this.turns++;
    this.turn = this.turn
      .then(task)
      .catch((error: unknown) => this.log.error("the sync drive", error))
      .finally(() => this.turns--);
    return this.turn;
  }

  private async begin(): Promise<void> {
    if (!this.isWanted || this.lock || this.parts.signIn.signal.aborted) return;
    let retryMs = this.parts.times.claimRetryMs;
    try {
      retryMs = await this.open();
    } catch (error) {
      this.log.warn("the drive folder can't be opened yet", error);
    }
    if (retryMs === 0 || !this.isWanted) return;
    await this.end();
    clearTimeout(this.claimTimer);
    this.claimTimer = setTimeout(() => void this.inTurn(() => this.begin()), retryMs).unref();
  }

  /** Answers after how long to try again while it can't be done, else 0. */
  private async open(): Promise<number> {
    const { claimRetryMs, companyRetryMs } = this.parts.times;
    const { missions, signIn } = this.parts;
    const { disk, copies } = this.parts.local;
    const path = await this.folder.open();
    if (path === undefined) return companyRetryMs;
    const lock = new FileLock(join(await disk.ensureDownloadTempDir(), ".lock"));
    if (!lock.take()) {
      this.log.info("another start of the program syncs the drive folder");
      return claimRetryMs;
    }
    this.lock = lock;
    await this.spaces.ensureDirOfAllRoom(signIn.corpId); // spaces may have come and gone while the folder was away
    disk.trash.autoClean().catch((error: unknown) => this.log.warn("the private trash is cleaned another time", error));
    this.parts.refreshFinderSync();
    this.parts.downStream.open();
    this.parts.indexer.isSilent = true;
    await missions.setupMissions(); // what was under way when the program ended counts as failed from now on
    await missions.storeEnded();
    // Watches and lists come before what is done about differences: nothing falls in between.
    const ready = Promise.allSettled([this.watch(path), this.listKept()]);
    this.listen();
    const [watching] = await ready;
    if (watching.status === "rejected") throw watching.reason;
    await copies.finishTaken();
    await this.followServer();
    if (watching.value) this.parts.indexer.isSilent = false;
    else this.watcher.compareAll();
    signIn.tables.markAnew().catch((error: unknown) => this.log.warn("marks of folders may be wrong", error));
    return 0;
  }

  /** Answers whether everything is as it was left. */
  private async watch(path: string): Promise<boolean> {
    this.watched = { path, statIno: await identify(path) };
    try {
      return await this.watcher.watch(path);
    } catch (error) {
      this.watched.statIno = ""; // the next check begins again
      throw error;
    }
  }

  private listen(): void {
    const { events, missions, earlyUploads, times } = this.parts;
    const every = (pauseMs: number, act: () => unknown): void => {
      const timer = setInterval(() => void act(), pauseMs).unref();
      this.undos.push(() => clearInterval(timer));
    };
    this.undos.push(
      this.retries.listen(),
      earlyUploads.listen(missions),
      missions.on(MSG_MISSION.COMPLETE, (done) => void this.checkArrivals(done)),
      events.on("ONLINE_CHANGE", (isOnline) => void this.followConnection(isOnline)),
    );
    every(times.watchCheckMs, () => this.checkWatch());
    every(times.compareAllMs, () => this.watcher.compareAll());
    every(times.relistMs, () => {
      this.parts.lists.forget();
      return this.listKept();
    });
  }

  private async end(): Promise<void> {
    clearTimeout(this.claimTimer);
    clearTimeout(this.retryTimer);
    for (const undo of this.undos.splice(0)) undo();
    this.postponed.clear();
    this.pauses = 0;
    await this.watcher.stop();
    await this.threads.stop();
    await this.parts.downStream.stop();
    this.parts.whiteList.clear();
    this.parts.lists.forget();
    this.lock?.release();
    this.lock = undefined;
  }

  // What the server has

  private async listRooms() {
    const { tables, corpId } = this.parts.signIn;
    return tables.rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
  }

  /** So that kept files follow though no window shows them. */
  private async listKept(): Promise<void> {
    for (const { space_id } of await this.listRooms()) {
      try {
        await this.parts.lists.listKept(space_id);
      } catch (error) {
        this.log.warn("a space is listed later", space_id, error);
      }
    }
  }

  private async followServer(): Promise<void> {
    const { downStream, signIn } = this.parts;
    await this.startAgain(await signIn.tables.files.getArrivedUploads(), { syncType: 1 });
    for (const { space_id } of await this.listRooms()) {
      const outdated = await signIn.tables.files.getOutOfDateFiles(space_id);
      await downStream.syncRoom(
        space_id,
        outdated.map(({ file_id }) => file_id),
      );
      await this.startAgain(await signIn.tables.files.getMissingKeptFiles(space_id), { syncType: 0 });
    }
  }

  private async startAgain(rows: readonly FileItem[], options: MissionOptions): Promise<void> {
    const { missions } = this.parts;
    const all = rows.map(({ local_id = 0 }) => local_id);
    const ids = await missions.add(all, options, "DriveManager");
    if (ids.length > 0) await missions.start(ids, "DriveManager");
  }

  private async followConnection(isOnline: boolean): Promise<void> {
    if (!isOnline) return this.parts.lists.forget();
    await this.listKept();
    this.retries.retryNow();
    this.pauses = 0;
    this.retryPostponed();
  }

  // What the member does

  private async handle({ events, orphans }: Found): Promise<void> {
    if (orphans.length > 0) {
      await this.dropUploads(orphans);
      // One may have arrived meanwhile: then its file was renamed, and is not a new one.
      return this.compareSoon([...orphans.map((row) => row.uploadFilePath), ...events.flatMap(pathsOf)]);
    }
    const steps = planSteps(groupEvents(events));
    for (const [at, step] of steps.entries()) {
      const left: FsEvent[] = [];
      const turns = new PQueue({ concurrency: groupsAtOnce });
      await turns.addAll(
        step.map((group) => async () => {
          if (left.length > 0) left.push(...group);
          else if (!(await this.tryToCarryOut(group))) left.push(...group);
        }),
      );
      if (left.length > 0) return this.postpone([...left, ...steps.slice(at + 1).flat(2)]);
    }
    this.pauses = 0;
    this.parts.indexer.isSilent = false;
  }

  /** Whether the server could be reached. */
  private async tryToCarryOut(group: readonly FsEvent[]): Promise<boolean> {
    // What is done while another drive folder is there would be done to its files.
    if (!this.isWanted || !(await this.parts.local.disk.root.isThere())) return true;
    try {
      await this.carryOut(group);
    } catch (error) {
      if (error instanceof PermissionError) await this.parts.indexer.showDialogForPermission();
      else if (error instanceof HttpError && error.ret === undefined) return false;
      else this.log.error("a change in the drive folder is not taken over", group[0]?.kind, group[0]?.path, error);
    }
    return true;
  }

  private async carryOut(group: readonly FsEvent[]): Promise<void> {
    const { indexer } = this.parts;
    const { kind, path, oldPath, level, movedTo } = group[0]!;
    const paths = group.map((event) => event.path);
    if (level !== FsWatchEventLevel.Item) await indexer.clearPlace(oldPath || path);
    if (level !== FsWatchEventLevel.Item && kind !== "Delete") {
      await indexer.deleteImportantDirectory(oldPath, path, level);
      return this.watcher.compareAll();
    }
    if (kind === "Create" || kind === "CreateDir") return indexer.createFileOrDirectory(paths);
    if (kind === "Change") return indexer.overrideUploadFile(paths);
    if (kind === "Rename") return indexer.renameFolderOrFile(oldPath, path);
    if (kind === "Move") {
      if (!(await indexer.moveFolderOrFile(oldPath, path))) this.watcher.compareAll(); // it is somewhere, and not gone
      return;
    }
    await indexer.deleteFileOrDirectory(paths, movedTo);
    if (level !== FsWatchEventLevel.Item) this.watcher.compareAll();
  }

  private postpone(events: readonly FsEvent[]): void {
    this.parts.lists.forget(); // the server may have done what it has not answered
    for (const path of events.flatMap(pathsOf)) this.postponed.add(path);
    clearTimeout(this.retryTimer);
    const pause = Math.min(2 ** this.pauses++, longestPause) * this.parts.times.retryMs;
    this.log.warn(`the server can't be reached, ${events.length} changes wait for ${pause} ms`);
    this.retryTimer = setTimeout(() => this.retryPostponed(), pause).unref();
  }

  private retryPostponed(): void {
    clearTimeout(this.retryTimer);
    const paths = [...this.postponed];
    this.postponed.clear();
    this.compareSoon(paths);
  }

  private async dropUploads(rows: readonly FileItem[]): Promise<void> {
    const { missions, signIn } = this.parts;
    const ids = rows.map(({ local_id = 0 }) => local_id);
    await missions.del(ids);
    const left = (await signIn.tables.files.getFileItemById(ids)).filter((row) => row.isUploadingFileItem());
    await signIn.tables.files.deleteFileItem(left);
  }

  /** Members and colleagues go on working while files go up and come down. */
  private async checkArrivals(missions: readonly MissionItem[]): Promise<void> {
    const { signIn, local, downStream } = this.parts;
    try {
      const changed: string[] = [];
      const uploaded = new Set<string>();
      const downloads = new Set(missions.filter((mission) => mission.isDownload()).map(({ fileItemId }) => fileItemId));
      for (const row of await signIn.tables.files.getFileItemById(missions.map(({ fileItemId }) => fileItemId))) {
        if (row.versionState === VersionState.Synced_OutOfDate) void downStream.syncRoom(row.space_id, [row.file_id]);
        if (downloads.has(row.local_id!)) continue;
        uploaded.add(row.space_id);
        const path = local.disk.copyPath(row) || local.disk.localPath(row);
        const found = path === "" ? undefined : await look(path);
        const isNoted = found && String(found.mtimeMs) === row.localBaseMTime && String(found.size) === row.baseSize;
        if (path !== "" && !isNoted) changed.push(path);
      }
      this.compareSoon(changed);
      // The server may have given them other names, and files that belong there have waited for the places.
      for (const spaceId of uploaded) void downStream.syncRoom(spaceId, []);
    } catch (error) {
      if (!signIn.signal.aborted) this.log.warn("changes during a transfer are found later", error);
    }
  }

  /** The drive folder is away, or another one. */
  private reopen(): Promise<void> {
    return this.inTurn(async () => {
      // It was away for a moment, or somebody has opened it since.
      if (await this.parts.local.disk.root.isThere()) return this.watcher.compareAll();
      this.log.warn("the drive folder is not the one that it was");
      await this.end();
      await this.endUploads();
      // A download that has come to its place in the last folder must not count as done in the next one.
      await this.parts.missions.noteArrivals();
      await this.begin();
    });
  }

  /** What has gone up was read in the folder that was there: so it has to be noted before another one counts. */
  private async endUploads(): Promise<void> {
    const { signIn, local, missions } = this.parts;
    const uploads = await signIn.tables.files.getUploadsFrom(local.disk.getDriveRoot());
    await missions.stop(uploads.filter((row) => row.isUploadingFile()).map(({ local_id = 0 }) => local_id));
  }

  /** A folder that was replaced, or whose disk was away, goes silent without a word. */
  private async checkWatch(): Promise<void> {
    try {
      this.watcher.compareUnwatched();
      if (!(await this.parts.local.disk.root.isThere())) return await this.reopen();
      // Where the member has moved or deleted the company's folder, the comparison sees to it.
      if ((await identify(this.watched.path)) === "") return this.watcher.compareAll();
      const path = await this.folder.open(true);
      if (path !== undefined && !(await this.isWatched(path))) await this.inTurn(() => this.watchAnew(path));
    } catch (error) {
      this.log.warn("the drive folder can't be looked after", error);
    }
  }

  private async isWatched(path: string): Promise<boolean> {
    return this.threads.isWatching && path === this.watched.path && (await identify(path)) === this.watched.statIno;
  }

  private async watchAnew(path: string): Promise<void> {
    if (!this.lock || (await this.isWatched(path))) return; // the drive was stopped, or an earlier check has done it
    if ((await identify(path)) !== "") await this.watch(path);
    this.watcher.compareAll();
  }
}

/** Empty when there is nothing. */
async function identify(path: string): Promise<string> {
  const found = await look(path);
  return found ? identityOf(found) : "";
}

const pathsOf = ({ path, oldPath }: FsEvent): readonly string[] => (oldPath === "" ? [path] : [path, oldPath]);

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
