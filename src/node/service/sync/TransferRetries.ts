import { MSG_MISSION } from "@/common/constants/transfers";
import { DownloadError, NimbraCGIError, UploadError } from "@/common/constants/MissionErrorCode";
import { SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { UploadRestarter } from "@/node/service/transfer/UploadRestarter";
import type { NodeFsWatcher } from "@/node/service/sync/NodeFsWatcher";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { pathBelow } from "@/node/service/disk/FileUtils";
import { look } from "@/node/service/disk/Stats";
import type { TransferFailure } from "@/node/service/transfer/engines";
import { isRefusedDownload } from "@/node/service/transfer/download/AddressRequest";
import { hasRoomFor } from "@/node/service/transfer/download/hasRoomFor";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { pauseAfter, type WaitingTimes } from "@/node/lib/waitingTimes";

const diskFullCodes: ReadonlyArray<number | undefined> = [
  DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL,
  UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY,
];

/** What the server refuses an upload for good has codes of its own, but for a folder that is gone. */
const troubleCodes: ReadonlyArray<number | undefined> = [
  UploadError.NIMBRA_CGI_ERROR_BEFORE_CARGON,
  UploadError.NIMBRA_CGI_ERROR_AFTER_CARGON_SUCCEED,
];

/** The server takes nothing more from the member or the company until somebody makes room there or buys some. */
const quotaFullCodes: ReadonlyArray<number | undefined> = [
  UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON,
  UploadError.NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP,
];

/** Each is read whole before the server says whether it has room. Where one gets through, the next follow. */
const mostWithoutQuota = 10;

/** A file that fails more often may be damaged on the server: it must not be fetched again whenever another one gets through. */
const likelyOutages = 5;
/** What came was not the file: a damaged one is fetched whole each time, and may be large. */
const damageCodes: ReadonlyArray<number | undefined> = [
  DownloadError.DOWNLOAD_DONE_HASH_ERROR,
  DownloadError.DOWNLOAD_DECRYPT_ERROR,
];

export type RetryParts = {
  readonly files: Pick<UserTables["files"], "getFileItemById" | "getFileItemByDiskPath">;
  readonly disk: FileUtils;
  readonly tree: Pick<DriveTree, "spaceFolder" | "whileReserved">;
  readonly missions: Pick<MissionManager, "on" | "start">;
  readonly restarter: Pick<UploadRestarter, "restartUploadMission">;
  readonly comparison: Pick<NodeFsWatcher, "compareSoon">;
  readonly times: Pick<WaitingTimes, "retryMs">;
};

type Failure = {
  readonly mission: MissionItem;
  /** Where the disk did not take the file, for its name: until it belongs elsewhere there is no use in another try. */
  refusedPath: string;
  /** The disk had no room for it. */
  lacksRoom: boolean;
  /** The server had none. */
  lacksQuota: boolean;
  count: number;
  timer?: NodeJS.Timeout;
};

/**
 * Lets transfers of the drive folder that have failed go on by themselves. What the server refuses or the member stops waits for the
 * file's next change, or for the next start; only for want of room there it is tried again.
 */
export class TransferRetries {
  private readonly log = new Logger("TransferRetries");
  private readonly failures = new Map<number, Failure>();

  constructor(private readonly parts: RetryParts) {}

  /** Answers the undo. */
  listen(): () => void {
    const { missions } = this.parts;
    const forget = (list: readonly MissionItem[]): void => {
      for (const { fileItemId } of list) this.forget(fileItemId);
    };
    const undos = [
      missions.on(MSG_MISSION.ERROR, (mission, error) => void this.take(mission, error)),
      missions.on(MSG_MISSION.COMPLETE, (list) => {
        const hadFailed = list.some(({ fileItemId }) => this.failures.has(fileItemId));
        const hasSent = list.some((mission) => !mission.isDownload());
        forget(list);
        // What kept it off kept off others, too; and where one file has found room on the server, others may.
        this.retrySoon(likelyOutages, ({ lacksQuota }) => hadFailed || (hasSent && lacksQuota));
      }),
      ...[MSG_MISSION.STOP, MSG_MISSION.CANCEL, MSG_MISSION.DELETE].map((name) => missions.on(name, forget)),
    ];
    return () => {
      for (const undo of undos) undo();
      for (const id of this.failures.keys()) this.forget(id);
    };
  }

  /** Whether no transfer waits for its next try. */
  get isIdle(): boolean {
    return [...this.failures.values()].every(({ refusedPath }) => refusedPath !== "");
  }

  /** The server can be reached again. */
  retryNow(): void {
    for (const [id, failure] of this.failures) {
      failure.count = 0;
      if (failure.timer) void this.retry(id);
    }
  }

  /** It did not answer for a moment. What has failed more than once waits its time. */
  retryFirst(): void {
    this.retrySoon(1);
  }

  private retrySoon(mostFailures: number, isMeant = (_failure: Failure): boolean => true): void {
    let withoutQuota = 0;
    for (const [id, failure] of this.failures) {
      if (!failure.timer || failure.count > mostFailures || !isMeant(failure)) continue;
      if (!failure.lacksQuota || ++withoutQuota <= mostWithoutQuota) void this.retry(id);
    }
  }

  /** The member may have made some on the disk. */
  async lookForRoom(): Promise<void> {
    for (const [id, { mission, lacksRoom }] of this.failures) if (lacksRoom && (await this.hasRoom(mission))) void this.retry(id);
  }

  private hasRoom({ size }: MissionItem): Promise<boolean> {
    return hasRoomFor(this.parts.disk.getDownloadTempdDir(), size);
  }

  private forget(id: number): void {
    clearTimeout(this.failures.get(id)?.timer);
    this.failures.delete(id);
  }

  private async take(mission: MissionItem, error: TransferFailure): Promise<void> {
    const { fileItemId: id } = mission;
    const lacksQuota = quotaFullCodes.includes(error.errorCode);
    const { cgiErrorCode: ret = 0 } = error;
    const isReplaced = ret === NimbraCGIError.FILE_EXPIRED;
    const isTroubled = troubleCodes.includes(error.errorCode) && ret !== NimbraCGIError.FILE_NOT_FOUND;
    const isRefusedUpload = ret !== 0 && !lacksQuota && !isTroubled;
    const isRefused = mission.isDownload() ? isRefusedDownload(ret) && !isReplaced : isRefusedUpload;
    if (isRefused) return this.forget(id);
    const hasFailedOften = (this.failures.get(id)?.count ?? 0) >= likelyOutages;
    if (hasFailedOften && damageCodes.includes(error.errorCode)) return this.forget(id);
    const failure: Failure = { count: 0, ...this.failures.get(id), mission, refusedPath: "", lacksRoom: false, lacksQuota };
    this.failures.set(id, failure);
    if (isReplaced && failure.count++ === 0) return this.retry(id); // its folder has just been listed: there is a newer version
    // The private trash holds what the server has, too.
    const isDiskFull = diskFullCodes.includes(error.errorCode);
    if (isDiskFull && (await this.parts.disk.trash.makeRoom().catch(() => false))) return this.retry(id);
    failure.lacksRoom = isDiskFull && !(await this.hasRoom(mission));
    if (error.errorCode === DownloadError.DOWNLOAD_MKDIR_ERROR) failure.refusedPath = await this.findPlace(id);
    if (!failure.timer) this.wait(id, failure); // or else somebody has tried it in a pause, which is no longer for that
  }

  private async findPlace(id: number): Promise<string> {
    const row = await this.parts.files.getFileItemById(id).catch(() => null);
    return row ? this.parts.disk.localPath(row) : "";
  }

  private wait(id: number, failure: Failure): void {
    const failures = failure.lacksQuota ? Infinity : failure.count; // each try opens a box
    failure.count += 1;
    failure.timer = setTimeout(() => void this.retry(id), pauseAfter(failures, this.parts.times)).unref();
  }

  /** Never fails. */
  private async retry(id: number): Promise<void> {
    const failure = this.failures.get(id);
    if (!failure) return;
    clearTimeout(failure.timer);
    failure.timer = undefined;
    try {
      const row = await this.parts.files.getFileItemById(id);
      if (!row || !this.isOurs(row, failure.mission)) return this.forget(id);
      if (!(await this.parts.disk.root.isThere())) return this.wait(id, failure); // the drive folder is away for a moment
      if (failure.refusedPath !== "" && failure.refusedPath === this.parts.disk.localPath(row)) return this.wait(id, failure);
      const isDownload = failure.mission.isDownload();
      const found = isDownload ? undefined : await look(row.uploadFilePath).catch(() => null);
      if (found === null) return this.wait(id, failure); // nobody can tell now
      if (isDownload) await this.parts.missions.start(id, "DriveManager");
      else if (found?.isFile()) await this.retryUpload(row);
      else {
        this.forget(id);
        await this.parts.restarter.restartUploadMission(row);
        this.parts.comparison.compareSoon([row.uploadFilePath]); // where it is gone, nothing is left to send
      }
    } catch (error) {
      this.log.warn("a transfer does not go on", id, error);
      this.forget(id);
    }
  }

  /** The server's file may have come to the place of the member's new one. That has another name then, and the comparison finds it. */
  private retryUpload(row: FileItem): Promise<void> {
    const { disk, files, tree, missions } = this.parts;
    return tree.whileReserved([row.uploadFilePath], async () => {
      const place = pathBelow(tree.spaceFolder(row), await disk.findSpelling(row.uploadFilePath));
      const owner = place === undefined ? null : await files.getFileItemByDiskPath(row.space_id, place);
      if (owner && owner.local_id !== row.local_id) this.forget(row.local_id!);
      else await missions.start(row.local_id!, "DriveManager");
    });
  }

  /** The mission tells what has failed: on a full disk its row does not. */
  private isOurs({ uploadFilePath, syncFlag, versionState, isSaveAs }: FileItem, mission: MissionItem): boolean {
    if (isSaveAs === 1) return false;
    const { DownloadFail, UploadFail } = TransformSubState;
    if (mission.transformSubState === UploadFail) return pathBelow(this.parts.disk.getDriveRoot(), uploadFilePath) !== undefined;
    const isKept = syncFlag === SyncFlag.Sync || versionState === VersionState.Synced_OutOfDate;
    return mission.transformSubState === DownloadFail && isKept;
  }
}
