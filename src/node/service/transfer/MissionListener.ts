import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { MSG_FILE, SyncFlag, TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { DownloadError, UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { isDiskFull } from "@/node/lib/isDiskFull";
import { isNameRefused } from "@/common/node/isNameRefused";
import { together } from "@/node/lib/together";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { isLive } from "@/node/model/db_model/user_domain_model/fileRules";
import { baseColumns, FileItem, FileItemRemoteFields } from "@/node/model/db_model/user_domain_model/FileItem";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { LocalCopies } from "@/node/service/copies/LocalCopies";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import { readTravelled } from "@/node/service/copies/readTravelled";
import { isOutdated } from "@/node/service/filelist/FileInfoSaver";
import type { FolderLists } from "@/node/service/transfer/FolderDownload";
import type { Download } from "@/node/service/transfer/Download";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { SaveAsParts } from "@/node/service/transfer/SaveAs";
import type { Upload } from "@/node/service/transfer/Upload";
import type { MissionRows } from "@/node/service/transfer/MissionRows";
import { SavePlaceError } from "@/node/service/transfer/SavePlaceError";

const { ADD, CANCEL, COMPLETE, CONFLICT, DELETE, ERROR, FILE_MOVED, PEND, START, STOP, SYNCED, SYNCING } = MSG_MISSION;

type ListenerParts = {
  readonly tables: Pick<UserTables, "files" | "rooms">;
  readonly rows: MissionRows;
  readonly copies: Pick<LocalCopies, "place" | "sent" | "copyEarly" | "dropEarly" | "withdrawSecond">;
  readonly disk: SaveAsParts["disk"];
  readonly paths: Pick<PathBuilder, "buildPathForFileItems">;
  readonly builder: Pick<FileItemBuilder, "fillRedundantFieldsWithRoomInfo">;
  readonly lists: Pick<FolderLists, "findPlaces">;
  readonly tellPages: (message: SseMessage) => void;
  /** In the system's program for it, or only for a look. */
  readonly open: (row: FileItem, path: string, isQuickLook: boolean) => Promise<void>;
};

type NewFile = {
  readonly row: FileItem;
  readonly file: Vorlix_FileInfo;
  /** The row that a list has made of the file, when it was quicker. */
  readonly second?: FileItem;
};

/** Keeps rows and drive folder in step with the missions. Only what is in its place is complete. */
export class MissionListener {
  private readonly log = new Logger("node/service/MissionListener");
  private manager!: MissionManager;

  private readonly columns: TransferColumns;

  constructor(private readonly parts: ListenerParts) {
    this.columns = new TransferColumns(parts.tables.files);
  }

  initEventListener(manager: MissionManager): void {
    this.manager = manager;
    const { rows } = this.parts;
    for (const name of [ADD, PEND, STOP, CANCEL] as const) manager.on(name, (missions) => rows.save(missions));
    manager.on(ERROR, (mission) => rows.save([mission]));
    manager.on(START, (mission) => this.prepareCopy(mission));
    for (const name of [STOP, CANCEL, DELETE] as const) manager.on(name, (missions) => missions.forEach(this.forgetCopy));
    manager.on(ERROR, this.forgetCopy);
    manager.on(DELETE, (missions) => this.handleMissionDelete(missions));
    manager.on(SYNCING, (missions) => rows.saveProgress(missions));
    manager.on(SYNCED, (mission) => void this.handleMissionComplete(mission));
    manager.on(CONFLICT, (_other, _own, mission) => void (mission && this.handleMissionConflict(mission)));
  }

  private prepareCopy(mission: MissionItem): void {
    if (!mission.isUpload()) return;
    const source = readTravelled(mission.uploadSource);
    if (source) this.parts.copies.copyEarly(mission.uploadFilePath, source);
  }

  private readonly forgetCopy = (mission: MissionItem): void => {
    if (!mission.isDownload()) this.parts.copies.dropEarly(mission.uploadFilePath);
  };

  /** What the server has never had, and copies for the member, have no row of their own without their transfer. */
  private handleMissionDelete(missions: readonly MissionItem[]): void {
    const isAlone = (mission: MissionItem): boolean =>
      (mission.fileItemRemoteId === "" && !mission.isUploadFail()) || mission.isSaveAsMission;
    const saved = missions.filter((mission) => !mission.isDeleteWithoutSave);
    this.parts.rows.save(saved.filter((mission) => !isAlone(mission)));
    this.parts.rows.remove(saved.filter(isAlone));
  }

  /** Their rows are read together; then each goes its own way, for a large file may have to be copied. */
  private readonly handleMissionComplete = together<MissionItem>(async (missions) => {
    const rows = await this.readRows(missions);
    void this.handleDownloadSuccessMissionInfos(missions, rows);
    void this.handleUploadSuccessMissionInfos(missions, rows);
  });

  private async readRows(missions: readonly MissionItem[]): Promise<readonly FileItem[]> {
    try {
      return await this.parts.tables.files.getFileItemById(missions.map(({ fileItemId }) => fileItemId));
    } catch (error) {
      this.log.error("the rows of finished transfers can't be read", error);
      return [];
    }
  }

  async handleDownloadSuccessMissionInfos(missions: readonly MissionItem[], rows: readonly FileItem[]): Promise<void> {
    const downloads = missions.filter((mission) => mission.isDownload());
    await this.finish(downloads, rows, (mission, row) =>
      mission.isSaveAsMission ? this.saveCopy(mission, row) : this.placeDownload(mission, row),
    );
  }

  async handleUploadSuccessMissionInfos(missions: readonly MissionItem[], rows: readonly FileItem[]): Promise<void> {
    const uploads = missions.filter((mission) => mission.isUpload());
    await this.finish(uploads, rows, async (mission, row) => {
      await this.takeOver(mission, row);
      await this.copyFileToDrive(mission, row);
    });
  }

  /** One that fails does so alone. */
  private async finish<Mission extends MissionItem>(
    missions: readonly Mission[],
    rows: readonly FileItem[],
    bringHome: (mission: Mission, row: FileItem) => Promise<void>,
  ): Promise<void> {
    const byId = new Map(rows.map((row) => [row.local_id, row]));
    await Promise.all(
      missions.map(async (mission) => {
        const row = byId.get(mission.fileItemId);
        try {
          if (!row) throw new Error("its row is gone");
          await bringHome(mission, row);
          mission.follow(row);
          void this.tellComplete(mission);
        } catch (error) {
          // Whoever has stopped it sees to the rest.
          if (mission.isDownload() && (error as Error).name === "AbortError") return mission.turnBack();
          const isCopy = mission.isDownload() && mission.isSaveAsMission;
          const fault = isCopy ? await SavePlaceError.find(dirname(mission.saveAsPath)) : undefined;
          this.takeFailure(mission, error as NodeJS.ErrnoException, fault?.ret);
          await this.dropLost(mission);
        }
      }),
    );
  }

  /** Somebody has deleted the file meanwhile. What has come of it goes, too. */
  private async dropLost({ fileItemId: id }: MissionItem): Promise<void> {
    try {
      if (!(await this.parts.tables.files.getFileItemById(id))) await this.manager.del(id);
    } catch (error) {
      this.log.warn("what is left of a transfer goes at the next start", error);
    }
  }

  private takeFailure(mission: MissionItem, error: NodeJS.ErrnoException, reason?: number): void {
    this.log.error("a finished transfer is not in its place:", mission.name, error);
    this.manager.setMissionItemError(mission, mission.isDownload() ? (reason ?? codeOfMove(error)) : codeOfCopy(error));
    mission.unStoppablePromiseResolve();
  }

  /** Those of a moment in one message. */
  private readonly tellComplete = together<MissionItem>(async (missions) => {
    try {
      await this.parts.rows.saveEnd(missions);
      const shown = (await this.readRows(missions)).filter((row) => row.isSaveAs === 0);
      if (shown.length > 0) this.parts.tellPages({ type: MSG_FILE.FILE_UPDATE, data: shown });
    } catch (error) {
      this.log.error("the end of transfers is not stored", error);
    }
    for (const mission of missions) mission.unStoppablePromiseResolve();
    this.manager.emitMessage(COMPLETE, missions);
  });

  private async placeDownload(mission: Download, row: FileItem): Promise<void> {
    const { finishedPath, storeId, size, fileInfoMD5 } = mission;
    const { size: found } = await stat(finishedPath);
    if (found !== size) throw new Error(`download move size error, ${found} bytes in place of ${size}`);
    // The server may have been silent when it was asked for that before.
    if (row.relativePath === "") Object.assign(row, (await this.parts.lists.findPlaces([row]))[0]);
    // The server may have another version by now: the copy is of the one that was asked for.
    Object.assign(row, { store_id: storeId, size: String(size), md5: fileInfoMD5 });
    const stopping = new AbortController();
    mission.waitInPlace(() => stopping.abort());
    const { conflictPath } = await this.parts.copies.place(row, finishedPath, undefined, stopping.signal);
    this.manager.emit(FILE_MOVED, mission, conflictPath);
    const { autoOpenAfterDownload, autoQuickLookAfterDownload } = mission;
    if (!autoOpenAfterDownload && !autoQuickLookAfterDownload) return;
    this.parts.open(row, this.parts.disk.copyPath(row), !autoOpenAfterDownload).catch((error: unknown) => {
      this.log.warn("a downloaded file does not open", mission.name, error);
    });
  }

  /** Nothing there is replaced. */
  private async saveCopy(mission: Download, row: FileItem): Promise<void> {
    const { finishedPath, saveAsPath } = mission;
    mission.noteSavedCopy(await this.parts.disk.giveFreely(finishedPath, saveAsPath));
    Object.assign(row, { saveAsPath: mission.saveAsPath, versionState: VersionState.Synced_UpToDate });
    await this.columns.updateColumns(row, ["saveAsPath", "versionState"]);
  }

  /** One that can't be stored keeps no others from it. */
  private async takeOver(mission: Upload, row: FileItem): Promise<void> {
    const upload = { row, file: mission.newFileInfo! };
    await this.takeOverTogether(upload).catch(() =>
      this.withSecond(mission, row, (second) => this.takeOverAll([{ ...upload, second }])),
    );
  }

  /** A list may have been quicker, and have made another row of the file. */
  private async withSecond<Result>(
    mission: Upload,
    { local_id, uploadSource }: FileItem,
    takeOver: (second?: FileItem) => Promise<Result>,
  ): Promise<Result> {
    const second = await this.parts.tables.files.getFileItemByRemoteFileId(mission.newFileInfo!.file_id);
    if (!second || second.local_id === local_id) return takeOver();
    const travelled = readTravelled(mission.uploadSource || uploadSource);
    return this.parts.copies.withdrawSecond(second, mission.uploadFilePath, travelled, () => takeOver(second));
  }

  private readonly takeOverTogether = together<NewFile>((uploads) => this.takeOverAll(uploads));

  /** The rows are those of the server's files from now on. Fails for those of which a list has made others, unless these are named. */
  private async takeOverAll(uploads: readonly NewFile[]): Promise<void> {
    const { tables, builder, paths } = this.parts;
    const { files } = tables;
    const store = await files.getSqliteHelper();
    await store.runTogether(async () => {
      const [known, stored, spaces] = await Promise.all([
        files.getFileItemByRemoteFileIds(uploads.map(({ file }) => file.file_id)),
        files.getFileItemById(uploads.map(({ row }) => row.local_id!)),
        tables.rooms.getRoomByRoomIds(uploads.map(({ file }) => file.space_id)),
      ]);
      const current = new Map(stored.map((row) => [row.local_id, row]));
      const listed = new Map(known.map((row) => [row.file_id, row]));
      const rooms = new Map(spaces.map((room) => [room.space_id, room]));
      const others: FileItem[] = [];
      for (const { row, file, second } of uploads) {
        for (const column of baseColumns) row[column] = current.get(row.local_id)?.[column] ?? "";
        const other = listed.get(file.file_id);
        if (other && isLive.holds(other) && other.local_id !== row.local_id) {
          if (other.local_id !== second?.local_id) throw new Error(`a list has made another row of ${row.name}`);
          others.push(other);
          if (row.diskPath === "") for (const column of baseColumns) row[column] = other[column];
        }
        fillNewest(row, file, other);
        await builder.fillRedundantFieldsWithRoomInfo(row, rooms.get(file.space_id) ?? null, row);
      }
      const rows = uploads.map(({ row }) => row);
      await files.deleteFileItem(others);
      if (others.length > 0) await files.fastUpdateStatIno(rows);
      await paths.buildPathForFileItems(rows, () => files.fastUpdateFileInfo(rows));
    });
  }

  /** Of an edit that has become a file beside `holder`, whose copy it was. False when it came from outside the drive folder. */
  private async noteSent(mission: Upload, row: FileItem, holder: FileItem): Promise<boolean> {
    const travelled = readTravelled(mission.uploadSource || holder.uploadSource);
    tellOfSentVersion(row, mission);
    return travelled !== undefined && this.parts.copies.sent.note(row, mission.uploadFilePath, travelled, holder.local_id);
  }

  /** The member's own file stays where it is. If it has changed since it went up, there is no copy here. */
  private async copyFileToDrive(mission: Upload, row: FileItem): Promise<void> {
    const travelled = readTravelled(mission.uploadSource || row.uploadSource);
    tellOfSentVersion(row, mission);
    const { hasCopy } = await this.parts.copies.place(row, mission.uploadFilePath, travelled);
    if (!hasCopy) {
      row.versionState = VersionState.Not_Synced_Download;
      await this.parts.tables.files.updateColumns(row, ["versionState"]);
    }
  }

  /** The colleague's file keeps the row, and the member's gets one of its own. */
  private async handleMissionConflict(mission: Upload): Promise<void> {
    const { tables, disk, paths, tellPages } = this.parts;
    const { files } = tables;
    try {
      const row = await files.getFileItemById(mission.fileItemId);
      if (!row) throw new Error("its row is gone");
      const own = Object.assign(new FileItem(), { corpId: row.corpId, versionState: VersionState.Not_Synced_Upload });
      // A list may have been quicker, and the copy is that of the member's own file already.
      const wasKept = disk.copyPath(row) === mission.uploadFilePath || row.versionState === VersionState.Synced_OutOfDate;
      const store = await files.getSqliteHelper();
      const note = async (second?: FileItem): Promise<boolean> => {
        await files.save(own, "MissionListener");
        await this.takeOverAll([{ row: own, file: mission.newFileInfo!, second }]);
        // At once: should the program end here, the member's file would go up again from wherever they put it meanwhile.
        const isSent = await this.noteSent(mission, own, row);
        fillNewest(row, mission.conflictFileInfo!, await files.getFileItemById(row.local_id!));
        row.versionState = wasKept || isSent ? VersionState.Synced_OutOfDate : VersionState.Not_Synced_Download;
        if (wasKept || isSent) row.forgetCopy();
        if (isSent) endUpload(row);
        // They may have renamed or moved it as well: no list would tell of that any more.
        await paths.buildPathForFileItems([row], () => files.fastUpdateFileInfo(row));
        await files.fastUpdateStatIno(row);
        await this.columns.forceUpdateFileItemState(row);
        if (isSent) await this.columns.updateColumns(row, ["uploadFilePath", "uploadFileId", "uploadSource", "replacedStoreId"]);
        return isSent;
      };
      const isNoted = await this.withSecond(mission, row, (second) => store.runTogether(() => note(second)));
      try {
        await this.copyFileToDrive(mission, own);
      } catch (error) {
        // A second attempt would find the same again, while the colleague's version comes.
        if (!isNoted) throw error;
        this.log.warn("the member's file lacks its marks", own.name, error);
      }
      tellPages({ type: MSG_FILE.FILE_ADD, data: await files.getFileItemById([own.local_id!]) });
      mission.follow(own);
      void this.tellComplete(mission);
      await mission.unStoppablePromise;
      // The drive folder may have been away when the upload ended.
      const isWanted = wasKept || row.syncFlag === SyncFlag.Sync;
      if (isWanted) await this.manager.download([row], "MissionListener");
    } catch (error) {
      this.takeFailure(mission, error as NodeJS.ErrnoException);
    }
  }
}

/** The server tells of the file as it is now, maybe with a colleague's newer version: the copy is of the one that was sent. */
function tellOfSentVersion(row: FileItem, { uploadFileId: store_id, uploadSize: size, sha, md5 }: Upload): void {
  Object.assign(row, { store_id, size, sha, md5 });
}

/**
 * A list may have been quicker than the answer to the upload, and told of something newer: no other tells of that again. Nor does the answer
 * tell of a colleague's file that has left the folder: it names the member's in its stead.
 */
function fillNewest(row: FileItem, answer: Vorlix_FileInfo, listed: FileItem | null = null): void {
  const isOfOther = listed !== null && listed.file_id !== answer.file_id;
  if (!listed || (!isOfOther && !isOutdated(answer, listed, answer.space_id))) return row.fillValueFromMemoryModel(answer);
  Object.assign(row, Object.fromEntries(FileItemRemoteFields.getAllFields().map((column) => [column, listed[column]])));
}

/** What has gone up belongs to another row. */
function endUpload(row: FileItem): void {
  row.updateTransformStateAndTransformSubState(TransformState.Idle, TransformSubState.Idle);
  Object.assign(row, { uploadFilePath: "", uploadFileId: "", uploadSource: "", replacedStoreId: "" });
}

/** The complete file stays where it is: the next attempt begins with it. */
function codeOfMove(error: Error): number {
  if (isDiskFull(error)) return DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL;
  return isNameRefused(error) ? DownloadError.DOWNLOAD_MKDIR_ERROR : DownloadError.DOWNLOAD_MOVE_TMP_FILE_FAIL;
}

function codeOfCopy(error: NodeJS.ErrnoException): number {
  if (isDiskFull(error)) return UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY;
  return error.code === "ENOENT" ? UploadError.COPY_FILE_ERROR_MISSED_AFTER_UPLOAD : UploadError.COPY_FILE_AFTER_UPLOAD;
}
