import { TransformState, TransformSubState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { inChunks } from "@/common/utils/inChunks";
import { together } from "@/node/lib/together";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { Upload } from "@/node/service/transfer/Upload";

/** So many take some milliseconds. */
const rowsPerWrite = 500;

/** A local file that is to go up for a row, and the version that the member has chosen to replace by it. */
export type UploadSource = { readonly fileItemId: number; readonly filePath: string; readonly replacedStoreId?: string };

type Change = { readonly mission: MissionItem; readonly isGone: boolean };

const registrationColumns = [
  "uploadDomain",
  "uploadFileKey",
  "uploadFileId",
  "uploadSize",
  "uploadSHA",
  "uploadMD5",
  "uploadSource",
  "syncByteCount",
] as const;

/** Keeps in the rows of the files how their missions stand: after a kill nothing else tells. */
export class MissionRows {
  private readonly log = new Logger("node/service/MissionRows");
  private written: Promise<void> = Promise.resolve();

  private readonly columns: TransferColumns;

  constructor(
    private readonly files: UserTables["files"],
    private readonly corpId: string,
  ) {
    this.columns = new TransferColumns(files);
  }

  /** A failed write is logged: the transfer itself goes on. */
  save(missions: readonly MissionItem[]): void {
    for (const mission of missions) this.written = this.write({ mission, isGone: false });
  }

  /** Of missions that have rows of their own. */
  remove(missions: readonly MissionItem[]): void {
    for (const mission of missions) this.written = this.write({ mission, isGone: true });
  }

  /** Completes when the rows say what the missions do. */
  async settle(): Promise<void> {
    await this.written;
  }

  /** Fails when the store does. */
  async saveNow(missions: readonly MissionItem[]): Promise<void> {
    for (const some of inChunks(missions, rowsPerWrite)) {
      const rows = some.map((mission) => this.rowOf(mission));
      await this.columns.fastUpdateTransmitSyncingInfo(rows, "MissionRows");
    }
  }

  /** Their files are in their places. Of uploads nothing stays that would let them go on. */
  async saveEnd(missions: readonly MissionItem[]): Promise<void> {
    const rows = missions.map((mission) => this.rowOf(mission));
    await this.settle();
    await this.columns.fastUpdateTransmitSyncingInfo(rows, "MissionRows", ["uploadFilePath", "uploadSource", "replacedStoreId"]);
  }

  /** Of missions on their way: no folder's mark has to be worked out for it. Most small ones end before. */
  saveProgress(missions: readonly MissionItem[]): void {
    const rows = missions.map(({ fileItemId: local_id, syncByteCount, storedSubState: transformSubState }) => {
      return { local_id, syncByteCount, transformSubState };
    });
    this.columns
      .updateColumns(rows, ["syncByteCount", "transformSubState"])
      .catch((error: unknown) => this.log.warn("how far transfers are is not stored", error));
  }

  /** Before the server hears that an upload is complete. Then a later run finds out whether it has made the file. */
  readonly saveRegistration = together<Upload>(async (missions) => {
    const rows = missions.map((mission) => {
      const { fileInfoEncryKey: encry_key, uploadSource } = mission;
      return Object.assign(this.rowOf(mission), { encry_key, uploadSource });
    });
    // The key of a file that the server has is that of its present content.
    const isNew = (_row: FileItem, at: number): boolean => missions[at]!.fileItemRemoteId === "";
    const [added, others] = [rows.filter(isNew), rows.filter((row, at) => !isNew(row, at))];
    const store = await this.files.getSqliteHelper();
    await store.runTogether(async () => {
      await this.columns.updateColumns(added, [...registrationColumns, "encry_key"]);
      await this.columns.updateColumns(others, registrationColumns);
    });
  });

  /** The server has made a file of an earlier state of the upload, which is its next version now. */
  async saveServed({ fileItemId: local_id, fileItemRemoteId: file_id, overideUploadStoreId }: Upload): Promise<void> {
    const store = await this.files.getSqliteHelper();
    await store.runTogether(async () => {
      await this.columns.updateColumns({ local_id, replacedStoreId: overideUploadStoreId }, ["replacedStoreId"]);
      // A list may have been quicker, and have made a row of the file. The upload takes that over at its end.
      if (!(await this.files.getFileItemByRemoteFileId(file_id)))
        await this.columns.updateColumns({ local_id, file_id }, ["file_id"]);
    });
  }

  async saveSources(sources: readonly UploadSource[]): Promise<void> {
    const rows = sources.map(({ fileItemId: local_id, filePath: uploadFilePath, replacedStoreId }) => {
      return { local_id, uploadFilePath, replacedStoreId };
    });
    const isReplacing = ({ replacedStoreId }: (typeof rows)[number]): boolean => replacedStoreId !== undefined;
    const store = await this.files.getSqliteHelper();
    await store.runTogether(async () => {
      await this.columns.updateColumns(rows, ["uploadFilePath"]);
      await this.columns.updateColumns(rows.filter(isReplacing), ["replacedStoreId"]);
    });
  }

  /** Of files without a transfer. With their version states, so that a sudden end leaves both or none. */
  async forget(rows: readonly FileItem[]): Promise<void> {
    for (const row of rows) row.updateTransformStateAndTransformSubState(TransformState.Idle, TransformSubState.Idle);
    await this.columns.fastUpdateFileItemState(rows);
  }

  private readonly write = together<Change>(async (changes) => {
    const saved = new Map<number, MissionItem>();
    for (const { mission, isGone } of changes) if (!isGone) saved.set(mission.fileItemId, mission);
    const removed = changes.filter(({ isGone }) => isGone).map(({ mission }) => this.rowOf(mission));
    try {
      await this.saveNow([...saved.values()]);
      await this.files.deleteFileItem(removed);
    } catch (error) {
      this.log.error("the states of missions are not stored", error);
    }
  });

  /** Only what the store's writes of a transfer look at. */
  private rowOf(mission: MissionItem): FileItem {
    const row = Object.assign(new FileItem(), {
      local_id: mission.fileItemId,
      father_id: mission.parentId,
      space_id: mission.roomId,
      corpId: this.corpId,
      isSaveAs: Number(mission.isSaveAsMission),
      syncByteCount: mission.syncByteCount,
      uploadDomain: mission.uploadDomain,
      uploadFileKey: mission.uploadFileKey,
      uploadFileId: mission.uploadFileId,
      uploadSize: mission.uploadSize,
      uploadSHA: mission.sha,
      uploadMD5: mission.md5,
      transmitTime: mission.transmitTime,
      transmitErrorCode: mission.transmitErrorCode,
    });
    row.updateTransformStateAndTransformSubState(mission.transformState, mission.storedSubState);
    return row;
  }
}
