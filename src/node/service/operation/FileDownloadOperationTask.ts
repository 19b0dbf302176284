import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { Logger } from "@/common/logsink";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { HttpError } from "@/node/service/rest/HttpError";
import { TransferTask, type Failure, type TransferMissions } from "@/node/service/operation/TransferTask";

const { ACTION, FAIL, SUCCESS } = OPERATION_STATUS;

/** Puts copies of files and folders into a folder of the member's choice. */
export class FileDownloadOperationTask extends TransferTask {
  private readonly log = new Logger("node/service/FileOperationManager");
  private readonly stopping = new AbortController();
  /** Files that were on this machine already. */
  private existCount = 0;
  private totalSaveAsFileCount = 0;
  /** What could not even begin. */
  protected readonly otherFailures: Failure[] = [];

  constructor(missions: TransferMissions) {
    super(OPERATE_TYPE.DOWNLOAD, missions);
  }

  get operateTitle(): string {
    if (this.status === SUCCESS) return "下载成功";
    return `正在下载 [${this.completeFileItemIds.size + this.existCount}/${this.totalSaveAsFileCount}]`;
  }

  async save(rows: readonly FileItem[], folderPath: string): Promise<void> {
    this.fileName = rows[0]?.name ?? "";
    this.fileType = rows[0]?.file_type ?? 0;
    this.fileCount = rows.length;
    this.isPreparing = true;
    this.status = ACTION;
    for (const { file_id, name } of rows) {
      if (this.stopping.signal.aborted) return;
      try {
        await this.missions.saveAs(file_id, folderPath, this.follower);
      } catch (error) {
        if (this.stopping.signal.aborted) return;
        this.log.error("a copy is not complete", name, error);
        this.otherFailures.push({ name, errorCode: (error as HttpError).ret });
      }
    }
    this.isPreparing = false;
    this.handleOperationTaskFinish();
  }

  override async cancel(): Promise<void> {
    this.stopping.abort();
    await super.cancel();
  }

  override toJSON(): OperationRecord {
    const record = super.toJSON();
    const { failures } = this;
    const fileName = failures[0]?.name;
    if (this.status !== FAIL || fileName === undefined) return record;
    const fileCount = failures.length;
    return { ...record, fileName, fileCount, fileTitle: `${fileName} 等 ${fileCount} 个文件下载异常` };
  }

  private readonly follower = {
    signal: this.stopping.signal,
    counted: (count: number): void => {
      this.totalSaveAsFileCount += count;
      this.status = ACTION;
    },
    copied: (): void => {
      this.existCount++;
      this.status = ACTION;
    },
    added: (ids: readonly number[]): void => {
      for (const id of ids) this.fileItemIds.add(id);
    },
  };
}
