import { basename, join } from "node:path";
import { VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_ObjectStatus, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { StringUtils } from "@/node/lib/StringUtils";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { isOutdated } from "@/node/service/filelist/FileInfoSaver";
import type { FileOperatorParts } from "@/node/service/file/FileOperatorParts";
import { UploadsOfMovedFolders } from "@/node/service/file/UploadsOfMovedFolders";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import { isComingDown } from "@/node/service/transfer/TransferState";

const { Synced_OutOfDate, Synced_UpToDate } = VersionState;

/** More entries take the server so long that it does them as a task. */
const mostAtOnce = 500;

/** What makes way on the server, and how it goes from here. */
type Replaced = { readonly rows: readonly FileItem[]; readonly removeHere: () => Promise<void> };

/** Moves files and folders on the server, then their rows and copies. */
export class FileMover {
  private readonly log = new Logger("FileOperator");
  private readonly tables: FileOperatorParts["signIn"]["tables"];
  private readonly uploads: UploadsOfMovedFolders;

  constructor(
    private readonly parts: FileOperatorParts,
    builder: FileItemBuilder,
  ) {
    this.tables = parts.signIn.tables;
    this.uploads = new UploadsOfMovedFolders(parts, builder);
  }

  /** With `replaced` they take the places of others of the same name. */
  async move(
    fileIds: readonly string[],
    corpId: string,
    folderId: string,
    spaceId: string,
    fromDriveWatcher = false,
    replaced?: Replaced,
  ): Promise<void> {
    if (fileIds.length === 0) return;
    try {
      for (const [from, ids] of await this.splitBySpace(fileIds, spaceId)) {
        const room = await this.tables.rooms.getRoomByRoomId(from);
        if (from === spaceId) await this.moveInSameSpace(ids, corpId, folderId, spaceId, fromDriveWatcher, replaced);
        else if (room?.isLettrioRoom()) await this.moveListed(ids, corpId, folderId, spaceId);
        else await this.moveToOtherSpace(ids, corpId, folderId, spaceId, await this.takesLong(ids, from), replaced);
      }
    } catch (error) {
      this.parts.news.notDone("FILE_MOVE_ERROR", error, fileIds);
      throw error;
    }
  }

  /** From the watcher the member has moved the copies already, under the names that they had. */
  async moveInSameSpace(
    fileIds: readonly string[],
    corpId: string,
    folderId: string,
    spaceId: string,
    fromDriveWatcher = false,
    replaced?: Replaced,
  ): Promise<true> {
    const { server, news, local, turns } = this.parts;
    const { files } = this.tables;
    return this.marked(fileIds, folderId, spaceId, async () => {
      const before = await this.read(fileIds);
      const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
      const rows = await turns.getQueue(spaceId).add(async () => {
        const { files: records } = replaced
          ? await server.move(target, true)
          : await server.manage({ ...target, func: Func.kFileMove });
        if (replaced) await this.noteDeleted(replaced.rows); // their names are free from then on
        news.left(fileIds);
        return this.noteMoved(fileIds, folderId, records);
      });
      await replaced?.removeHere(); // not in the space's turn: the disk's may wait for that
      if (fromDriveWatcher) {
        const folder = await files.getFileItemByRemoteFileId(folderId);
        for (const row of before) {
          const target = folder ? local.disk.copyPath(folder) : local.tree.spaceFolder(row);
          if (row.diskPath !== "") await local.tree.noteMove(row, join(target, basename(row.diskPath)));
        }
      }
      await local.tree.follow(rows);
      const moved = await this.read(fileIds);
      news.gone(before);
      news.added(moved);
      for (const row of moved) await this.parts.restarter.restartUploadMission(row);
      return true as const;
    });
  }

  /** By the member: without a name they would count as closed to them. */
  async noteDeleted(rows: readonly FileItem[]): Promise<void> {
    const deletion = { file_status: Vldiskfilecomm_ObjectStatus.kObjectDeleted, recycle_del_vid: this.parts.signIn.vid };
    const deleted = rows.map((row) => Object.assign(row, deletion));
    await this.tables.files.updateColumns(deleted, ["file_status", "recycle_del_vid"]);
  }

  /** Together: the folder may get another name or place at the same time. */
  private async noteMoved(
    fileIds: readonly string[],
    folderId: string,
    records: readonly Vorlix_FileInfo[],
  ): Promise<readonly FileItem[]> {
    const { files } = this.tables;
    const answers = new Map(records.map((record) => [record.file_id, record]));
    const store = await files.getSqliteHelper();
    return store.runTogether(async () => {
      const rows = await this.read(fileIds);
      const moved: FileItem[] = [];
      for (const row of rows) {
        const answer = answers.get(row.file_id);
        if (answer && isOutdated(answer, row, row.space_id)) continue; // a list was quicker
        const { name = row.name, seq_id = "" } = answer ?? {};
        Object.assign(row, { name, seq_id: seq_id || row.seq_id, father_id: folderId });
        row.newSortedFilename = StringUtils.encodeAlphanumeric(name);
        moved.push(row);
      }
      await files.updateColumns(moved, ["name", "seq_id", "father_id", "newSortedFilename"]);
      await this.parts.local.paths.buildPathForFileItems(moved);
      await files.passOnSyncFlag([folderId]);
      return rows;
    });
  }

  /** The server gives what is moved new ids. */
  async moveToOtherSpace(
    fileIds: readonly string[],
    corpId: string,
    folderId: string,
    spaceId: string,
    needAsyncMove = false,
    replaced?: Replaced,
  ): Promise<void> {
    const { missions, server, news, saveRecords } = this.parts;
    await this.marked(fileIds, folderId, spaceId, async () => {
      const before = await this.read(fileIds);
      const wereComing = before.map((row) => isComingDown(missions.stateOf(row)));
      const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
      const { files: records } =
        needAsyncMove || replaced
          ? await server.move(target, replaced !== undefined)
          : await server.manage({ ...target, func: Func.kFileMove });
      await replaced?.removeHere();
      news.left(fileIds);
      await saveRecords(records, spaceId);
      const after = await this.read(records.map(({ file_id }) => file_id));
      // The server numbers names, so only the order tells which is which.
      const isPaired = before.length === fileIds.length && after.length === fileIds.length;
      if (!isPaired) this.log.warn(`${fileIds.length} entries were moved, ${after.length} have come: the copies follow later`);
      if (isPaired) for (const [at, row] of before.entries()) await this.uploads.redirect(row, after[at]!);
      await missions.del(
        before.map(({ local_id = 0 }) => local_id),
        false,
      );
      // A download may have ended meanwhile: its file goes along. While the drive folder is away none does.
      const read = () => this.read(fileIds);
      const present = new Map((await this.parts.local.disk.inTurn(read).catch(read)).map((row) => [row.file_id, row]));
      const left = before.map((row) => present.get(row.file_id) ?? row);
      const brought: FileItem[] = [];
      if (left.some((row) => row.isDirectory() && row.diskPath !== "")) await this.listBefore(spaceId);
      for (const [at, row] of left.entries()) if (isPaired && (await this.bring(row, after[at]!))) brought.push(row);
      await this.tables.files.deleteFileItem(brought);
      if (isPaired) await this.retire(left.filter((row) => !brought.includes(row)));
      const staying = isPaired ? [] : await this.listAgain(before);
      if (isPaired) await this.downloadAgain(after, wereComing);
      news.gone(before);
      news.added([...staying, ...(await this.read(after.map(({ file_id }) => file_id)))]);
    });
  }

  /**
   * Folders are about to come there with their copies: what is in them would seem new, and go up beside itself. Where each folder is listed
   * alone, the sync drive asks for new ones by itself. Never fails.
   */
  private async listBefore(spaceId: string): Promise<void> {
    try {
      if (!(await this.tables.rooms.getPageRequestByRoomId(spaceId))) await this.parts.request.fetch(spaceId, spaceId);
    } catch (error) {
      this.log.warn("what is in moved folders is not known yet", spaceId, error);
    }
  }

  /** The lists of documents are no folders: what is taken out of one gets its place, and stays listed. */
  private async moveListed(fileIds: readonly string[], corpId: string, folderId: string, spaceId: string): Promise<void> {
    const { server, news, saveRecords } = this.parts;
    const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
    const { files } = await server.manage({ ...target, func: Func.kFileMove });
    await saveRecords(files, spaceId);
    news.added(await this.read(files.map(({ file_id }) => file_id)));
  }

  async moveAsyncRequest(
    fileIds: readonly string[],
    corpId: string,
    spaceId: string,
    folderId: string,
    replace = false,
  ): Promise<readonly Vorlix_FileInfo[]> {
    const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
    return (await this.parts.server.move(target, replace)).files;
  }

  private read(fileIds: readonly string[]): Promise<readonly FileItem[]> {
    return this.tables.files.getFilesInOrder(fileIds);
  }

  /** A search finds files of several spaces, and only those that leave theirs get new ids. What is not known goes with the first. */
  private async splitBySpace(fileIds: readonly string[], target: string): Promise<ReadonlyMap<string, readonly string[]>> {
    const rows = await this.read(fileIds);
    const spaces = new Map(rows.map((row) => [row.file_id, row.space_id]));
    const lists = new Map<string, string[]>();
    for (const id of fileIds) {
      const spaceId = spaces.get(id) ?? rows[0]?.space_id ?? target;
      const list = lists.get(spaceId);
      if (list) list.push(id);
      else lists.set(spaceId, [id]);
    }
    return lists;
  }

  private async takesLong(fileIds: readonly string[], spaceId: string): Promise<boolean> {
    const { files, rooms } = this.tables;
    const rows = await this.read(fileIds);
    const folders = rows.filter((row) => row.isDirectory());
    let count = rows.length - folders.length;
    for (const folder of folders) count += await files.getCountOfChildrenUnderCertainFolder(folder);
    let hasUnknown = false;
    if (folders.length > 0 && (await rooms.getPageRequestByRoomId(spaceId))) {
      for (const folder of folders) hasUnknown ||= (await files.getCountOfNeverListChildDirUnderCertainFolder(folder)) > 0;
    }
    this.log.info(`move ${count} entries, ${folders.length} folders, something is not listed yet: ${hasUnknown}`);
    return count > mostAtOnce || hasUnknown;
  }

  /** Whether nothing of the old row is left to do. */
  private async bring(from: FileItem, to: FileItem): Promise<boolean> {
    const { disk, tree } = this.parts.local;
    if (disk.copyPath(from) === "") return true;
    try {
      if (!(await tree.bring(from, to))) return false;
    } catch (error) {
      this.log.error(`${from.name} does not follow into the other space`, error);
      return false;
    }
    const isNewer = to.isFile() && to.baseStoreId !== to.store_id;
    to.versionState = isNewer && from.versionState === Synced_UpToDate ? Synced_OutOfDate : from.versionState;
    await this.parts.restarter.handOn(from, to);
    return true;
  }

  /** What was on its way down goes on in the new place, and a version that nobody has heard of comes. */
  private async downloadAgain(rows: readonly FileItem[], wereComing: readonly boolean[]): Promise<void> {
    const isWanted = (row: FileItem, at: number): boolean =>
      row.versionState === Synced_OutOfDate || (row.diskPath === "" && wereComing[at]!);
    await this.parts.missions.download(rows.filter(isWanted), "FileOperator");
  }

  /**
   * The server may have left some where they are: only the lists of their folders tell. Answers them. Never fails, for the others have been
   * moved.
   */
  private async listAgain(rows: readonly FileItem[]): Promise<readonly FileItem[]> {
    const folders = new Map(rows.map(({ father_id, space_id }) => [father_id, space_id]));
    for (const [folderId, spaceId] of folders)
      await this.parts.request
        .fetch(spaceId, folderId)
        .catch((error: unknown) => this.log.warn("what has left the folder shows later", folderId, error));
    const left = await this.read(rows.map(({ file_id }) => file_id));
    return left.filter(isLive.holds);
  }

  /** Their copies are those of deleted files: the rows stay until that has been seen to. */
  private async retire(rows: readonly FileItem[]): Promise<void> {
    await this.noteDeleted(rows);
    await this.tables.files.forgetDeleted(rows);
  }

  /** Meanwhile nobody takes the copies for removed ones, or makes their folders anew. */
  private async marked<Result>(
    fileIds: readonly string[],
    folderId: string,
    spaceId: string,
    move: () => Promise<Result>,
  ): Promise<Result> {
    const { watchEvents } = this.parts.local;
    for (const id of fileIds) watchEvents.setMoveEvent(id, folderId, spaceId);
    try {
      return await move();
    } catch (error) {
      this.log.error("move fail", fileIds, folderId, error);
      throw error;
    } finally {
      for (const id of fileIds) watchEvents.deleteMoveEvent(id);
    }
  }
}
