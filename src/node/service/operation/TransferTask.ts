/*
 * Keeps one card's state for a group of transfers. The mission manager's events are narrowed to
 * the card's own missions, change the sets of known, finished and failed ids, and from their sizes
 * `handleOperationTaskFinish` works out the status. Subclasses fill `fileItemIds` and say how to
 * retry and what else has failed. The subscriptions begin in the constructor and last until
 * `distroy` is called.
 */
import type { Undo } from "@/common/cleanup";
import { DownloadError, NimbraCGIError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION, OPERATION_STATUS } from "@/common/constants/transfers";
import type { OperationRecord } from "@/common/contract/fileOperationManager";
import { FileOperationTask } from "@/node/service/operation/FileOperationTask";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

const { ACTION, FAIL, SUCCESS } = OPERATION_STATUS;

export type TransferMissions = Pick<
  MissionManager,
  "on" | "add" | "start" | "stop" | "cancel" | "del" | "saveAs" | "downloadDir"
>;

/** Of these the server gives no address. */
const withheld: ReadonlyMap<number | undefined, number> = new Map([
  [NimbraCGIError.NOT_PERMISSION, DownloadError.FILE_FORBIDDEN],
  [NimbraCGIError.FILE_NOT_FOUND, DownloadError.FILE_GONE],
]);

/** What has failed, and one of `MissionErrorCode` where it is known why. */
export type Failure = { readonly name: string; readonly errorCode?: number };

/** Transfers that a member has begun together. They are followed by what the mission manager tells of them. */
export abstract class TransferTask extends FileOperationTask {
  /**
   * An event for an id that is not in here yet is ignored, so ids have to be added before their
   * missions report.
   */
  protected readonly fileItemIds = new Set<number>();
  /**
   * Its size is added to that of the failures to tell whether all have ended, so an id that moves
   * from one to the other must leave the first.
   */
  protected readonly completeFileItemIds = new Set<number>();
  /** Those that have failed, in that order. */
  protected readonly failFileItemInfo = new Map<number, Failure>();
  /** More of them may come. */
  protected isPreparing = false;
  /**
   * From 0 to 1, and used only while the card has exactly one mission.
   */
  private singleMissionPercent = 0;
  private readonly undos: readonly Undo[];

  constructor(
    type: number,
    protected readonly missions: TransferMissions,
  ) {
    super(type);
    this.undos = [
      missions.on(MSG_MISSION.COMPLETE, (ended) => this.handleMissionComplete(this.own(ended))),
      missions.on(MSG_MISSION.ERROR, (mission, { cgiErrorCode }) => {
        const { transmitErrorCode: errorCode } = mission;
        // The mission's own code says only that no address was got. Where the server's answer
        // tells why, that reason replaces it; any other answer leaves the mission's code as it is.
        const reason = errorCode === DownloadError.GET_URL_FAIL ? withheld.get(cgiErrorCode) : undefined;
        this.handleMissionFail(this.own([mission]), reason ?? errorCode);
      }),
      missions.on(MSG_MISSION.PEND, (pending) => this.handleMissionPend(this.own(pending))),
      missions.on(MSG_MISSION.SYNCING, (syncing) => this.handleMissionSyncing(this.own(syncing))),
      missions.on(MSG_MISSION.DELETE, (gone) => this.handleMissionDelete(this.own(gone))),
      missions.on(MSG_MISSION.CANCEL, (cancelled) => {
        const isDone = (mission: MissionItem): boolean => mission.isUploadSuccess() || mission.isDownloadSuccess();
        // Finished missions stay in the sets, so that cancelling the rest does not take them off
        // the card.
        this.handleMissionDelete(this.own(cancelled).filter((mission) => !isDone(mission)));
      }),
    ];
  }

  /** Failures that are no missions. */
  protected abstract get otherFailures(): readonly Failure[];

  get failures(): readonly Failure[] {
    // Missions come first, and `toJSON` shows the code of the first failure alone.
    return [...this.failFileItemInfo.values(), ...this.otherFailures];
  }

  get percent(): string {
    const { size } = this.fileItemIds;
    if (this.status === SUCCESS) return "1.00"; // also when all of it was here
    if (size === 0) return "0";
    // One mission is measured by its bytes, several by how many are finished: 1 of 3 gives "0.33",
    // however far the other two are. Failed ones do not count as progress.
    return (size === 1 ? this.singleMissionPercent : this.completeFileItemIds.size / size).toFixed(2);
  }

  /** Also while others have just gone on by themselves: the card still offers it then. */
  get mayRetry(): boolean {
    return !this.isPreparing && this.failures.length > 0;
  }

  /** Only what has failed. */
  abstract retry(): Promise<void>;
  protected abstract mayHelp(): boolean;

