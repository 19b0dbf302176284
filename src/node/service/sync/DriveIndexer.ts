import { open } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import { MSG_FILE, VersionAction, VersionState } from "@/common/constants/fileItem";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { markFileName } from "@/common/node/encodeFileName";
import { inChunks } from "@/common/utils/inChunks";
import { DriveResult } from "@/common/wire/results";
import { baseColumns, type FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import type { ConflictCopies } from "@/node/service/sync/ConflictCopies";
import type { Disclosure } from "@/node/service/sync/Disclosure";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { DriveFileFilter } from "@/node/service/disk/DriveFileFilter";
import type { DriveLists } from "@/node/service/sync/DriveLists";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { EarlyUploads } from "@/node/service/sync/EarlyUploads";
import type { FsWatchEventLevel } from "@/node/service/sync/fsEvents";
import { LostCopies } from "@/node/service/sync/LostCopies";
import { foldersAbove } from "@/node/service/sync/matchFolders";
import { NewEntries } from "@/node/service/sync/NewEntries";
import { findFolderOf, PathType, type PathParser, type ServedFolder } from "@/node/service/sync/PathParser";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { FileManager } from "@/node/service/file/FileManager";
import type { FileOperator } from "@/node/service/file/FileOperator";
import { PermissionError } from "@/node/service/file/PermissionError";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import { CopyBases } from "@/node/service/copies/CopyBases";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import { longestSaveMs } from "@/node/service/disk/OpenDocuments";
import { identityOf, isOfKind, isOtherFolder, isSureIdentity, look, stateOf, type FileState } from "@/node/service/disk/Stats";
import type { SignIn } from "@/node/service/login/SignIn";
import { type HttpError, isRefusal, isUnanswered } from "@/node/service/rest/HttpError";
import type { MissionInitiator } from "@/node/service/file/MissionInitiator";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { UploadSource } from "@/node/service/transfer/MissionRows";
import { isGoingUp } from "@/node/service/transfer/TransferState";

const { Synced_LocalChanged, Synced_OutOfDate, Synced_UpToDate } = VersionState;
const label = "DriveIndexer";
const foldersAtOnce = 8;
const filesAtOnce = 8;
/** Whether a program is still at a new file. To ask that takes the system a while. */
const lookAgainMs = 10_000;

/** What was there when it was listed: a list is about to tell what becomes of all that is in it. */
const isGone = ({ ret }: HttpError): boolean => ret === DriveResult.noSuchFile || ret === DriveResult.noSuchSpace;

/** A browser gives it its own name once it is whole. */
const isHalfDownload = (path: string): boolean => /\.(?:part|crdownload)$/i.test(path);

/** Whether the program calls a file so that has to leave its place: "plan(1).txt". */
const isNumbered = (name: string, earlier: string): boolean =>
  (name.match(/\(\d+\)/g) ?? []).some((mark) => markFileName(earlier, mark) === name);

type IndexerParts = {
  readonly signIn: SignIn;
  readonly local: LocalFiles;
  readonly parser: PathParser;
  readonly lists: Pick<DriveLists, "ensureListed" | "noteNew">;
  readonly request: Pick<FileListRequest, "findClosed" | "followLoss">;
  readonly conflicts: ConflictCopies;
  readonly disclosure: Pick<Disclosure, "findOpen">;
  readonly boxes: DriveBoxes;
  readonly manager: Pick<FileManager, "noteGone">;
  readonly operator: Pick<FileOperator, "takeDirectory" | "rename" | "moveInSameSpace">;
  readonly rights: Pick<FileAuthManager, "isUploadableFolder">;
  readonly missions: Pick<MissionManager, "noteSources" | "stateOf" | "upload">;
  readonly initiator: Pick<MissionInitiator, "uploadFilePaths">;
  readonly restarter: Pick<UploadRestarter, "restartUploadMission">;
  readonly earlyUploads: Pick<EarlyUploads, "replace">;
  readonly reports: Pick<ReportManager, "oss">;
  readonly fileEvents: Pick<FileEvents, "emit">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
  /** The system's file browser shows the drive folder's state anew. */
  readonly refreshFinderSync: () => void;
};

/** `row` as it was when the file was judged. */
type Edit = { readonly row: FileItem; readonly path: string };

/** Carries out on the server what the member does in the drive folder. Fails when the server refuses or can't be reached. */
export class DriveIndexer {
  private readonly log = new Logger(label);
  private readonly bases: CopyBases;
  private readonly files: SignIn["tables"]["files"];
  private readonly newEntries = new NewEntries();
  private readonly lostCopies: LostCopies;
  /** Folders that the server has just made, by their ids: the member may put there what they may put above. */
  private readonly made = new Set<string>();
  /** Where something could not be moved because its folder was not known. */
  private readonly homeless = new Set<string>();
  /** New files that have to wait for the programs that are at them. */
  private readonly beingMade = new Map<string, { readonly firstAt: number; nextLook?: NodeJS.Timeout }>();

  constructor(private readonly parts: IndexerParts) {
    this.bases = new CopyBases(parts.local.disk);
    this.files = parts.signIn.tables.files;
    this.lostCopies = new LostCopies(this.files, parts.request);
  }

  get lastConflictFilepaths(): readonly string[] {
    return this.parts.conflicts.lastConflictFilepaths;
  }

  // New entries

  /** All of one folder: they are asked for and handed over together. */
  async createFileOrDirectory(chosen: OneOrMore<string>): Promise<void> {
    const paths = toList(chosen);
    const folder = await findFolderOf(this.parts.parser, paths[0]!);
    if (!folder) return this.log.warn("new entries wait for their folder", dirname(paths[0]!));
    const wanted: string[] = [];
    for (const path of paths) if (await this.newEntries.mayTry(path)) wanted.push(path);
    if (wanted.length === 0) return;
    // They may be there already: from another machine, or from before the program ended.
    await this.parts.lists.ensureListed(folder.spaceId, folder.id);
    const [folders, uploads]: [string[], string[]] = [[], []];
    const adopted: FileItem[] = [];
    const edits: Edit[] = [];
    const moved = await this.findMoved(wanted, folder.spaceId);
    const closed = (await this.files.getClosedAt(wanted)).map((row) => this.parts.local.disk.localPath(row));
    // What is in a folder that the server has just made was looked at before that.
    if (!this.made.has(folder.id)) closed.push(...(await this.lostCopies.findClosed(wanted, folder)));
    this.parts.fileEvents.emit("PLACES_DOUBTED", moved);
    for (const path of wanted) {
      if (moved.includes(path)) continue;
      const found = await look(path);
      const row = found?.isDirectory() ? undefined : await this.findVacant(path);
      if (!found) continue;
      if (row && (await this.parts.local.copies.adopt(row))) adopted.push(row);
      else if (closed.includes(path) || (row && (await this.isRestrictedVersion(row))))
        await this.parts.conflicts.keepPrivate(path, identityOf(found));
      else if (found.isDirectory()) folders.push(path);
      else if (row && row.baseStoreId !== "" && row.baseStoreId === row.store_id) edits.push({ row, path });
      else uploads.push(path);
    }
    if (adopted.length > 0) this.parts.broadcast({ type: MSG_FILE.FILE_UPDATE, data: adopted });
    // After this: what the server has is known again, in a new store, whether or not the member may change it.
    if (!(await this.takesUploads(folder)))
      return this.refuse([...(await this.claimFolders(folders)), ...edits.map(({ path }) => path), ...uploads]);
    const open = await this.parts.disclosure.findOpen([...folders, ...uploads], folder);
    await this.createFolders(
      folders.filter((path) => open.has(path)),
      folder,
    );
    await this.uploadVersions(edits);
    await this.uploadFiles(
      uploads.filter((path) => open.has(path)),
      folder.spaceId,
      folder.id,
    );
  }

  /**
   * Whether what lies at the place of the row, which has no copy here, is one of a file that not everybody may have. Of which version it was
   * made a new store doesn't know.
   */
  private async isRestrictedVersion(row: FileItem): Promise<boolean> {
    return row.baseStoreId !== row.store_id && this.parts.local.privateFolder.isMeantFor(row);
  }

  /**
   * Files that only seem new: since the comparison they have become known, at a place that is empty now. A colleague has renamed their
   * folder while they went up.
   */
  private async findMoved(paths: readonly string[], spaceId: string): Promise<readonly string[]> {
    const found = await Promise.all(paths.map(async (path) => [path, await look(path)] as const));
    const files = new Map(
      found.flatMap(([path, stats]) => (stats?.isFile() ? [[identityOf(stats), { path, state: stateOf(stats) }] as const] : [])),
    );
    const copies = await this.files.findCopiesByIdentity(spaceId, [...files.keys()]);
    const room = copies.length > 0 ? await this.parts.signIn.tables.rooms.getRoomByRoomId(spaceId) : null;
    if (!room) return [];
    const top = this.parts.local.disk.localPath(room);
    const empty: string[] = [];
    for (const copy of copies) {
      const { path, state } = files.get(copy.statIno)!;
      if (await look(join(top, copy.diskPath))) continue;
      const row = await this.files.getFileItemById(copy.local_id);
      if (row && (await this.bases.isMovedCopy(row, path, state))) empty.push(path);
    }
    return empty;
  }

  /** The file that belongs there and has no copy on this machine. */
  private async findVacant(path: string): Promise<FileItem | undefined> {
    const row = await this.files.getFileByLocalPath(path);
    return row?.isFile() && row.diskPath === "" && !row.isUploadingFileItem() ? row : undefined;
  }

  /**
   * One that the server refuses keeps back no others, and the next comparison of everything tries it again. Fails when the server can't be
   * reached, and then only once nothing is under way.
   */
  private async createFolders(paths: readonly string[], parent: ServedFolder): Promise<void> {
    for (const part of inChunks(paths, foldersAtOnce)) {
      const ends = await Promise.allSettled(part.map((path) => this.createFolder(path, parent)));
      const failures = ends.flatMap((end, at) =>
        end.status === "rejected" ? [{ path: part[at]!, error: end.reason as unknown }] : [],
      );
      for (const { path, error } of failures) {
        this.log.warn("a new folder is not on the server", error);
        if (error instanceof PermissionError) await this.refuse([path]);
        else if (isRefusal(error) && !isGone(error as HttpError)) this.parts.boxes.showNotMade(path);
      }
      const lost = failures.find(({ error }) => isUnanswered(error));
      if (lost) throw lost.error;
    }
  }

  /** Those that the server has are its copies. Answers the others. */
  private async claimFolders(paths: readonly string[]): Promise<readonly string[]> {
    const { fileEvents, local, parser } = this.parts;
    const others: string[] = [];
    for (const path of paths) {
      const { pathType, entity } = await parser.parsePath(path);
      const isKnown = pathType === PathType.FilePath && entity.isDirectory();
      if (isKnown && entity.diskPath === "") await local.paths.mkdirForFileItem(entity);
      if (isKnown && local.disk.copyPath(entity) === path) fileEvents.emit("PLACES_DOUBTED", [path]);
      else others.push(path);
    }
    return others;
  }

  /** Alone: something may have been moved into it that the server has already. What else is in it is looked at once it is there. */
  private async createFolder(path: string, { spaceId, id }: ServedFolder): Promise<void> {
    const { fileEvents, local, operator, parser, signIn } = this.parts;
    // A file that came there meanwhile would have it step aside, and what steps aside is new.
    await local.tree.whileReserved([path], async () => {
      if (!(await look(path))?.isDirectory()) return; // it has done so already
      // One look for both: a listing may note at any moment which one it is.
      const { pathType, entity } = await parser.parsePath(path);
      if (pathType === PathType.FilePath && entity.isDirectory() && entity.diskPath === "") {
        await local.paths.mkdirForFileItem(entity);
        if (entity.diskPath === "") return;
      } else if (pathType !== PathType.FilePath || local.disk.copyPath(entity) !== path) {
        const { file_id: madeId } = await operator.takeDirectory(path, signIn.corpId, spaceId, id);
        this.made.add(madeId);
        this.parts.lists.noteNew(madeId);
        await this.newEntries.noteSent(path);
      } else if (!entity.isDirectory()) return; // the file that it has replaced is seen to first
      fileEvents.emit("PLACES_DOUBTED", [path]);
    });
  }

  /** New files, and new versions of those that are there. */
  private async takesUploads({ spaceId, id }: ServedFolder): Promise<boolean> {
    if (id !== spaceId && this.made.delete(id)) return true;
    if (id !== spaceId)
      return this.parts.rights.isUploadableFolder(id).catch(async (error: unknown) => {
        if (isGone(error as HttpError)) await this.parts.request.followLoss(id);
        throw error;
      });
    const room = await this.parts.signIn.tables.rooms.getRoomByRoomId(spaceId);
    return room !== null && !room.isReadOnly();
  }

  /** Undefined when the folder is gone: a list is about to tell what becomes of its files, and those of others need not wait for it. */
  private async takesVersions(folder: ServedFolder): Promise<boolean | undefined> {
    try {
      return await this.takesUploads(folder);
    } catch (error) {
      if (!isRefusal(error)) throw error;
      this.log.warn("edits wait until it is known what has become of their folder", folder.id, error);
      return undefined;
    }
  }

  /** The member's rights have grown. */
  forgetRefusals(): void {
    this.newEntries.forgetRefusals();
  }

  /** They stay where they are, for this member alone. */
  private async refuse(wanted: readonly string[]): Promise<void> {
    const paths: string[] = [];
    // A list that has come meanwhile may have made known what the server has.
    for (const path of wanted) if (!(await this.findCopy(path))) paths.push(path);
    if (paths.length === 0) return;
    this.log.info("the folder takes no new entries", paths.length, paths[0]);
    for (const path of paths) await this.newEntries.noteRefused(path);
    for (const path of paths) if (!this.lastConflictFilepaths.includes(path)) this.parts.boxes.showNotTaken(path);
  }

  async uploadFile(path: string, spaceId: string, folderId: string): Promise<void> {
    const { pathType, entity } = await this.parts.parser.parsePath(path);
    if (pathType === PathType.FilePath && entity.diskPath !== "") await this.uploadVersions([{ row: entity, path }]);
    else await this.uploadFiles([path], spaceId, folderId);
  }

  private uploadFiles(paths: readonly string[], spaceId: string, folderId: string): Promise<void> {
    return this.parts.local.tree.whileReserved(paths, () => this.uploadReserved(paths, spaceId, folderId));
  }

  private async uploadReserved(paths: readonly string[], spaceId: string, folderId: string): Promise<void> {
    const { disk } = this.parts.local;
    const isRestrictedNear = (await this.files.listRestricted(folderId)).length > 0;
    const wanted: string[] = [];
    for (const path of paths) {
      // The server's file may have come there meanwhile: then the member's has another name.
      if (await this.findCopy(await disk.findSpelling(path))) continue;
      if ((isHalfDownload(path) || isRestrictedNear) && (await this.isBeingMade(path))) continue;
      if ((await DriveFileFilter.filter(path)) && (await this.isFree(path))) wanted.push(path);
    }
    if (wanted.length === 0) return;
    const earlier = new Map((await this.files.getUploadsFrom(dirname(wanted[0]!))).map((row) => [row.uploadFilePath, row]));
    // One that has failed goes on: a second one beside it would be a second file.
    const again = wanted.flatMap((path) => earlier.get(path) ?? []);
    const stopped = again.filter((row) => !isGoingUp(this.parts.missions.stateOf(row)));
    await this.parts.missions.upload(stopped, label);
    const added = wanted.filter((path) => !earlier.has(path));
    if (added.length === 0) return;
    this.report("file_operate_upload/drive");
    await this.parts.initiator.uploadFilePaths(added, spaceId, folderId, null, label);
    for (const path of added) await this.newEntries.noteSent(path);
  }

  /** Beside a restricted file it may become its next version. But some programs never let go of a file of their own. */
  private async isBeingMade(path: string): Promise<boolean> {
    const known = this.beingMade.get(path) ?? { firstAt: performance.now() };
    const mayWait = isHalfDownload(path) || performance.now() - known.firstAt < longestSaveMs;
    if (!mayWait || !(await this.parts.local.disk.documents.isBeingMade(path))) {
      clearTimeout(known.nextLook);
      this.beingMade.delete(path);
      return false;
    }
    known.nextLook ??= setTimeout(() => {
      known.nextLook = undefined;
      this.parts.fileEvents.emit("PLACES_DOUBTED", [path]);
    }, lookAgainMs).unref();
    this.beingMade.set(path, known);
    return true;
  }

  /** Of a file that another program keeps to itself the turn comes when that is done. One that is only read goes up all the same. */
  private async isFree(path: string): Promise<boolean> {
    try {
      await (await open(path, "r+")).close();
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EBUSY") return true;
      const lookAgain = (): void => this.parts.fileEvents.emit("PLACES_DOUBTED", [path]);
      this.parts.local.disk.ensureFileNotLocked(path).then(lookAgain, () => {}); // the member's next write is noticed
      return false;
    }
    return true;
  }

  private async uploadVersions(edits: readonly Edit[]): Promise<void> {
    if (edits.length === 0) return;
    const paths = edits.map(({ path }) => path);
    await this.parts.local.tree.whileReserved(paths, () => this.uploadReservedVersions(edits));
  }

  private async uploadReservedVersions(edits: readonly Edit[]): Promise<void> {
    const known = await this.files.getFileItemById(edits.map(({ row }) => row.local_id!));
    const current = new Map(known.map((row) => [row.local_id, row]));
    const rows: FileItem[] = [];
    const sources: UploadSource[] = [];
    for (const { row: judged, path } of edits) {
      const row = current.get(judged.local_id);
      // While it was read, it may have been put aside for a colleague's version, which is there by now.
      if (!row || baseColumns.some((column) => row[column] !== judged[column])) {
        this.parts.fileEvents.emit("PLACES_DOUBTED", [path]);
        continue;
      }
      if (row.versionState === Synced_UpToDate) row.performVersionAction(VersionAction.UpToDate_trigger_LocalChange);
      else if (row.versionState === Synced_OutOfDate) row.performVersionAction(VersionAction.OutOfDate_trigger_LocalChange);
      else row.versionState = Synced_LocalChanged; // a file that was taken away and has come back
      rows.push(row);
      sources.push({ fileItemId: row.local_id!, filePath: path });
    }
    await this.files.updateVersionState(rows);
    await this.parts.missions.noteSources(sources);
    await this.parts.missions.upload(rows, label);
  }

  // Edits

  async overrideUploadFile(paths: OneOrMore<string>): Promise<void> {
    const found: Edit[] = [];
    for (const some of inChunks(toList(paths), filesAtOnce))
      for (const edit of await Promise.all(some.map((path) => this.findEdit(path)))) if (edit) found.push(edit);
    const edits: Edit[] = [];
    const answers = new Map<string, Promise<boolean | undefined>>();
    for (const { row, path } of found) {
      const answer = answers.get(row.father_id) ?? this.takesVersions({ spaceId: row.space_id, id: row.father_id });
      answers.set(row.father_id, answer);
      const isTaken = await answer;
      if (isTaken) edits.push({ row, path });
      else if (isTaken === false)
        await this.keepAside(row, row.isRootItem() ? "conflict-of-readonly-space" : "conflict-of-readonly-file");
    }
    if (edits.length > 0) this.report("file_operate_sync/upload");
    await this.uploadVersions(edits);
  }

  /** Undefined when the server has the content already. After a change of rights alone that is so for each file of a folder. */
  private async findEdit(path: string): Promise<Edit | undefined> {
    const { pathType, entity: row } = await this.parts.parser.parsePath(path);
    if (pathType !== PathType.FilePath || row.diskPath === "") {
      this.log.warn("an edit of a file that is not known", path);
      return undefined;
    }
    const isEdit =
      !isGoingUp(this.parts.missions.stateOf(row)) && (await this.isFree(path)) && (await this.hasNewContent(row, path));
    return isEdit ? { row, path } : undefined;
  }

  private async keepAside(row: FileItem, source: string): Promise<void> {
    const path = await this.parts.conflicts.putAside(row, source);
    if (path) this.parts.boxes.showKeptAside(path);
  }

  /** By its digest: times can be put back. What has only been touched is noted, so that nobody reads it again. */
  private async hasNewContent(row: FileItem, path: string): Promise<boolean> {
    const found = await look(path);
    if (!found?.isFile()) return false;
    if (!(await this.bases.hasContent(path, row))) return !(await this.isServed(row, path, stateOf(found)));
    await this.parts.local.copies.noteTouched(row, stateOf(found));
    if (row.versionState !== Synced_LocalChanged) return false;
    row.performVersionAction(VersionAction.LocalChange_trigger_UpToDate); // the edit was taken back
    await this.files.updateVersionState(row);
    return false;
  }

  /** The server's newer version is the member's own: it got there while the drive folder was away. To send it again would make a conflict. */
  private async isServed(row: FileItem, path: string, state: FileState): Promise<boolean> {
    const { copies, disk } = this.parts.local;
    if (row.store_id === row.baseStoreId || !(await disk.checkFileWithSizeAndMd5(path, row.size, row.md5))) return false;
    await copies.place(row, path, state);
    return true;
  }

  // What is gone

  /** Nothing is deleted on the server: the entries are no longer kept on this machine. */
  async deleteFileOrDirectory(paths: OneOrMore<string>, movedTo: string | null = null): Promise<void> {
    const rows: FileItem[] = [];
    for (const path of toList(paths)) {
      this.log.info("DriveIndex handle delete", path, movedTo ?? "");
      const found = await look(path);
      const { pathType, entity } = await this.parts.parser.parsePath(path);
      // A file may have taken the place of a folder, or a folder that of a file.
      const isOther =
        pathType === PathType.FilePath &&
        (!isOfKind(found, entity.isDirectory()) || (entity.isDirectory() && isOtherFolder(found, entity.statIno)));
      // A newer version may have come to another place meanwhile.
      const isElsewhere =
        pathType === PathType.FilePath && entity.diskPath !== "" && this.parts.local.disk.copyPath(entity) !== path;
      if ((found && !isOther) || isElsewhere) this.log.warn("it is there again", path);
      else if (pathType === PathType.FilePath) rows.push(entity);
      else if (pathType !== PathType.None)
        await this.bringBack(path, pathType === PathType.DriveRoot, pathType === PathType.RoomPath ? entity.roomId : "");
    }
    const copies = rows.filter((row) => row.diskPath !== "" || row.versionState === Synced_OutOfDate);
    const coming = copies.filter((row) => row.isFile() && !row.hasWholeCopy());
    for (const row of coming) await this.parts.conflicts.resetFileItemAndDownloadItAgain(row);
    const left = copies.filter((row) => !coming.includes(row));
    if (left.length === 0) return;
    await this.parts.manager.noteGone(left.map(({ local_id = 0 }) => local_id));
    const folders = left.filter((row) => row.isDirectory());
    for (const folder of folders) await this.forgetFolders(folder);
    const other = movedTo === null ? undefined : await this.findCopy(movedTo);
    if (movedTo === null || !other) return;
    for (const row of left) {
      const isSame = isSureIdentity(row.statIno) || (await this.bases.hasContent(movedTo, row));
      if (!isSame) continue;
      const isSent = await this.bases.seemsUnchanged(other, movedTo).catch(() => false); // a program may still be writing
      await this.parts.earlyUploads.replace(row, other, isSent);
    }
  }

  private async forgetFolders(folder: FileItem): Promise<void> {
    const folders = [folder, ...(await this.files.getFoldersOfSubtree(folder))];
    for (const row of folders) row.forgetCopy();
    await this.files.fastUpdateStatIno(folders);
  }

  private async bringBack(path: string, isDriveRoot: boolean, spaceId: string): Promise<void> {
    const { disk } = this.parts.local;
    disk.whiteList.addFileToWhiteListRecursively(path);
    await disk.mkdir(path, spaceId);
    if (isDriveRoot) this.parts.refreshFinderSync();
  }

  // Names and places

  async renameFolderOrFile(oldPath: string, newPath: string): Promise<void> {
    const row = await this.findTaken(oldPath, newPath);
    if (!row) return this.log.error("DriveIndex handle rename, no row of", oldPath);
    const { operator, local } = this.parts;
    const newName = basename(newPath);
    // It was making way for another one when the program ended.
    if (row.diskPath !== row.relativePath && isNumbered(newName, basename(oldPath))) return local.tree.noteMove(row, newPath);
    await this.orPutBack(oldPath, newPath, () => operator.rename(row.file_id, row.corpId, newName, true));
    // Where the server had that name already, or before the program ended.
    const now = await this.files.getFileItemById(row.local_id!);
    if (now && now.diskPath === row.diskPath) await local.tree.noteMove(now, newPath);
    this.report("file_operate_rename/sync");
    this.log.info("DriveIndex handle rename", oldPath, newPath);
    const { DRIVE_UPDATE: type, DRIVE_UPDATE_REANME } = SSE_TYPE;
    const place = { spaceId: row.space_id, dirId: row.father_id, fileId: row.file_id };
    this.parts.broadcast({ type, data: { type: DRIVE_UPDATE_REANME, ...place, newName, oldName: basename(oldPath) } });
  }

  /**
   * To another folder of the same space, perhaps under another name. False when that is not known: a new one has perhaps got another
   * name from the server meanwhile, and what is in it has gone along. Fails when it is not known the next time either.
   */
  async moveFolderOrFile(oldPath: string, newPath: string): Promise<boolean> {
    const row = await this.findTaken(oldPath, newPath);
    if (!row) {
      this.log.error("DriveIndex handle move, no row of", oldPath);
      return true;
    }
    const folder = await findFolderOf(this.parts.parser, newPath);
    if (!folder) {
      this.log.warn("DriveIndex handle move, the folder is not known", newPath);
      if (!this.homeless.delete(newPath)) this.homeless.add(newPath);
      // Perhaps the server refuses the folder: whoever looked again at once would ask it without end.
      else if (!(await this.freePlaceAbove(newPath))) throw new Error("the folder is still not known");
      return false;
    }
    const { operator, local } = this.parts;
    const { space_id: spaceId, file_id: fileId, father_id } = row;
    if (folder.id !== father_id)
      await this.orPutBack(oldPath, newPath, () => operator.moveInSameSpace([fileId], row.corpId, folder.id, spaceId, true));
    const moved = await this.files.getFileItemById(row.local_id!);
    if (moved && (await look(newPath))) await local.tree.noteMove(moved, newPath);
    if (basename(oldPath) !== basename(newPath))
      await this.orPutBack(oldPath, newPath, () => operator.rename(fileId, row.corpId, basename(newPath), true));
    this.report("file_operate_move/sync");
    this.log.info("DriveIndex handle move", oldPath, newPath);
    const { DRIVE_UPDATE: type, DRIVE_UPDATE_ADD, DRIVE_UPDATE_DELETE } = SSE_TYPE;
    this.parts.broadcast({ type, data: { type: DRIVE_UPDATE_ADD, spaceId, dirId: folder.id, fileId } });
    this.parts.broadcast({ type, data: { type: DRIVE_UPDATE_DELETE, spaceId, dirId: father_id, fileId } });
    return true;
  }

  /**
   * A file may have been moved into a new folder that has its old name: on the server one would wait for the other. So the folder gets a
   * name of its own. Answers whether that was so.
   */
  private async freePlaceAbove(path: string): Promise<boolean> {
    const { disk } = this.parts.local;
    for (const folder of foldersAbove(path)) {
      if (!(await this.findCopy(folder))?.isFile()) continue;
      return disk.inTurn(async () => {
        if (!(await look(folder))?.isDirectory()) return false;
        return (await disk.rename(folder, await disk.findFreePath(folder))) === "done";
      });
    }
    return false;
  }

  /**
   * What the member has taken from there. Since the comparison a colleague's file may have come to the place: that stays, and the next
   * comparison knows where the member's was.
   */
  private async findTaken(oldPath: string, newPath: string): Promise<FileItem | undefined> {
    const row = await this.findCopy(oldPath);
    const there = row && (await look(oldPath));
    if (!there || identityOf(there) !== row.statIno) return row;
    return (await this.parts.local.disk.sameFile(oldPath, newPath)) ? row : undefined; // another spelling of its name
  }

  private async findCopy(path: string): Promise<FileItem | undefined> {
    const { pathType, entity } = await this.parts.parser.parsePath(path);
    // The copy of the one that belongs there may lie beside it, under a number.
    return pathType === PathType.FilePath && this.parts.local.disk.copyPath(entity) === path ? entity : undefined;
  }

  /** What the server refuses is undone. When it can't be reached the next comparison finds the wish again. */
  private async orPutBack(oldPath: string, newPath: string, change: () => Promise<unknown>): Promise<void> {
    try {
      await change();
    } catch (error) {
      if (isRefusal(error)) await this.putBack(oldPath, newPath);
      if (isRefusal(error) && !(error instanceof PermissionError)) this.parts.boxes.showPutBack(oldPath);
      throw error;
    }
  }

  /** What the member has made there meanwhile gets another name, and is new. */
  private async putBack(from: string, to: string): Promise<void> {
    const { disk } = this.parts.local;
    await disk.inTurn(async () => {
      const isTaken = (await look(to)) && (await look(from)) && !(await disk.sameFile(from, to));
      if (isTaken) await this.stepAside(from);
      await disk.rename(to, from);
    });
  }

  private async stepAside(path: string): Promise<void> {
    const { disk } = this.parts.local;
    const free = await disk.findFreePath(path);
    await disk.rename(path, free);
    disk.whiteList.deleteWhiteList(path, free); // the watcher is to find it
  }

  // Folders that the program owns, and refusals

  /** A file or link that the member has put in the place of such a folder makes way. */
  async clearPlace(path: string): Promise<void> {
    const { disk } = this.parts.local;
    await disk.inTurn(async () => {
      const there = await look(path);
      if (there && !there.isDirectory()) await disk.rename(path, await disk.findFreePath(path));
    });
  }

  async deleteImportantDirectory(from: string, to: string, level: FsWatchEventLevel): Promise<void> {
    await this.putBack(from, to);
    this.parts.refreshFinderSync();
    this.parts.boxes.showFor(level, dirname(from) === dirname(to));
  }

  /** Without paths nothing moves. */
  async showDialogForPermission(from = "", to = ""): Promise<void> {
    this.log.info("showDialogForPermission", from, to);
    if (from !== "" && to !== "" && (await look(to))) await this.putBack(from, to);
    this.parts.boxes.show("notAllowed");
  }

  createFileInReadOnlyRoom(path: string): void {
    this.log.info("createFileInReadOnlyRoom", path);
    this.parts.boxes.show("readOnlySpace");
  }

  // For the other direction

  conflictFilepath(path: string, source = ""): Promise<string> {
    return this.parts.conflicts.conflictFilepath(path, source);
  }

  resetFileItemAndDownloadItAgain(row: FileItem): Promise<void> {
    return this.parts.conflicts.resetFileItemAndDownloadItAgain(row);
  }

  restartUploadMission(row: FileItem): Promise<void> {
    return this.parts.restarter.restartUploadMission(row);
  }

  private report(itemname: string): void {
    this.parts.reports.oss({ itemname, CropID: this.parts.signIn.corpId }, { biz: "file" });
  }
}
