import { MSG_FILE, SyncFlag, TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_ObjectStatus } from "@/common/wire/files";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { isFinishedCopy } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import { isRefusal } from "@/node/service/rest/HttpError";
import type { FolderLists } from "@/node/service/transfer/FolderDownload";

/** Stands before the folder's id in the row of a copy that the member has saved elsewhere. */
export const saveAsMark = "save_as_";

const isDone = `corpId=? and ${isFinishedCopy}`;

/** Brings rows in order: once after the sign-in, and when the server refuses a transfer because they are wrong. */
export class MissionRepair {
  private readonly log = new Logger("node/service/MissionRepair");
  private hasRepaired = false;
  private hasCleaned = false;
  private readonly listedAgain = new Set<string>();

  constructor(
    private readonly corpId: string,
    private readonly tables: Pick<UserTables, "files" | "rooms">,
    private readonly lists: Pick<FolderLists, "fetch" | "followLoss">,
    private readonly broadcast: (message: SseMessage) => void,
  ) {}

  /** Uploads that were taken for downloads: the server has never had them. */
  async repair9007DownloadFail(): Promise<void> {
    if (this.hasRepaired) return;
    this.hasRepaired = true;
    try {
      const { files } = this.tables;
      const uploads = (await files.getAll50005FailFileItems()).filter((row) => row.seq_id === "" && row.store_id === "");
      if (uploads.length === 0) return;
      this.log.info("failed downloads are uploads", uploads.length);
      for (const row of uploads) {
        row.transmitErrorCode = 0;
        row.versionState = VersionState.Not_Synced_Upload;
        row.transformState = TransformState.Uploading;
        row.transformSubState = TransformSubState.UploadPending;
      }
      await new TransferColumns(files).updateColumns(uploads, [
        "transmitErrorCode",
        "versionState",
        "transformState",
        "transformSubState",
      ]);
    } catch (error) {
      this.log.warn("repair9007DownloadFail", error);
    }
  }

  async deleteAllFinishedSaveAsFileItem(): Promise<void> {
    if (this.hasCleaned) return;
    this.hasCleaned = true;
    try {
      const { files, rooms } = this.tables;
      const store = await files.getSqliteHelper();
      const done = await store.runTogether(async () => {
        const rows = await store.query(`select space_id, father_id from File where ${isDone}`, [this.corpId]);
        if (rows.length > 0) await store.delete(`delete from File where ${isDone}`, [this.corpId]);
        return rows;
      });
      if (done.length === 0) return;
      this.log.info("deleteAllFinishedSaveAsFileItem", done.length);
      const places = new Map<string, readonly [spaceId: string, folderId: string]>();
      for (const { space_id, father_id } of done) {
        const [spaceId, folderId] = [String(space_id), String(father_id).replace(saveAsMark, "")];
        places.set((await rooms.getPageRequestByRoomId(spaceId)) ? folderId : spaceId, [spaceId, folderId]);
      }
      for (const [spaceId, folderId] of places.values()) await this.lists.fetch(spaceId, folderId, true);
    } catch (error) {
      this.log.warn("deleteAllFinishedSaveAsFileItem", error);
    }
  }

  /** The member may not have the file any more. */
  async handleFileNotPermission(fileId: string): Promise<void> {
    const row = await this.tables.files.getFileItemByRemoteFileId(fileId);
    if (row) await this.tables.files.updateFileSyncFlag(row, SyncFlag.NotSync);
  }

  /**
   * The server has it no more, or not for this member: only a list tells which. Its row stays until the sync drive has dealt with the copy
   * here, which may hold the member's work.
   */
  async handleFileNotFound(fileId: string): Promise<void> {
    const { files } = this.tables;
    if (!(await files.getFileItemByRemoteFileId(fileId))) return;
    try {
      await this.lists.followLoss(fileId);
    } catch (error) {
      this.log.warn("what has become of a file is not listed", fileId, error);
      if (!isRefusal(error)) return; // the next list tells
    }
    const row = await files.getFileItemByRemoteFileId(fileId);
    if (row) await this.noteGone([row, ...(row.isDirectory() ? await files.getAllChildrenUnderCertainFolder(row) : [])]);
    this.broadcast({ type: MSG_FILE.FILE_DELETE, data: [fileId] });
  }

  private async noteGone(rows: readonly FileItem[]): Promise<void> {
    for (const row of rows) row.file_status = Vldiskfilecomm_ObjectStatus.kObjectDeleted;
    await this.tables.files.updateColumns(rows, ["file_status"]);
  }

  /** The file has another version, or another place. Each folder is listed once. */
  async handleDirIsOutOfDate(fileId: string): Promise<void> {
    const { files } = this.tables;
    const row = await files.getFileItemByRemoteFileId(fileId);
    if (!row) return;
    const { space_id, father_id } = row;
    const key = space_id + father_id;
    if (this.listedAgain.has(key)) return;
    this.listedAgain.add(key);
    try {
      await this.lists.fetch(space_id, father_id);
      const now = await files.getFileItemByRemoteFileId(fileId);
      if (now) this.broadcast({ type: MSG_FILE.FILE_UPDATE, data: [now] });
    } catch (error) {
      this.log.warn("handleDirIsOutOfDate", error);
    }
  }
}