  override toJSON(): OperationRecord {
    const { percent, status, failures } = this;
    // Unless the status is FAIL this is `false`, and spreading that adds no fields to the record.
    const failure = status === FAIL && { errorCode: failures[0]?.errorCode, canRetry: this.mayHelp() };
    return { ...super.toJSON(), percent, showProgress: true, ...failure };
  }

  /** What is finished stays. */
  async cancel(): Promise<void> {
    // Copied before `cancel`, whose events take ids out of `fileItemIds`; `del` still needs the
    // same list.
    const left = [...this.fileItemIds].filter((id) => !this.completeFileItemIds.has(id));
    await this.missions.cancel(left, true);
    await this.missions.del(left);
  }

  override distroy(): void {
    for (const undo of this.undos) undo();
  }

  /** `isEmptied`: nothing is left that the card could tell of. */
  protected handleOperationTaskFinish(isEmptied = false): void {
    const { fileItemIds, completeFileItemIds, failFileItemInfo, failures } = this;
    // Even when all known missions have ended. Once `isPreparing` is cleared, this has to run
    // again for the card to leave ACTION.
    if (this.isPreparing) this.status = ACTION;
    else if (isEmptied && fileItemIds.size === 0 && failures.length === 0) {
      this.fileCount = 0;
      // Reached only after missions were taken away. The last branch would give SUCCESS too, but
      // leave the old `fileCount` standing.
      this.status = SUCCESS;
    } else if (completeFileItemIds.size + failFileItemInfo.size < fileItemIds.size) this.status = ACTION;
    else this.status = failures.length === 0 ? SUCCESS : FAIL;
  }

  /** There are more of them, or these are no longer meant. */
  protected noteIds(_gone: readonly MissionItem[] = []): void {}

  /**
   * The manager's events may concern other cards. When nothing of this one is left, the handlers
   * return without touching the status.
   */
  private own(missions: readonly MissionItem[]): readonly MissionItem[] {
    return missions.filter(({ fileItemId }) => this.fileItemIds.has(fileItemId));
  }

  private handleMissionComplete(missions: readonly MissionItem[]): void {
    if (missions.length === 0) return;
    for (const { fileItemId } of missions) {
      this.failFileItemInfo.delete(fileItemId);
      this.completeFileItemIds.add(fileItemId);
    }
    // Needed for an empty file too, which stays at 0 while syncing.
    this.singleMissionPercent = 1;
    this.handleOperationTaskFinish();
  }

  private handleMissionFail(missions: readonly MissionItem[], errorCode: number | undefined): void {
    if (missions.length === 0) return;
    for (const { fileItemId, name } of missions) {
      this.completeFileItemIds.delete(fileItemId); // the member may have changed the file since
      this.failFileItemInfo.set(fileItemId, { name, errorCode });
    }
    this.handleOperationTaskFinish();
  }

  /** They go on, whoever has seen to it. */
  private handleMissionPend(missions: readonly MissionItem[]): void {
    // `delete` answers true only for ids that had failed, so this clears them and picks them out
    // in one go. Missions pending for the first time change nothing.
    const again = missions.filter(({ fileItemId }) => this.failFileItemInfo.delete(fileItemId));
    if (again.length > 0) this.handleOperationTaskFinish();
  }

  private handleMissionSyncing(missions: readonly MissionItem[]): void {
    if (missions.length === 0) return;
    for (const { fileItemId } of missions) this.failFileItemInfo.delete(fileItemId);
    const [{ syncByteCount, size }] = missions as [MissionItem];
    // A size of 0 would give NaN, and more bytes than the size would go past 1.
    if (this.fileItemIds.size === 1) this.singleMissionPercent = size === 0 ? 0 : Math.min(1, syncByteCount / size);
    else if (this.status === ACTION) return;
    this.status = ACTION;
  }

  private handleMissionDelete(missions: readonly MissionItem[]): void {
    if (missions.length === 0) return;
    const gone: MissionItem[] = [];
    for (const mission of missions) {
      const { fileItemId, name, transmitErrorCode: errorCode } = mission;
      // A mission deleted with an error that the card has not shown yet becomes a failure and
      // keeps its id. If it is deleted again, it is already among the failures and goes for good.
      const isRefused = errorCode !== 0 && !this.failFileItemInfo.has(fileItemId);
      if (isRefused) this.failFileItemInfo.set(fileItemId, { name, errorCode });
      else {
        gone.push(mission);
        this.fileItemIds.delete(fileItemId);
        this.completeFileItemIds.delete(fileItemId);
        this.failFileItemInfo.delete(fileItemId);
      }
    }
    // Gets only those that really left, after the sets are up to date and before the status is
    // worked out.
    this.noteIds(gone);
    this.handleOperationTaskFinish(true);
  }
}
