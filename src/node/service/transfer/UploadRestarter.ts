import { TransformState, TransformSubState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { wasSent } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItemController } from "@/node/model/db_model/user_domain_model/FileItemController";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

/** Uploads that read from the drive folder go on when their files are somewhere else. */
export class UploadRestarter {
  private readonly log = new Logger("DriveIndexer");
  private readonly columns: TransferColumns;

  constructor(
    private readonly files: FileItemController,
    private readonly disk: FileUtils,
    private readonly tree: Pick<DriveTree, "isClaimed">,
    private readonly missions: Pick<MissionManager, "upload">,
  ) {
    this.columns = new TransferColumns(files);
  }

  /** The entry lies elsewhere now, with all that is in it. What failed in a folder may have failed for that. Never fails. */
  async restartUploadMission(row: FileItem): Promise<void> {
    try {
      const moved: FileItem[] = [];
      for (const upload of await this.listUploads(row)) {
        if (wasSent.holds(upload) && upload.isUploadingFile()) continue; // it is about to end
        if (upload.uploadFilePath !== "" && (await this.disk.exists(upload.uploadFilePath))) continue;
        const path = this.disk.copyPath(upload) || this.disk.localPath(upload);
        if (await this.follow(upload, path)) moved.push(upload);
      }
      await this.missions.upload(moved, "DriveIndexer");
    } catch (error) {
      this.log.error("uploads are left where they were", row.name, error);
    }
  }

  /** `to` stands for the entry now, and goes on with what was on its way up. Its version state is stored in the same moment. */
  async handOn(from: FileItem, to: FileItem): Promise<void> {
    if (from.isUploadingFile()) {
      to.updateTransformStateAndTransformSubState(TransformState.Uploading, from.transformSubState);
      await this.columns.forceUpdateFileItemState(to);
    } else await this.files.updateVersionState(to);
    await this.restartUploadMission(to);
  }

  /** Not where another upload has found the same file: it would go up twice. In a turn, as others reserve files for theirs. */
  private follow(upload: FileItem, path: string): Promise<boolean> {
    return this.disk.inTurn(async () => {
      if (!(await this.disk.exists(path))) return false;
      if (await this.tree.isClaimed(upload, await this.disk.findSpelling(path))) return false;
      await this.columns.updateUploadFilePath(upload.local_id!, path);
      return true;
    });
  }

  private async listUploads(row: FileItem): Promise<readonly FileItem[]> {
    if (!row.isDirectory()) return row.isUploadingFile() || row.transformSubState === TransformSubState.UploadFail ? [row] : [];
    const failed = await this.files.getAllUploadFailFileItemsByFolderId(row.file_id);
    return [...(await this.files.getAllUploadingFileItemsByFolderId(row)), ...failed];
  }
}
