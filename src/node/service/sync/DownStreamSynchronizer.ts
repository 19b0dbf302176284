import { AsyncResource } from "node:async_hooks";
import { MSG_FILE, VersionState } from "@/common/constants/fileItem";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { inChunks } from "@/common/utils/inChunks";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isClosed, wasSent } from "@/node/model/db_model/user_domain_model/fileRules";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import type { DriveComparison } from "@/node/service/sync/DriveComparison";
import type { FoundEntry } from "@/node/service/sync/matchFolders";
import { CopyBases } from "@/node/service/copies/CopyBases";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { traceCopies } from "@/node/service/sync/traceCopies";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { isEmptyFolder, pathBelow } from "@/node/service/disk/FileUtils";
import { isSureIdentity, look } from "@/node/service/disk/Stats";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import type { SignIn } from "@/node/service/login/SignIn";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { isAtWork, isGoingUp, type TransferState } from "@/node/service/transfer/TransferState";

const label = "DownStreamSynchronizer";
const entriesAtOnce = 128;
const hasEndedEarly = ({ step }: TransferState): boolean => step === "failed" || step === "stopped";

/** What is in a folder comes before it. */
function byDepth(rows: readonly FileItem[]): ReadonlyArray<readonly FileItem[]> {
  const levels = new Map<number, FileItem[]>();
  for (const row of rows) {
    const depth = row.allParentIds.length;
    const level = levels.get(depth);
    if (level) level.push(row);
    else levels.set(depth, [row]);
  }
  return [...levels].sort(([one], [other]) => other - one).map(([, level]) => level);
}

