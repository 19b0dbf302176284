import { setTimeout as delay } from "node:timers/promises";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_FILE, TransformSubState, VersionAction, VersionState } from "@/common/constants/fileItem";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { TransferColumns } from "@/node/model/db_model/user_domain_model/TransferColumns";

const { Synced_UpToDate, Not_Synced_Download } = VersionState;
const { Idle, Downloading } = TransformSubState;
const { MayBeAnyState_trigger_NotSyncDownload, NotSyncDownload_trigger_UpToDate, UpToDate_trigger_NotSyncDownload } =
  VersionAction;

/** While many files are written, all of so short a time cost one run. */
const shortestPauseMs = 50;

/** A file or folder that was written: where it lies, and whether it is in transfer. */
export type Change = Pick<FileItem, "local_id" | "father_id" | "space_id" | "corpId" | "isSaveAs" | "isSyncing">;
type Place = Pick<Change, "space_id" | "corpId"> & Partial<Pick<Change, "local_id" | "father_id">>;

/** Something has gone from there, or its marks are in doubt. */
export const changeAt = ({ local_id, father_id = "", space_id, corpId }: Place): Change => ({
  local_id,
  father_id,
  space_id,
  corpId,
  isSaveAs: 0,
  isSyncing: false,
});

/**
 * Keeps the marks of folders, spaces and companies equal to the state of the files below them. Runs never overlap, and each
 * reads the store anew; what is written during a run starts another one. So the last run has seen the last write.
 */
export class StateRollUp {
  private readonly log = new Logger("node/model/StateRollUp");
  /** By key: of a row given twice the later state holds. */
  private waiting = new Map<unknown, Change>();
  private running?: Promise<void>;
  private endedAt = -Infinity;
  private readonly marks: TransferColumns;

  constructor(
    private readonly tables: Pick<UserTables, "files" | "rooms" | "corps" | "states">,
    private readonly broadcast: (message: SseMessage) => void,
  ) {
    this.marks = new TransferColumns(tables.files);
  }

  /** Writers go on meanwhile. It completes when the marks are right again, and never fails. */
  async start(changes: readonly Change[]): Promise<void> {
    for (const change of changes) this.waiting.set(change.local_id ?? change, change);
    if (this.waiting.size > 0) this.running ??= this.run();
    await this.running;
  }

  /** Works out all marks that may be wrong: a process that was killed may have written files and not what is above them. */
  async startAll(): Promise<void> {
    const { files, rooms } = this.tables;
    const spaces = (await rooms.getAllRooms()).map(({ space_id, corpId }) => ({ space_id, corpId }));
    await this.start([...spaces, ...(await files.getWronglyMarkedFolders())].map(changeAt));
  }

  private async run(): Promise<void> {
    while (this.waiting.size > 0) {
      const pauseMs = this.endedAt + shortestPauseMs - performance.now();
      if (pauseMs > 0) await delay(pauseMs);
      const rows = [...this.waiting.values()];
      this.waiting.clear();
      try {
        await this.updateOutterFolderState(rows);
      } catch (error) {
        this.log.error("updateOutterFolderState error ", error);
      }
      try {
        await this.updateOuterRoomItemAndCorpItemState(rows);
      } catch (error) {
        this.log.error("updateOuterRoomItemAndCorpItemState error ", error);
      }
      this.endedAt = performance.now();
    }
    this.running = undefined;
  }

  private async updateOutterFolderState(rows: readonly Change[]): Promise<void> {
    const real = rows.filter(({ isSaveAs }) => isSaveAs === 0);
    const parentsOf = (list: readonly Change[]): string[] => [...new Set(list.map(({ father_id }) => father_id))];
    const busy = await this.tables.files.getAllParentToRoomRoot(parentsOf(real.filter(({ isSyncing }) => isSyncing)));
    for (const folder of busy) {
      if (folder.versionState !== Not_Synced_Download) folder.performVersionAction(MayBeAnyState_trigger_NotSyncDownload);
      if (folder.transformSubState !== Downloading) folder.updateTransformStateAndTransformSubState(null, Downloading);
    }
    const isBusy = new Set(busy.map(({ local_id }) => local_id));
    const quiet = (await this.tables.files.getAllParentToRoomRoot(parentsOf(real))).filter(
      ({ local_id }) => !isBusy.has(local_id),
    );
    const relabelled = await this.markByContent(quiet);

    const changed = [...busy, ...quiet].filter((folder) => folder.changedStates.length > 0 || relabelled.has(folder));
    if (changed.length === 0) return;
    await this.marks.fastUpdateFileItemState(changed, false);
    this.log.info("DIRECTORY_UPDATE 1 ", changed.length);
    this.broadcast({ type: MSG_FILE.DIRECTORY_UPDATE, data: changed });
  }

  /** Answers those that lack files now, or do so no more. */
  private async markByContent(folders: readonly FileItem[]): Promise<ReadonlySet<FileItem>> {
    const relabelled = new Set<FileItem>();
    const spaces = await this.tables.rooms.getRoomByRoomIds([...new Set(folders.map(({ space_id }) => space_id))]);
    const listedByFolder = new Set(spaces.filter((space) => space.isPageRequest()).map(({ space_id }) => space_id));
    for (const folder of folders) {
      if (folder.relativeIds === "") continue; // nothing is found below it yet
      const below = await this.tables.files.describeSubtree(folder);
      const { isOutOfStepBelow, isInTransferBelow, isUnlistedBelow } = below;
      const errorCode = below.isUnsentBelow && !isInTransferBelow ? UploadError.UPLOAD_INTERRUPTED : 0;
      if (folder.transmitErrorCode !== errorCode) relabelled.add(Object.assign(folder, { transmitErrorCode: errorCode }));
      const isUpToDate = !isOutOfStepBelow && !(isUnlistedBelow && listedByFolder.has(folder.space_id));
      const subState = !isUpToDate && isInTransferBelow ? Downloading : Idle;
      if (folder.transformSubState !== subState) folder.updateTransformStateAndTransformSubState(null, subState);
      folder.performVersionAction(isUpToDate ? NotSyncDownload_trigger_UpToDate : UpToDate_trigger_NotSyncDownload);
    }
    if (relabelled.size > 0) await this.marks.updateColumns([...relabelled], ["transmitErrorCode"]);
    return relabelled;
  }

  /** Companies after spaces: they see what has just been written. */
  private async updateOuterRoomItemAndCorpItemState(rows: readonly Change[]): Promise<void> {
    const { files, rooms, corps, states } = this.tables;
    for (const space of await rooms.getRoomByRoomIds([...new Set(rows.map((row) => row.space_id))])) {
      const state = (await files.isSpaceOutOfStep(space.space_id)) ? Not_Synced_Download : Synced_UpToDate;
      if (state === space.versionState) continue;
      await rooms.updateVersionStateByRoomId(space.space_id, state);
      states.emit("SPACE", Object.assign(space, { versionState: state }));
    }
    for (const company of await corps.getCorpByCorpIds([...new Set(rows.map(({ corpId }) => corpId))])) {
      const left = await rooms.getNotUpToDateRoomListByCorpId(company.corpid);
      const state = left.length > 0 ? Not_Synced_Download : Synced_UpToDate;
      if (state === company.versionState) continue;
      await corps.updateVersionStateByCorpId(company.corpid, state);
      states.emit("COMPANY", Object.assign(company, { versionState: state }));
    }
  }
}
