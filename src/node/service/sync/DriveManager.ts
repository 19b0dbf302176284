import { VersionState } from "@/common/constants/fileItem";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";
import type { FileLock } from "@/common/node/FileLock";
import { everyDay } from "@/node/lib/everyDay";
import { isDiskFull } from "@/node/lib/isDiskFull";
import type { EventCenter } from "@/node/lib/serviceEvents";
import { claimDrive } from "@/node/service/sync/claimDrive";
import { CompanyFolder } from "@/node/service/sync/CompanyFolder";
import type { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import { DriveCount } from "@/node/service/sync/DriveCount";
import type { DriveComparison } from "@/node/service/sync/DriveComparison";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import type { DriveIndexer } from "@/node/service/sync/DriveIndexer";
import type { DriveLists } from "@/node/service/sync/DriveLists";
import type { DriveThreads } from "@/node/service/sync/DriveThreads";
import type { DriveWhiteListManager } from "@/node/service/disk/DriveWhiteListManager";
import type { DownStreamSynchronizer } from "@/node/service/sync/DownStreamSynchronizer";
import type { EarlyUploads } from "@/node/service/sync/EarlyUploads";
import { MemberChanges } from "@/node/service/sync/MemberChanges";
import { NodeFsWatcher } from "@/node/service/sync/NodeFsWatcher";
import { PathParser } from "@/node/service/sync/PathParser";
import { ReturnedCopy } from "@/node/service/sync/ReturnedCopy";
import { TransferRetries } from "@/node/service/sync/TransferRetries";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { keepsNames } from "@/node/service/disk/keepsNames";
import { identityOf, look } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import { isUnanswered } from "@/node/service/rest/HttpError";
import { SpaceFolders } from "@/node/service/room/SpaceFolders";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import { isGoingUp } from "@/node/service/transfer/TransferState";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

type DriveParts = {
  readonly signIn: SignIn;
  readonly local: LocalFiles;
  readonly threads: DriveThreads;
  readonly comparison: DriveComparison;
  /** Begins to watch the folders that it reads. */
  readonly firstComparison: DriveComparison;
  /** For an older copy of the folder. */
  readonly pastComparison: DriveComparison;
  readonly indexer: DriveIndexer;
  readonly boxes: DriveBoxes;
  readonly conflicts: Pick<ConflictCopies, "tell" | "putAside">;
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
  private readonly folder: CompanyFolder;
  private readonly count: DriveCount;
  private readonly spaces: SpaceFolders;
  private readonly watcher: NodeFsWatcher;
  private readonly changes: MemberChanges;
  private readonly retries: TransferRetries;
  private readonly undos: Array<() => void> = [];
  /** Until the next attempt to begin. */
  private beginTimer?: NodeJS.Timeout;
  /** Starts and stops, one after the other. */
  private turn: Promise<void> = Promise.resolve();
  private turns = 0;
  private lock?: FileLock;
  private isWanted = false;
  /** The server has not answered for some space. */
  private hasUnlisted = false;
  /** Spaces that are listed soon, for notices were missed. */
  private readonly missed = new Map<string, NodeJS.Timeout>();
  /** The company's folder. */
  private watched = { path: "", statIno: "" };

  constructor(private readonly parts: DriveParts) {
    const { signIn, local, threads, comparison, firstComparison, missions, restarter, whiteList, times } = parts;
    const { tables, corpId } = signIn;
    this.folder = new CompanyFolder(corpId, tables, local.disk);
    this.count = new DriveCount(corpId, tables.corps, local.disk, times.countEveryMs);
    this.spaces = new SpaceFolders(local.disk, tables);
    const lost = (): void => void this.reopen();
    this.watcher = new NodeFsWatcher({
      comparison,
      firstComparison,
      threads,
      whiteList,
      times,
      lost,
      handle: (found) => this.changes.carryOut(found),
    });
    this.changes = new MemberChanges({ ...parts, comparison: this.watcher, isWanted: () => this.isWanted });
    const { disk, tree } = local;
    this.retries = new TransferRetries({ files: tables.files, disk, tree, missions, restarter, times, comparison: this.watcher });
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

  compareSaved(paths: readonly string[]): void {
    this.watcher.compareSaved(paths);
  }

  compareAll(): void {
    this.watcher.compareAll();
  }

  compareUnwatched(): void {
    this.watcher.compareUnwatched();
  }

  /** What programs save into files that they hold open, though these had to make way or got other names. */
  async compareHeld(): Promise<void> {
    const { boxes, conflicts, local, signIn } = this.parts;
    try {
      if (!this.lock || !(await local.disk.root.isThere())) return;
      for (const { path, replacedBy } of await local.copies.bringBackWritten()) {
        const row = replacedBy === "" ? null : await signIn.tables.files.getFileByLocalPath(replacedBy);
        if (local.privateFolder.holds(path)) boxes.showKeptPrivate(path);
        else if (row) await conflicts.tell(row, path);
      }
      this.watcher.compareSaved(await local.disk.taken.findWritten());
    } catch (error) {
      this.log.warn("what programs go on saving is found later", error);
    }
  }

  /** Whether everything that is known of has been dealt with, but for transfers under way. */
  get isIdle(): boolean {
    const { downStream, whiteList } = this.parts;
    const parts = [this.watcher, this.changes, this.retries, downStream, whiteList];
    return this.turns === 0 && !this.beginTimer && this.missed.size === 0 && parts.every(({ isIdle }) => isIdle);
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
    this.beginTimer = undefined;
    if (!this.isWanted || this.lock || this.parts.signIn.signal.aborted) return;
    let retryMs = this.parts.times.claimRetryMs;
    try {
      retryMs = await this.open();
    } catch (error) {
      this.log.warn("the drive folder can't be opened yet", error);
    }
    if (retryMs !== 0) await this.pause(retryMs);
  }

  private async pause(forMs: number): Promise<void> {
    await this.end();
    if (this.isWanted) this.beginTimer = setTimeout(() => void this.inTurn(() => this.begin()), forMs).unref();
  }

  /**
   * What the store had no room for is lost, and nobody would go on with it. A new beginning finds it as after a kill. Nothing is done on the
   * server until then: what can't be noted here would be done there again and again.
   */
  private async followStore(): Promise<void> {
    const store = await this.parts.signIn.tables.files.getSqliteHelper();
    store.whenUnwritable = (error) => {
      store.whenUnwritable = undefined;
      if (isDiskFull(error)) this.parts.boxes.showForFullDisk();
      this.log.warn("the store can't be written, and the sync drive pauses");
      void this.inTurn(() => this.pause(this.parts.times.claimRetryMs));
    };
    this.undos.push(() => (store.whenUnwritable = undefined));
  }

  /** Answers after how long to try again while it can't be done, else 0. */
  private async open(): Promise<number> {
    const { claimRetryMs, companyRetryMs } = this.parts.times;
    const { missions, signIn } = this.parts;
    const { disk, copies } = this.parts.local;
    const path = await this.folder.open();
    if (path === undefined) return companyRetryMs;
    if (!(await keepsNames(path))) {
      disk.root.lose(); // so that nothing else goes there
      this.parts.boxes.showForChangedNames(disk.getDriveRoot());
      return claimRetryMs;
    }
    const lock = await claimDrive(disk);
    if (!lock) {
      this.log.info("another start of the program syncs the drive folder");
      return claimRetryMs;
    }
    this.lock = lock;
    await this.followStore();
    await this.parts.local.paths.fitNames();
    await this.spaces.ensureDirOfAllRoom(signIn.corpId); // spaces may have come and gone while the folder was away
    this.cleanTrash();
    this.parts.refreshFinderSync();
    this.parts.boxes.isSilent = true;
    await missions.setupMissions(); // what was under way when the program ended counts as failed from now on
    await missions.storeEnded();
    if (await this.count.isBehind()) await this.leavePast(path);
    await copies.finishTaken(); // what is out of its place would seem to be removed by the member
    // Watches and lists come before what is done about differences: nothing falls in between.
    const ready = Promise.allSettled([this.watch(path), this.listKept()]);
    this.listen();
    const [watching] = await ready;
    if (watching.status === "rejected") throw watching.reason;
    await copies.finishTaken();
    this.parts.downStream.open(); // not before: what is out of its place would seem to be gone
    await this.followServer();
    if (watching.value) void this.parts.boxes.endSilence();
    else this.watcher.compareAll();
    signIn.tables.markAnew().catch((error: unknown) => this.log.warn("marks of folders may be wrong", error));
    return 0;
  }

  /** The folder has come back as an older copy of itself. */
  private async leavePast(path: string): Promise<void> {
    const { signIn, local, pastComparison: comparison, boxes, conflicts, times } = this.parts;
    const parser = new PathParser(signIn.tables, () => local.disk.getDriveRoot());
    const { files } = signIn.tables;
    const returned = new ReturnedCopy(path, { files, local, comparison, conflicts, parser, times });
    await local.copies.finishTaken();
    await returned.catchUp();
    if (await look(returned.aside)) boxes.showForOlderCopy(returned.aside);
    await this.count.grow();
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
    const { downStream, events, missions, earlyUploads, times } = this.parts;
    const every = (pauseMs: number, act: () => unknown): void => {
      const timer = setInterval(() => void act(), pauseMs).unref();
      this.undos.push(() => clearInterval(timer));
    };
    const { files } = this.parts.signIn.tables;
    files.whenCopiesChange = () => this.count.growSoon();
    this.count.growSoon(); // what the last run has changed may not be counted yet
    this.undos.push(
      () => (files.whenCopiesChange = undefined),
      this.retries.listen(),
      earlyUploads.listen(missions),
      missions.on(MSG_MISSION.COMPLETE, (done) => void this.checkArrivals(done)),
      // A colleague's version may have waited for the edit.
      missions.on(
        MSG_MISSION.ERROR,
        (mission) => void ((mission.isDownload() || mission.isOverrideUpload) && downStream.syncRoom(mission.roomId, [])),
      ),
      events.on("ONLINE_CHANGE", (isOnline) => void this.followConnection(isOnline)),
      events.on("SPACE_RIGHT_GROWN", (spaceId) => void this.followRight(spaceId)),
      events.on("SERVER_BACK", () => this.retryFirst()),
      events.on("NOTICES_MISSED", () => void this.catchUp()),
      () => {
        for (const timer of this.missed.values()) clearTimeout(timer);
        this.missed.clear();
      },
    );
    every(times.watchCheckMs, () => this.checkWatch());
    every(times.watchCheckMs, () => this.retries.lookForRoom());
    every(times.watchCheckMs, () => this.compareHeld());
    every(times.watchCheckMs, () => this.followMisplaced());
    every(times.watchCheckMs, () => this.parts.downStream.retryPostponed());
    every(times.watchCheckMs, () => this.hasUnlisted && this.listKept());
    every(times.compareAllMs, () => this.watcher.compareAll());
    every(times.relistMs, () => this.listAnew());
    this.undos.push(everyDay(() => this.cleanTrash()));
  }

  private cleanTrash(): void {
    const { trash } = this.parts.local.disk;
    trash.autoClean().catch((error: unknown) => this.log.warn("the private trash is cleaned another time", error));
  }

  private async end(): Promise<void> {
    clearTimeout(this.beginTimer);
    this.beginTimer = undefined;
    for (const undo of this.undos.splice(0)) undo();
    await this.watcher.stop();
    this.changes.stop();
    await this.parts.downStream.stop();
    await this.parts.threads.stop();
    await this.count.finish();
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
    this.hasUnlisted = false;
    for (const { space_id } of await this.listRooms()) await this.listSpace(space_id);
  }

  private async listSpace(spaceId: string): Promise<void> {
    try {
      await this.parts.lists.listKept(spaceId);
    } catch (error) {
      this.hasUnlisted ||= isUnanswered(error);
      this.log.warn("a space is listed later", spaceId, error);
    }
  }

  private listAnew(): Promise<void> {
    this.parts.lists.forget();
    return this.listKept();
  }

  /**
   * When the server of notices starts anew, the whole company misses some in the same moment: the lists are spread by chance. Windows have asked
   * for what they show, and where new files are to go up before its turn, a folder is listed first.
   */
  private async catchUp(): Promise<void> {
    this.parts.lists.forget();
    const rooms = await this.listRooms();
    if (!this.lock) return; // the drive was stopped
    for (const { space_id: id } of rooms) {
      if (this.missed.has(id)) continue;
      const list = (): void => {
        this.missed.delete(id); // whatever is missed from now on needs another list
        void this.listSpace(id);
      };
      this.missed.set(id, setTimeout(list, Math.random() * this.parts.times.catchUpMs).unref());
    }
  }

  private async followServer(): Promise<void> {
    const { missions, signIn } = this.parts;
    const { files } = signIn.tables;
    await missions.upload(await files.getArrivedUploads(), "DriveManager"); // their ends are still to be noted
    for (const room of await this.listRooms()) {
      const { space_id } = room;
      await this.bringVersions(space_id);
      if (!room.canDownload()) continue;
      const missing = await files.getMissingKeptFiles(space_id);
      // Where the file that was sent is still there, the comparison sees to both versions.
      for (const row of await files.getOvertakenUploads(space_id))
        if (!(await look(row.uploadFilePath).catch(() => true))) missing.push(row);
      await missions.download(missing, "DriveManager");
    }
  }

  /** Also those whose last download has ended early. */
  private async bringVersions(spaceId: string): Promise<void> {
    const outdated = await this.parts.signIn.tables.files.getOutOfDateFiles(spaceId);
    const ids = outdated.map(({ file_id }) => file_id);
    await this.parts.downStream.syncRoom(spaceId, ids);
  }

  /** What was refused before may go up or come down now. */
  private async followRight(spaceId: string): Promise<void> {
    this.parts.indexer.forgetRefusals();
    this.watcher.compareAll();
    try {
      await this.bringVersions(spaceId);
      const { missions, signIn } = this.parts;
      await missions.download(await signIn.tables.files.getMissingKeptFiles(spaceId), "DriveManager");
    } catch (error) {
      this.log.warn("new versions come later", error);
    }
  }

  private async followConnection(isOnline: boolean): Promise<void> {
    if (!isOnline) return this.parts.lists.forget();
    await this.listKept();
    this.retries.retryNow();
    this.changes.retryNow();
  }

  private retryFirst(): void {
    this.retries.retryFirst();
    this.changes.retryFirst();
  }

  // Looking after the folder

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
        const found = path === "" ? undefined : await look(path).catch(() => undefined); // the comparison sees to it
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
      const { copies, disk } = this.parts.local;
      // It was away for a moment, or somebody has opened it since.
      if (await disk.root.isThere()) {
        await copies.finishTaken();
        return this.watcher.compareAll();
      }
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
    await missions.stop(uploads.filter((row) => isGoingUp(missions.stateOf(row))).map(({ local_id = 0 }) => local_id));
  }

  /** Where a program holds a file open, no folder above it gets another name. */
  private async followMisplaced(): Promise<void> {
    const { signIn, downStream } = this.parts;
    try {
      await this.spaces.followNames(signIn.corpId);
      for (const spaceId of await signIn.tables.files.getMisplacedSpaces()) await downStream.syncRoom(spaceId, []);
    } catch (error) {
      this.log.warn("what is to get another place is not known", error);
    }
  }

  /** A folder that was replaced, or whose disk was away, goes silent without a word. */
  private async checkWatch(): Promise<void> {
    try {
      this.watcher.compareUnwatched();
      if (!(await this.parts.local.disk.root.isThere())) return await this.reopen();
      // It may have been away for so short a time that nobody has noticed.
      if (await this.parts.local.copies.finishTaken()) this.watcher.compareAll();
      // Where the member has moved or deleted the company's folder, the comparison sees to it.
      if ((await identify(this.watched.path)) === "") return this.watcher.compareAll();
      const path = await this.folder.check();
      if (!(await this.isWatched(path))) await this.inTurn(() => this.watchAnew(path));
    } catch (error) {
      this.log.warn("the drive folder can't be looked after", error);
    }
  }

  private async isWatched(path: string): Promise<boolean> {
    return this.parts.threads.isWatching && path === this.watched.path && (await identify(path)) === this.watched.statIno;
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
