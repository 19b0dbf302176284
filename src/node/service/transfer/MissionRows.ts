import { setImmediate } from "node:timers/promises";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { MissionItem } from "@/node/service/transfer/MissionItem";

/** So many take some milliseconds. */
const rowsPerWrite = 500;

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
  private readonly saveFileItemInfos = new Map<number, MissionItem>();
  private readonly removed: MissionItem[] = [];
  private writing?: Promise<void>;
  private registered: MissionItem[] = [];
  private registering?: Promise<void>;

  constructor(
    private readonly files: UserTables["files"],
    private readonly corpId: string,
  ) {}

  /** One write takes all that has gathered meanwhile. A failed one is logged: the transfer itself goes on. */
  save(missions: readonly MissionItem[]): void {
    for (const mission of missions) this.saveFileItemInfos.set(mission.fileItemId, mission);
    this.writing ??= this.write();
  }

  /** Of missions that have rows of their own. */
  remove(missions: readonly MissionItem[]): void {
    for (const mission of missions) this.removed.push(mission);
    this.writing ??= this.write();
  }

  /** Completes when the rows say what the missions do. */
  async settle(): Promise<void> {
    await this.writing;
  }

  /** Their files are in their places. Of uploads nothing stays that would let them go on. */
  async saveEnd(missions: readonly MissionItem[]): Promise<void> {
    const store = await this.files.getSqliteHelper();
    const rows = missions.map((mission) => this.rowOf(mission));
    await this.settle();
    await store.runTogether(async () => {
      await this.files.fastUpdateTransmitSyncingInfo(rows, "MissionRows");
      await this.files.updateColumns(rows, ["uploadFilePath", "uploadSource", "replacedStoreId"]);
    });
  }

  /** Of missions on their way. Their states stay, so that no folder's mark has to be worked out. */
  async saveProgress(missions: readonly MissionItem[]): Promise<void> {
    const counts = missions.map(({ fileItemId: local_id, syncByteCount }) => ({ local_id, syncByteCount }));
    await this.files.updateColumns(counts, ["syncByteCount"]);
  }

  /** Before the server hears that an upload is complete. Then a later run finds out whether it has made the file. */
  saveRegistration(mission: MissionItem): Promise<void> {
    this.registered.push(mission);
    this.registering ??= setImmediate().then(() => {
      const missions = this.registered;
      this.registered = [];
      this.registering = undefined;
      return this.writeRegistrations(missions);
    });
    return this.registering;
  }

  private async writeRegistrations(missions: readonly MissionItem[]): Promise<void> {
    const rows = missions.map((mission) => {
      const { fileInfoEncryKey: encry_key, uploadSource } = mission;
      return Object.assign(this.rowOf(mission), { encry_key, uploadSource });
    });
    const isNew = (_row: FileItem, at: number): boolean => missions[at]!.fileItemRemoteId === "";
    await this.files.updateColumns(rows, registrationColumns);
    // The key of a file that the server has is that of its present content.
    await this.files.updateColumns(rows.filter(isNew), ["encry_key"]);
  }

  private async write(): Promise<void> {
    await setImmediate();
    while (this.saveFileItemInfos.size + this.removed.length > 0) {
      const rows: FileItem[] = [];
      for (const [id, mission] of this.saveFileItemInfos) {
        rows.push(this.rowOf(mission));
        this.saveFileItemInfos.delete(id);
        if (rows.length === rowsPerWrite) break;
      }
      const removed = this.removed.splice(0).map((mission) => this.rowOf(mission));
      try {
        await this.files.fastUpdateTransmitSyncingInfo(rows, "MissionRows");
        await this.files.deleteFileItem(removed);
      } catch (error) {
        this.log.error("the states of missions are not stored", error);
      }
    }
    this.writing = undefined;
  }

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
    row.updateTransformStateAndTransformSubState(mission.transformState, mission.transformSubState);
    return row;
  }
}