type DownStreamParts = {
  readonly signIn: Pick<SignIn, "tables" | "corpId" | "signal">;
  readonly local: LocalFiles;
  readonly conflicts: Pick<ConflictCopies, "keepPrivate" | "putAside" | "tell">;
  readonly restarter: Pick<UploadRestarter, "restartUploadMission">;
  readonly missions: Pick<MissionManager, "upload" | "download" | "del" | "forget" | "stateOf">;
  readonly comparison: Pick<DriveComparison, "findUnknown">;
  readonly fileEvents: Pick<FileEvents, "emit">;
  readonly rights: Pick<FileAuthManager, "getFileRoleInfo">;
  readonly reports: Pick<ReportManager, "oss">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/**
 * Lets the drive folder follow the server. What is left to do shows in the rows, so it may end at any moment and go on later; the ids
 * that it is given only tell where to look. Nobody has to wait for it, and it never fails.
 */
export class DownStreamSynchronizer {
  private readonly log = new Logger(label);
  private readonly files: SignIn["tables"]["files"];
  private readonly bases: CopyBases;
  /** Spaces that wait for their turn, with the entries that have changed. */
  private readonly waiting = new Map<string, Set<string>>();
  /** Callers may be in a transaction that is over by the time when their space has its turn. */
  private readonly ownContext = new AsyncResource(label);
  /** Spaces where something could not be done for now, with the new versions that wait there. */
  private readonly postponed = new Map<string, Set<string>>();
  private running?: Promise<void>;
  private isOpen = false;

  constructor(private readonly parts: DownStreamParts) {
    this.files = parts.signIn.tables.files;
    this.bases = new CopyBases(parts.local.disk);
  }

  /** Until then the drive folder is somebody else's, or not there. */
  open(): void {
    this.isOpen = true;
  }

  /** Completes when the space's turn is over. Calls that come before it are one. */
  async syncRoom(spaceId: string, fileIds: readonly string[]): Promise<void> {
    if (!this.isOpen) return;
    const ids = this.waiting.get(spaceId) ?? new Set();
    for (const id of fileIds) ids.add(id);
    this.waiting.set(spaceId, ids);
    this.running ??= this.ownContext.runInAsyncScope(() => this.work()).finally(() => (this.running = undefined));
    await this.running;
  }

  syncByRoomIdAndDirId(spaceId: string, _folderId: string): Promise<void> {
    return this.syncRoom(spaceId, []);
  }

  /** Folders may be open again, and disks answer. */
  retryPostponed(): void {
    const spaces = [...this.postponed];
    this.postponed.clear();
    for (const [spaceId, ids] of spaces) void this.syncRoom(spaceId, [...ids]);
  }

  private postpone(spaceId: string, fileIds: readonly string[] = []): void {
    const ids = this.postponed.get(spaceId) ?? new Set();
    for (const id of fileIds) ids.add(id);
    this.postponed.set(spaceId, ids);
  }

  get isIdle(): boolean {
    return !this.running;
  }

  async stop(): Promise<void> {
    this.isOpen = false;
    this.waiting.clear();
    this.postponed.clear(); // the next start looks everywhere
    await this.running;
  }

  private async work(): Promise<void> {
    for (let next = this.takeNext(); next; next = this.takeNext()) {
      const [spaceId, ids] = next;
      const { watchEvents } = this.parts.local;
      watchEvents.setDownSyncEvent(spaceId);
      try {
        await this.follow(spaceId, ids);
      } catch (error) {
        if (!this.parts.signIn.signal.aborted) this.log.error("syncRoom fail ", error);
        this.postpone(spaceId, [...ids]);
      } finally {
        watchEvents.deleteDownSyncEvent(spaceId);
      }
    }
  }

  private takeNext(): readonly [string, ReadonlySet<string>] | undefined {
    for (const next of this.waiting) {
      this.waiting.delete(next[0]);
      return next;
    }
    return undefined;
  }

  private async follow(spaceId: string, ids: ReadonlySet<string>): Promise<void> {
    const room = await this.parts.signIn.tables.rooms.getRoomByRoomId(spaceId);
    if (!room || !(await this.parts.local.disk.root.isThere())) return;
    await this.traceDeleted(room);
    await this.parts.local.paths.dropNumbers(spaceId);
    const misplaced = await this.files.getMisplacedFileItems(spaceId);
    if (misplaced.length > 0) {
      await this.parts.local.tree.follow({ spaceId });
      for (const row of await this.files.getFileItemById(misplaced.map(({ local_id = 0 }) => local_id)))
        await this.parts.restarter.restartUploadMission(row);
    }
    for (const level of byDepth(await this.getDeleted(spaceId)))
      for (const some of inChunks(level, entriesAtOnce)) await this.removeDeleted(some);
    if (room.canDownload()) await this.bringVersions(room, ids);
    else await this.leaveForbidden(await this.files.getOutOfDateFiles(spaceId), ids);
  }

  // What the server has deleted

  private async getDeleted(spaceId: string): Promise<readonly FileItem[]> {
    return (await this.files.getDeletedCopies(spaceId)).filter((row) => !this.isMoving(row));
  }

  /** What the member is moving to another space, or a folder around it, is gone here as well: the copy is about to go along. */
  private isMoving({ file_id, relativeIds }: FileItem): boolean {
    const { watchEvents } = this.parts.local;
    return [file_id, ...relativeIds.split(FileItem.RelativeIdSep)].some((id) => watchEvents.hasMoveEvent(id));
  }

  /** What the member has moved in the same moment is to go from where it is now. What is nowhere any more is forgotten. */
  private async traceDeleted(room: RoomItem): Promise<void> {
    const { disk, tree } = this.parts.local;
    const isMissing = async (row: FileItem): Promise<boolean> => row.diskPath !== "" && !(await disk.findCopyOf(row));
    const missing: FileItem[] = [];
    for (const some of inChunks(await this.getDeleted(room.space_id), entriesAtOnce)) {
      const areMissing = await Promise.all(some.map((row) => isMissing(row).catch(() => false)));
      missing.push(...some.filter((_row, at) => areMissing[at]));
    }
    if (missing.length === 0) return;
    try {
      const places = await this.findPlaces(missing, room);
      // A folder takes along what is in it.
      for (const row of missing.toReversed()) if (places.has(row)) await tree.noteMove(row, places.get(row)!.path);
      await disk.inTurn(async () => {
        const gone: FileItem[] = [];
        for (const [at, row] of (await this.files.readAgain(missing)).entries()) {
          // Somebody else may have noted the new place before it was looked for.
          const isNoted = places.has(missing[at]!) || row.diskPath !== missing[at]!.diskPath;
          if (!isNoted && (await isMissing(row))) gone.push(row);
        }
        await this.forget(gone);
      });
    } catch (error) {
      this.log.warn("what has become of deleted entries is found out later", error);
      this.postpone(room.space_id);
    }
  }

  private async findPlaces(missing: readonly FileItem[], room: RoomItem): Promise<ReadonlyMap<FileItem, FoundEntry>> {
    const places = new Map(traceCopies(missing, await this.parts.comparison.findUnknown(room)));
    for (const [row, { path, isFolder }] of places)
      if (!isFolder && !isSureIdentity(row.statIno) && !(await this.bases.hasContent(path, row))) places.delete(row);
    return places;
  }

  private async forget(rows: readonly FileItem[]): Promise<void> {
    for (const row of rows) row.forgetCopy();
    await this.files.fastUpdateStatIno(rows);
    await this.files.forgetDeleted(rows);
    // Their rows stay, and may be shown again.
    const closed = rows.filter(isClosed.holds);
    await this.parts.missions.del(
      closed.filter((row) => this.parts.missions.stateOf(row).step !== "none").map(({ local_id = 0 }) => local_id),
    );
    for (const row of closed) row.resetUnSync();
    await this.parts.missions.forget(closed);
  }

  /** What fails is left for the next turn. */
  private async removeDeleted(rows: readonly FileItem[]): Promise<void> {
    const paths = rows.map((row) => this.parts.local.disk.copyPath(row));
    const ends = await Promise.all(rows.map((row, at) => this.removeCopy(row, paths[at]!)));
    try {
      await this.forget(rows.filter((_row, at) => ends[at] !== undefined));
    } catch (error) {
      return this.log.error("copies of deleted entries are noted later", paths.length, paths[0], error);
    }
    const fresh = paths.filter((_path, at) => ends[at] === false); // the member's own, from now on
    this.parts.fileEvents.emit("PLACES_DOUBTED", fresh);
  }

  /** False when something of the member's own stays; undefined when it is left for later. */
  private async removeCopy(row: FileItem, path: string): Promise<boolean | undefined> {
    try {
      if (isAtWork(this.parts.missions.stateOf(row))) await this.endTransfers(row);
      const isGone = await (row.isDirectory() ? this.removeFolder(row, path) : this.parts.local.copies.withdraw(row));
      if (isGone !== false || !(await this.parts.local.privateFolder.isMeantFor(row))) return isGone;
      await this.parts.conflicts.keepPrivate(path);
      return true;
    } catch (error) {
      this.log.error("the copy of a deleted entry is left for later", path, error);
      this.postpone(row.space_id);
      return undefined;
    }
  }

  /** New files that come from outside the drive folder go on until the server refuses them: the member has to hear of it. */
  private async endTransfers(row: FileItem): Promise<void> {
    const columns = ["local_id", "file_id", "uploadFilePath"] as const;
    const inside = row.isDirectory() ? await this.files.getFieldsOfFilesInside(columns, row) : [row];
    const driveRoot = this.parts.local.disk.getDriveRoot();
    const ended = inside.filter(({ file_id, uploadFilePath }) => file_id !== "" || pathBelow(driveRoot, uploadFilePath));
    await this.parts.missions.del(ended.map(({ local_id = 0 }) => local_id));
  }

  /** Undefined while something in it has still to be dealt with, or it is not there; false when it holds something of the member's own. */
  private async removeFolder(row: FileItem, path: string): Promise<boolean | undefined> {
    if (path === "") return true;
    const { disk } = this.parts.local;
    if ((await this.files.hasCopiesInside(row)) || !(await disk.findCopyOf(row))) return undefined;
    if (await disk.documents.isInUse(path, true)) throw new Error("a program is saving there");
    return disk.inTurn(async () => {
      if (!(await disk.findCopyOf(row))) return undefined;
      if (!(await isEmptyFolder(path))) return false;
      disk.whiteList.addFileToWhiteList(path);
      await disk.remove(path);
      return true;
    });
  }

  // New versions

  private async bringVersions(room: RoomItem, ids: ReadonlySet<string>): Promise<void> {
    const { missions } = this.parts;
    const outdated = [...(await this.files.getOutOfDateFiles(room.space_id)), ...(await this.getOvertakenEdits(room))];
    const wanted: FileItem[] = [];
    const unsettled: FileItem[] = [];
    for (const row of outdated) {
      const state = missions.stateOf(row);
      const isUpload = state.direction === "up";
      if (isGoingUp(state)) this.log.info("skip upgrate download caused by it's a uploading file", row.name);
      else if (isUpload && state.step === "failed" && wasSent.holds(row)) unsettled.push(row);
      else if (isAtWork(state) || (!isUpload && hasEndedEarly(state) && !ids.has(row.file_id))) continue;
      else if (!(await this.tryToSettleEdit(row))) wanted.push(row);
    }
    await missions.upload(unsettled, label);
    const { privateFolder, tree } = this.parts.local;
    const limited = new Set<FileItem>();
    for (const row of wanted) if (await privateFolder.isMeantFor(row, tree.spaceFolder(row))) limited.add(row);
    const forbidden = await this.leaveForbidden([...limited], ids);
    const allowed = wanted.filter(({ local_id }) => !forbidden.has(local_id));
    for (const _row of allowed)
      this.parts.reports.oss({ itemname: "file_operate_sync/download", CropID: this.parts.signIn.corpId }, { biz: "file" });
    await missions.download(allowed, label);
  }

  /**
   * Finds those that the member may only look at: their copies stay as they are, and pages hear why. Answers the keys of their rows. Where
   * the server can't be asked it decides at the download.
   */
  private async leaveForbidden(rows: readonly FileItem[], ids: ReadonlySet<string>): Promise<ReadonlySet<number | undefined>> {
    const { rights, broadcast } = this.parts;
    const doubtful = rows.filter((row) => !row.role_info || ids.has(row.file_id)).map(({ file_id }) => file_id);
    try {
      for (const some of inChunks(doubtful, entriesAtOnce)) await rights.getFileRoleInfo(some);
    } catch (error) {
      this.log.warn("whether new versions may come is not known", doubtful.length, error);
    }
    const forbidden = (await this.files.readAgain(rows)).filter((row) => !row.canDownload());
    const news = forbidden.filter(({ file_id }) => doubtful.includes(file_id));
    if (news.length > 0) broadcast({ type: MSG_FILE.FILE_UPDATE, data: news });
    return new Set(forbidden.map(({ local_id }) => local_id));
  }

  /** Edits that could not go up must not keep colleagues' versions away. */
  private async getOvertakenEdits(room: RoomItem): Promise<readonly FileItem[]> {
    const edits = await this.files.getOvertakenEdits(room.space_id);
    return edits.filter((row) => row.hasRemoteContentChange(row) && this.parts.missions.stateOf(row).step !== "stopped");
  }

  async startDownloadFile(row: FileItem): Promise<void> {
    if (row.versionState === VersionState.Synced_UpToDate) {
      row.versionState = VersionState.Synced_OutOfDate;
      await this.files.updateVersionState(row);
    }
    await this.parts.missions.download([row], label);
  }

  private async tryToSettleEdit(row: FileItem): Promise<boolean> {
    try {
      return await this.settleEdit(row);
    } catch (error) {
      this.log.warn("a new version waits until the copy here can be judged", row.name, error);
      this.postpone(row.space_id, [row.file_id]);
      return true;
    }
  }

  /** Both sides have changed the file: the member's version gets a name of its own. Whether the server's is taken care of. */
  private async settleEdit(row: FileItem): Promise<boolean> {
    const { disk, copies } = this.parts.local;
    const path = disk.copyPath(row);
    const found = path === "" ? undefined : await look(path);
    // A program that is just saving would make one conflict copy after the other: the download waits for its end.
    if (!found || !copies.isQuiet(found) || !(await copies.hasLocalChange(row))) return false;
    if (await disk.checkFileWithSizeAndMd5(path, row.size, row.md5)) {
      lumiq.onEvent("offline_conflict_samefile", { fileId: row.file_id });
      row.forgetCopy();
      await this.files.fastUpdateStatIno(row);
      if (await copies.adopt(row)) return true;
    }
    const conflictPath = await this.parts.conflicts.putAside(row, "offline-change-file");
    if (conflictPath === undefined) void this.syncRoom(row.space_id, [row.file_id]);
    if (!conflictPath) return true;
    this.parts.fileEvents.emit("PLACES_DOUBTED", [conflictPath]); // where the member may write it goes up
    await this.parts.conflicts.tell(row, conflictPath);
    return true;
  }
}
