import { basename, dirname, join } from "node:path";
import type { ServiceOf } from "@/common/contract/calls";
import type { LeftOut } from "@/common/contract/fileOperationManager";
import { Logger } from "@/common/logsink";
import { OSUtils } from "@/common/OSUtils";
import { inChunks } from "@/common/utils/inChunks";
import { Vorlix_FileCreateFunc, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import type { Vorlix_NewFileMgrRsp, Vorlix_QueryTaskResultRsp } from "@/node/model/logic_model/disk";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { FileCreator } from "@/node/service/file/FileCreator";
import { isOutdated } from "@/node/service/filelist/FileInfoSaver";
import { FileMover } from "@/node/service/file/FileMover";
import type { FileOperatorParts } from "@/node/service/file/FileOperatorParts";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import { HttpError } from "@/node/service/rest/HttpError";
import { isAtWork, isGoingUp } from "@/node/service/transfer/TransferState";

const requestsAtOnce = 8;

/** A transfer that was ended for a change which the server may refuse. */
type Interrupted = { readonly row: FileItem; readonly isUpload: boolean };

/** Answers false when something is left to do. */
type RemoveHere = (row: FileItem) => Promise<boolean>;

export type FileOperatorNeeds = FileOperatorParts & {
  readonly builder: FileItemBuilder;
  readonly fileEvents: Pick<FileEvents, "emit">;
  readonly reports: Pick<ReportManager, "moniter" | "oss">;
  /** Has every window read its list again. */
  readonly reloadLists: (fileId: string) => void;
};

/**
 * The one place that changes files on the drive server for the member. The server goes first: what it refuses changes nothing here.
 * Then the rows follow, and the drive folder follows the rows. What fails after the server has done its part is mended by the next
 * listing.
 */
export class FileOperator implements ServiceOf<"FileOperator"> {
  private readonly log = new Logger("FileOperator");
  private readonly tables: FileOperatorParts["signIn"]["tables"];
  private readonly mover: FileMover;
  private readonly creator: FileCreator;

  constructor(private readonly needs: FileOperatorNeeds) {
    this.tables = needs.signIn.tables;
    this.mover = new FileMover(needs, needs.builder);
    this.creator = new FileCreator(needs, needs.builder);
  }

  // New files

  createDirectory(name: string, corpId: string, spaceId: string, fatherId: string): Promise<FileItem> {
    return this.create(name, corpId, spaceId, fatherId);
  }

  /** The member has made the folder in the drive folder. */
  takeDirectory(path: string, corpId: string, spaceId: string, fatherId: string): Promise<FileItem> {
    return this.create(basename(path), corpId, spaceId, fatherId, path);
  }

  private async create(...place: Parameters<FileCreator["createDirectory"]>): Promise<FileItem> {
    try {
      const folder = await this.creator.createDirectory(...place);
      const { corpId: CropID } = this.needs.signIn;
      this.needs.reports.oss({ itemname: "file_operate_new_folder", CropID }, { biz: "file" });
      return folder;
    } finally {
      this.count(20);
    }
  }

  createWord(...document: DocumentArguments): Promise<FileItem> {
    return this.createDoc(Vorlix_FileCreateFunc.kCreateWordV2, ...document);
  }

  createExcel(...document: DocumentArguments): Promise<FileItem> {
    return this.createDoc(Vorlix_FileCreateFunc.kCreateExcelV2, ...document);
  }

  createDoc(func: number, ...document: DocumentArguments): Promise<FileItem> {
    return this.creator.createDoc(func, ...document);
  }

  // Names and places

  /** From the watcher the member has renamed the copy already. Fails when the server refuses. */
  async rename(fileId: string, corpId: string, newName: string, fromDriveWatcher = false): Promise<void> {
    const { news, local, turns } = this.needs;
    const { files } = this.tables;
    const row = await files.getFileItemByRemoteFileId(fileId);
    if (!row) {
      this.log.warn("rename, no row of file", fileId);
      if (fromDriveWatcher) return;
      // Whoever has typed a name while a colleague removed the file must not take it for given.
      throw new HttpError("the file is gone", { ret: DriveResult.noSuchFile, url: "disk/newfilemgr" });
    }
    if (fromDriveWatcher) local.watchEvents.setRenameEvent(fileId, newName);
    try {
      const isRenamed = await turns.getQueue(row.space_id).add(() => this.renameOnServer(fileId, corpId, newName));
      if (!isRenamed) return this.log.info("rename, it is called so already", fileId);
      if (fromDriveWatcher && row.diskPath !== "")
        await local.tree.noteMove(row, join(dirname(local.disk.copyPath(row)), basename(newName)));
      await local.tree.follow([row]);
    } finally {
      local.watchEvents.deleteRenameEvent(fileId);
    }
    const renamed = (await files.getFileItemByRemoteFileId(fileId)) ?? row;
    news.renamed(renamed);
    await this.needs.restarter.restartUploadMission(renamed);
  }

  /** False when it is called so already. */
  private async renameOnServer(fileId: string, corpId: string, newName: string): Promise<boolean> {
    const { server, local } = this.needs;
    const { files } = this.tables;
    if ((await files.getFileItemByRemoteFileId(fileId))?.name === newName) return false;
    const { file } = await server.manage({ func: Func.kFileRename, corp_id: corpId, file_id: fileId, new_name: newName });
    const name = file?.name || newName; // a taken one gets a number
    const store = await files.getSqliteHelper();
    await store.runTogether(async () => {
      const row = await files.getFileItemByRemoteFileId(fileId);
      if (!row || (file && isOutdated(file, row, row.space_id))) return; // a list was quicker
      const localName = await local.paths.findLocalName(row, name);
      await files.renameFileOrFolder(fileId, { name, mtime: file?.mtime || row.mtime }, localName);
      if (file?.seq_id) await files.updateColumns({ local_id: row.local_id, seq_id: file.seq_id }, ["seq_id"]);
    });
    return true;
  }

  move(...args: Parameters<FileMover["move"]>): Promise<void> {
    return this.mover.move(...args);
  }

  moveInSameSpace(...args: Parameters<FileMover["moveInSameSpace"]>): Promise<true> {
    return this.mover.moveInSameSpace(...args);
  }

  moveToOtherSpace(...args: Parameters<FileMover["moveToOtherSpace"]>): Promise<void> {
    return this.mover.moveToOtherSpace(...args);
  }

  moveAsyncRequest(...args: Parameters<FileMover["moveAsyncRequest"]>): Promise<readonly Vorlix_FileInfo[]> {
    return this.mover.moveAsyncRequest(...args);
  }

  /** Copies on the server. Folders appear in the drive folder; nothing is downloaded. */
  async copy(
    fileIds: readonly string[],
    corpId: string,
    folderId: string,
    spaceId: string,
  ): Promise<Vorlix_NewFileMgrRsp & LeftOut> {
    const { server, news, local, saveRecords } = this.needs;
    try {
      const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
      const { reply, task } = await server.copy(target);
      await saveRecords(task.files, spaceId);
      const copies = await this.tables.files.getFileItemByRemoteFileIds(task.files.map(({ file_id }) => file_id));
      for (const copy of copies) await local.paths.mkdirForFileItem(copy);
      news.added(copies);
      return Object.assign(reply, describeLeftOut(task));
    } catch (error) {
      this.log.error("copy fail", (error as HttpError).ret, error);
      news.notDone("FILE_COPY_ERROR", error, fileIds);
      throw error;
    }
  }

  /** Entries of the same name make way on the server: those in `replaced`. Never fails, but tells why it did not work. */
  async copyAndCutReplace(
    fileIds: readonly string[],
    corpId: string,
    folderId: string,
    spaceId: string,
    isCopy: boolean,
    replaced: readonly FileItem[] = [],
  ): Promise<LeftOut & { readonly error?: unknown }> {
    const { server, reloadLists } = this.needs;
    const target = { corp_id: corpId, file_ids: fileIds, father_id: folderId, space_id: spaceId };
    try {
      const leftOut = isCopy ? describeLeftOut((await server.copy(target, true)).task) : { copy_fail_files: [] };
      if (!isCopy) await this.moveOnto(replaced, [fileIds, corpId, folderId, spaceId]);
      reloadLists(fileIds[0] ?? "");
      return leftOut;
    } catch (error) {
      this.log.error("copyAndCutReplace fail", error);
      return { error, copy_fail_files: [] };
    }
  }

  private async moveOnto(rows: readonly FileItem[], moved: readonly [readonly string[], string, string, string]): Promise<void> {
    const interrupted = await this.endTransfers(rows);
    const removeHere = async (): Promise<void> => {
      await this.needs.missions.del(
        rows.map(({ local_id = 0 }) => local_id),
        false,
      );
      await this.removeHere(rows, (row) => this.makeWay(row));
    };
    try {
      await this.mover.move(...moved, false, { rows, removeHere });
    } catch (error) {
      const left = await this.tables.files.readAgain(rows);
      await this.goOnWith(left.filter(isLive.holds).flatMap(({ local_id }) => interrupted.get(local_id) ?? []));
      throw error;
    }
  }

  // Removal

  /** By the keys of the rows. What lies on this machine goes into the private trash. */
  delete(ids: readonly number[], corpId: string): Promise<true> {
    return this.deleteAnd(ids, corpId, (row) => this.needs.local.copies.remove(row));
  }

  /** Something else is to take their places. */
  deleteReplaced(ids: readonly number[], corpId: string): Promise<true> {
    return this.deleteAnd(ids, corpId, (row) => this.makeWay(row));
  }

  /** What the member has put into it and is not up can't come from the recycle bin: it stays, and goes up as new. */
  private async makeWay(row: FileItem): Promise<boolean> {
    const { copies, tree } = this.needs.local;
    if (!row.isDirectory()) return copies.makeWay(row);
    if (!(await copies.holdsUnsent(row))) return copies.remove(row);
    const below = await this.tables.files.getAllChildrenUnderCertainFolder(row);
    await this.mover.noteDeleted([row, ...below.filter(({ file_id }) => file_id !== "")]);
    await tree.stepAside(row);
    return false;
  }

  private async deleteAnd(ids: readonly number[], corpId: string, remove: RemoveHere): Promise<true> {
    const { missions, news } = this.needs;
    try {
      const { files } = this.tables;
      const chosen = await files.getFileItemById(ids);
      const interrupted = await this.endTransfers(chosen);
      const rows = await files.readAgain(chosen); // the server may have made a file of an upload just before
      const entries = rows.filter((row) => !row.isUploadingFileItem());
      const { gone, error } = await this.deleteOnServer(entries, corpId);
      const folders = gone.filter((row) => row.isDirectory());
      await missions.del(
        folders.map(({ local_id = 0 }) => local_id),
        false,
      );
      await this.removeHere([...gone, ...rows.filter((row) => row.isUploadingFileItem())], remove);
      if (error) {
        const left = entries.filter((row) => !gone.includes(row));
        await this.goOnWith(left.flatMap(({ local_id }) => interrupted.get(local_id) ?? []));
        news.notDeleted(error, left);
        throw error;
      }
      return true;
    } finally {
      this.count(14);
    }
  }

  /**
   * New files on their way into a folder go on until that is deleted: the server may refuse it. Answers the others that were under way,
   * by the keys of the chosen rows.
   */
  private async endTransfers(rows: readonly FileItem[]): Promise<ReadonlyMap<FileItem["local_id"], readonly Interrupted[]>> {
    const { files } = this.tables;
    const { missions } = this.needs;
    const interrupted = new Map<FileItem["local_id"], readonly Interrupted[]>();
    const ids: number[] = [];
    for (const row of rows) {
      const inside = row.isDirectory()
        ? await files.getFieldsOfFilesInside(["local_id", "file_id", "file_type", "transformSubState"], row)
        : [row];
      const ended = row.isDirectory() ? inside.filter(({ file_id }) => file_id !== "") : inside;
      for (const { local_id } of ended) ids.push(local_id!);
      const states = new Map(ended.map((file) => [file.local_id!, missions.stateOf(file)]));
      const busy = [...states.keys()].filter((id) => isAtWork(states.get(id)!));
      if (busy.length === 0) continue;
      const found = await files.getFileItemByLocalIds(busy);
      interrupted.set(
        row.local_id,
        found.map((file) => ({ row: file, isUpload: isGoingUp(states.get(file.local_id!)!) })),
      );
    }
    await missions.del(ids, false);
    return interrupted;
  }

  /** Nobody else would send what the member has edited before the next start. Never fails. */
  private async goOnWith(interrupted: readonly Interrupted[]): Promise<void> {
    const { files } = this.tables;
    const { missions } = this.needs;
    try {
      const now = await files.readAgain(interrupted.map(({ row }) => row));
      // Some may have been through just before.
      const isLeft = ({ row, isUpload }: Interrupted, at: number): boolean => isUpload && row.store_id === now[at]!.store_id;
      const uploads = interrupted.filter(isLeft).map(({ row }) => row);
      await missions.noteSources(
        uploads.map(({ local_id, uploadFilePath }) => ({ fileItemId: local_id!, filePath: uploadFilePath })),
      );
      await missions.upload(uploads, "FileOperator");
      await missions.download(
        interrupted.filter(({ isUpload }) => !isUpload).map(({ row }) => row),
        "FileOperator",
      );
    } catch (error) {
      this.log.error(`${interrupted.length} transfers have ended though their files stay`, error);
    }
  }

  /** When one of several is gone already the server refuses them all, so each is asked for by itself. */
  private async deleteOnServer(
    rows: readonly FileItem[],
    corpId: string,
  ): Promise<{ readonly gone: readonly FileItem[]; readonly error?: unknown }> {
    if (rows.length === 0) return { gone: [] };
    const remove = async (some: readonly FileItem[]): Promise<unknown> => {
      const ids = some.map(({ file_id }) => file_id);
      const request = { func: Func.kFileDelete, corp_id: corpId, file_ids: ids };
      return this.needs.server.manage(request).then(
        () => undefined,
        (error: unknown) => error,
      );
    };
    const isMissing = (error: unknown): boolean => (error as HttpError | undefined)?.ret === DriveResult.noSuchFile;
    const error = await remove(rows);
    if (!error) return { gone: rows };
    if (!isMissing(error)) return { gone: [], error };
    if (rows.length === 1) return { gone: rows };
    const gone: FileItem[] = [];
    let failure: unknown;
    for (const part of inChunks(rows, requestsAtOnce)) {
      const errors = await Promise.all(part.map((row) => remove([row])));
      for (const [at, one] of errors.entries()) {
        if (!one || isMissing(one)) gone.push(part[at]!);
        else failure ??= one;
      }
    }
    return { gone, error: failure };
  }

  private async removeHere(rows: readonly FileItem[], remove: RemoveHere): Promise<void> {
    const { files } = this.tables;
    const left: FileItem[] = [];
    for (const row of rows) {
      const isRemoved = await remove(row).catch((error: unknown) => {
        this.log.error(`the copy of ${row.name} is left for later`, error);
        return false;
      });
      if (!isRemoved) left.push(row);
    }
    await this.mover.noteDeleted(left);
    await files.deleteFileItem(rows.filter((row) => !left.includes(row)));
    this.needs.news.gone(rows);
    // The member may have moved them in the drive folder just before.
    for (const spaceId of new Set(left.map(({ space_id }) => space_id))) this.needs.fileEvents.emit("SPACE_CHANGED", spaceId, []);
  }

  // Marks

  async star(fileId: string, corpId: string, isStar: boolean): Promise<void> {
    await this.needs.server.manage({ func: Func.kFileStar, corp_id: corpId, file_id: fileId, star: isStar });
    await this.change(fileId, { star: isStar });
  }

  /** Never fails. */
  async link(fileId: string, _corpId: string, isShared: boolean): Promise<void> {
    await this.change(fileId, { share: isShared }).catch((error: unknown) => this.log.error("link fail", error));
  }

  // The recycle bin. Its list is fetched for itself.

  async restoreDirectoryOrFileInRecycle(fileId: string): Promise<true> {
    await this.askBin("FileListFetcher:restoreDirectoryOrFileInRecycle", { func: Func.kFileRestore, file_id: fileId });
    return true;
  }

  deleteDirectoryOrFileInRecycle(fileId: string, fileIds: readonly string[] = []): Promise<Vorlix_NewFileMgrRsp> {
    const request = { func: Func.kFileDeletePermanently, file_id: fileId, file_ids: fileIds };
    return this.askBin("deleteDirectoryOrFileInRecycle", request);
  }

  async getRestorePathInRecycle(fileId: string): Promise<Pick<Vorlix_NewFileMgrRsp, "restore_path" | "father_delete">> {
    const request = { func: Func.kGetFileRestorePath, file_id: fileId };
    const { restore_path, father_delete } = await this.askBin("getRestorePathInRecycle", request);
    return { restore_path, father_delete };
  }

  private async askBin(
    name: string,
    request: Omit<Parameters<FileOperatorParts["server"]["manage"]>[0], "corp_id">,
  ): Promise<Vorlix_NewFileMgrRsp> {
    const { corpId } = this.needs.signIn;
    const bin = await this.tables.rooms.getTrashRoom(corpId);
    if (!bin) throw new Error(`${name}, corpId is: ${corpId}, but trashRoomItem == null`);
    return this.needs.server.manage({ ...request, corp_id: corpId, space_id: bin.roomId });
  }

  private async change(fileId: string, values: Partial<Pick<FileItem, "star" | "share">>): Promise<void> {
    const { files } = this.tables;
    const row = await files.getFileItemByRemoteFileId(fileId);
    const columns = Object.keys(values) as Array<keyof typeof values>;
    if (row) await files.updateColumns({ local_id: row.local_id, ...values }, columns);
  }

  /** `sublogid` on Windows; elsewhere it is the next one. */
  private count(sublogid: number): void {
    this.needs.reports.moniter({ sublogid: sublogid + (OSUtils.isWindows() ? 0 : 1) }, { biz: "nimbra_IDKey" });
  }
}

/** The server's records hold the keys of the contents. */
const describeLeftOut = ({ copy_fail_files: files }: Vorlix_QueryTaskResultRsp): LeftOut => ({
  copy_fail_files: files.map(({ file_id, name }) => ({ file_id, name })),
});

type DocumentArguments = [name: string, corpId: string, spaceId: string, fatherId: string, tplId?: string, tplLevel?: number];
