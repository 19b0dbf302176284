import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { OPERATE_TYPE, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { displayContent } from "@/node/service/operation/FileOperationTask";
import type { MissionInitiator, PathFailure, UploadNews } from "@/node/service/operation/MissionInitiator";
import { TransferTask, type Failure, type TransferMissions } from "@/node/service/operation/TransferTask";

const { ACTION, FAIL, PENDING, SUCCESS, UPDATE } = OPERATION_STATUS;
const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;
const source = "Client";

const typeOf = (path: string): Promise<number> =>
  stat(path).then(
    (found) => (found.isDirectory() ? kEntryDir : kEntryFile),
    () => kEntryDir,
  );

/** Brings local files and folders, or files that have a row already, to the server. */
export class FileUploadOperationTask extends TransferTask {
  private readonly log = new Logger("node/service/FileOperationManager");
  private uploadFailFileParams: readonly PathFailure[] = [];
  /** Of the first failed path. */
  private failedPathType: number = kEntryFile;
  private shouldContinue = true;

  constructor(
    missions: TransferMissions,
    private readonly initiator: Pick<MissionInitiator, "uploadFilePaths">,
    private readonly files: Pick<UserTables["files"], "getFileItemById">,
  ) {
    super(OPERATE_TYPE.UPLOAD, missions);
  }

  protected get otherFailures(): readonly Failure[] {
    return this.uploadFailFileParams.map(({ filePath, errorCode }) => ({ name: basename(filePath), errorCode }));
  }

  get operateTitle(): string {
    const { status, failures } = this;
    if (status === FAIL) return `${failures[0]?.name}等${failures.length}个文件上传异常`;
    if (status === SUCCESS) return "上传成功";
    return status === PENDING || status === UPDATE ? "准备上传" : "正在上传";
  }

  async uploadFiles(paths: readonly string[], spaceId: string, folderId: string, from: string): Promise<void> {
    this.fileName = basename(paths[0] ?? "");
    this.fileType = await typeOf(paths[0] ?? "");
    this.fileCount = paths.length;
    this.status = UPDATE;
    await this.initiate([[paths, spaceId, folderId]], from);
  }

  async uploadByFileItemIds(ids: readonly number[], from: string): Promise<void> {
    this.status = UPDATE;
    await this.startMissions(ids, from);
  }

  /** Only what has failed. */
  async retry(): Promise<void> {
    this.isPreparing = true;
    this.status = UPDATE;
    const failed = new Map(this.failFileItemInfo);
    const paths = this.uploadFailFileParams;
    this.failFileItemInfo.clear();
    this.uploadFailFileParams = [];
    try {
      if (failed.size > 0) await this.startMissions([...failed.keys()], source);
    } catch (error) {
      this.log.error("failed uploads do not begin again", error);
      for (const [id, failure] of failed) this.failFileItemInfo.set(id, failure);
    }
    for (const [id, failure] of failed) {
      if (this.fileItemIds.has(id)) continue;
      this.fileItemIds.add(id); // nothing is left of it here, as its space is gone: that is no success
      this.failFileItemInfo.set(id, failure);
    }
    await this.initiate(
      paths.map(({ filePath, roomId, fatherId }) => [[filePath], roomId, fatherId]),
      source,
    );
  }

  override async cancel(): Promise<void> {
    this.shouldContinue = false;
    await super.cancel();
  }

  override toJSON(): OperationRecord {
    const record = super.toJSON();
    const { failures, failFileItemInfo, failedPathType } = this;
    const fileName = failures[0]?.name;
    if (this.status !== FAIL || fileName === undefined) return record;
    const fileType = failFileItemInfo.size > 0 ? kEntryFile : failedPathType;
    const fileCount = failures.length;
    return { ...record, fileName, fileType, fileCount, fileTitle: displayContent(fileName, fileCount) };
  }

  /** Lists of paths, each with its space and folder there. */
  private async initiate(
    lists: ReadonlyArray<readonly [paths: readonly string[], spaceId: string, folderId: string]>,
    from: string,
  ): Promise<void> {
    this.isPreparing = true;
    for (const [paths, roomId, fatherId] of lists) {
      if (!this.shouldContinue) return;
      try {
        await this.initiator.uploadFilePaths(paths, roomId, fatherId, this.handleProgress, from);
      } catch (error) {
        this.log.error("nothing of these paths is uploaded", paths.length, error);
        await this.noteFailures(paths.map((filePath) => ({ filePath, roomId, fatherId })));
      }
    }
    this.isPreparing = false;
    if (this.shouldContinue) this.handleOperationTaskFinish(true);
  }

  private readonly handleProgress = ({ fileItemLocalIds, errorInfos }: UploadNews): boolean => {
    if (!this.shouldContinue) {
      this.missions.del(fileItemLocalIds).catch((error: unknown) => this.log.error("cancelled uploads are left", error));
      return false;
    }
    this.addIds(fileItemLocalIds);
    void this.noteFailures(errorInfos);
    this.status = ACTION;
    return true;
  };

  private async noteFailures(failures: readonly PathFailure[]): Promise<void> {
    const isFirst = this.uploadFailFileParams.length === 0 && failures.length > 0;
    this.uploadFailFileParams = [...this.uploadFailFileParams, ...failures];
    if (isFirst) this.failedPathType = await typeOf(failures[0]!.filePath);
  }

  private async startMissions(ids: readonly number[], from: string): Promise<void> {
    const added = await this.missions.add(ids, { syncType: 1 }, from);
    if (!this.shouldContinue) return this.missions.del(added); // cancelled meanwhile
    for (const id of ids) this.fileItemIds.delete(id); // the rows of some may be gone
    this.addIds(added);
    this.status = ACTION;
    if (added.length > 0) await this.missions.start(added, from);
    else this.handleOperationTaskFinish(true);
  }

  private addIds(ids: readonly number[]): void {
    for (const id of ids) this.fileItemIds.add(id);
    this.noteIds();
  }

  protected override noteIds(): void {
    if (this.fileItemIds.size === 0) return;
    this.fileCount = this.fileItemIds.size;
    void this.updateDisplay();
  }

  /** The first one stands for all. */
  private async updateDisplay(): Promise<void> {
    const [id] = this.fileItemIds;
    const row = await this.files.getFileItemById(id!);
    if (!row || this.fileName === row.name) return;
    this.fileName = row.name;
    this.fileType = kEntryFile;
    this.onStatusUpdate();
  }
}
