import { TransformSubState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { hasTransfer, isComingDown, isGoingUp, isInTransfer, isNewFile } from "@/node/model/db_model/user_domain_model/fileRules";
import { fileTable } from "@/node/model/db_model/user_domain_model/tables";
import type { FileBase, FileColumn, FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileItemController, Stored } from "@/node/model/db_model/user_domain_model/FileItemController";
import { TableController, toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";

const { DownloadFail, Idle, UploadFail } = TransformSubState;

const progressColumns = [
  "syncByteCount",
  "uploadDomain",
  "uploadFileKey",
  "uploadFileId",
  "uploadSize",
  "uploadSHA",
  "uploadMD5",
  "transmitTime",
  "transmitErrorCode",
] as const;

/**
 * Writes what the rows of files tell of transfers. It belongs to the room `transfer`, which knows how they stand by now; folders have marks
 * in the same columns. Everybody else has `FileItemController`, which doesn't take them.
 */
export class TransferColumns extends TableController<FileItem> {
  private readonly log = new Logger("node/model/TransferColumns");

  constructor(private readonly files: FileItemController) {
    super(() => files.getSqliteHelper(), fileTable);
  }

  /** With what has to change in the same moment. */
  async updateColumns(
    rows: OneOrMore<Partial<FileItem> & Stored>,
    columns: ReadonlyArray<Exclude<FileColumn, keyof FileBase>>,
  ): Promise<void> {
    await this.updateRows(toList(rows), () => columns);
  }

  async forceUpdateFileItemState(rows: OneOrMore<FileItem>): Promise<void> {
    for (const { name, versionState, transformState, transformSubState } of toList(rows)) {
      this.log.debug("forceUpdateFileItemState", name, versionState, transformState, transformSubState);
    }
    const store = await this.updateRows(toList(rows), () => ["versionState", "transformState", "transformSubState"]);
    this.files.onWritten(store, toList(rows), false);
  }

  /** Writes what has changed of the rows' states. */
  async fastUpdateFileItemState(rows: OneOrMore<FileItem>, isRolledUp = true): Promise<void> {
    const changed = toList(rows).filter(({ changedStates }) => changedStates.length > 0);
    if (changed.length === 0) return;
    const store = await this.updateRows(changed, ({ changedStates }) => changedStates);
    this.files.onWritten(store, changed, isRolledUp);
  }

  /** Where a transfer stands, with what has changed of the states. */
  async fastUpdateTransmitSyncingInfo(
    rows: OneOrMore<FileItem>,
    reason: string,
    others: readonly FileColumn[] = [],
  ): Promise<void> {
    const list = toList(rows);
    for (const item of list) {
      const { name, syncByteCount, uploadSize, transmitTime, transmitErrorCode } = item;
      const written = { syncByteCount, uploadSize, transmitTime, transmitErrorCode };
      this.log.debug("fastUpdateTransmitSyncingInfo filename", name, reason, written);
    }
    const store = await this.updateRows(list, ({ changedStates }) => [...progressColumns, ...others, ...changedStates]);
    const changed = list.filter(({ changedStates }) => changedStates.length > 0);
    this.files.onWritten(store, changed, true);
  }

  /** After the end of the program, or of all transfers: what was under way has failed. */
  async fastResetAllFileItemTransiformSubState(reason: string): Promise<void> {
    this.log.info("fastResetAllFileItemTransiformSubState", reason);
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      await this.update({ transformSubState: DownloadFail }, `${isInTransfer} and ${isComingDown}`, []);
      await this.update({ transformSubState: UploadFail }, `${isInTransfer} and ${isGoingUp}`, []);
      await this.update({ transformSubState: UploadFail }, `${hasTransfer} and ${isNewFile} and transformSubState=${Idle}`, []); // was about to begin
    });
  }

  updateUploadFilePath(localId: number, path: string): Promise<void> {
    return this.update({ uploadFilePath: path }, "local_id=?", [localId]);
  }
}
