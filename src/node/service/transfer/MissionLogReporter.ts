/*
 * Turns the events of transfers into usage reports and into requests that tell the server of
 * finished files. START notes the byte count and the time under the row's id; COMPLETE takes that
 * note out to work out a speed, while STOP and ERROR discard it. Reports go out directly from the
 * event handlers, whereas requests wait in a queue of limited width whose failures are logged and
 * go no further. The listeners have to be attached before transfers start, or their end finds no
 * note and yields no speed.
 */
import { extname } from "node:path";
import PQueue from "p-queue";
import { UploadError } from "@/common/constants/MissionErrorCode";
import { MSG_MISSION } from "@/common/constants/transfers";
import type { ConflictFile } from "@/common/constants/windowMessages";
import { Logger } from "@/common/logsink";
import { lumiq, type UsageFields } from "@/common/lumiq";
import { OSUtils } from "@/common/OSUtils";
import { Vldiskfilecomm_OpType, Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { disk, Vorlix_NewFileMgrReq } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";
import type { RecentFileManager } from "@/node/service/recent/RecentFileManager";
import type { ReportManager } from "@/node/service/reporter/ReportManager";
import type { TransferFailure } from "@/node/service/transfer/engines";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";

const { NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP, NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON } = UploadError;
/**
 * Typed as plain numbers so that `includes` accepts whatever code a failure carries.
 */
const capacityErrors: readonly number[] = [
  UploadError.NIMBRA_CGI_ERROR_DRIVE_OVER_CAPACITY,
  NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_CORP,
  NIMBRA_CGI_ERROR_CARGON_OVER_CAPACITY_PERSON,
];

/** What the server is told of finished files holds up no transfer. */
const requestsAtOnce = 4;

type LogReporterParts = {
  readonly signIn: Pick<SignIn, "corpId" | "vid" | "identity" | "rest" | "signal">;
  readonly reports: Pick<ReportManager, "oss" | "moniter">;
  readonly recent: Pick<RecentFileManager, "recordOperation">;
  /** Lets colleagues' machines know that this one has the file. */
  readonly tellHolder?: (fileId: string) => Promise<void>;
};

/** Reports how transfers go, and tells the server which files are here. */
export class MissionLogReporter {
  private readonly log = new Logger("node/service/MissionLogReporter");
  /**
   * Keyed by `fileItemId`. A further START for the same row replaces the entry, so a speed covers
   * the latest run alone.
   */
  private readonly speedCacheMap = new Map<number, { readonly startSize: number; readonly startTime: number }>();
  private readonly requests = new PQueue({ concurrency: requestsAtOnce });

  constructor(private readonly parts: LogReporterParts) {
    // Drops the requests still waiting when the sign-in ends; those already running are not
    // interrupted by this.
    parts.signIn.signal.addEventListener("abort", () => this.requests.clear());
  }

  initEventListener(manager: Pick<MissionManager, "on">): void {
    manager.on(MSG_MISSION.START, (mission) => this.start(mission));
    // The pause must not count as transfer time: the next START measures afresh.
    manager.on(MSG_MISSION.STOP, (missions) => {
      for (const { fileItemId } of missions) this.speedCacheMap.delete(fileItemId);
    });
    manager.on(MSG_MISSION.ERROR, (mission, error) => this.error(mission, error));
    manager.on(MSG_MISSION.CONFLICT, (other, own, mission) => this.conflict(other, own, mission));
    manager.on(MSG_MISSION.COMPLETE, (missions) => this.complete(missions));
  }

  private start(mission: MissionItem): void {
    // What an earlier run already brought is kept as `startSize`, to be subtracted from the size
    // at the end.
    this.speedCacheMap.set(mission.fileItemId, { startSize: mission.syncByteCount, startTime: Date.now() });
    if (!mission.isDownload()) {
      this.logItem("file_operate_upload_normal");
      this.onLumiq("file_upload_start", mission);
      this.idLogItem(OSUtils.isWindows() ? 10 : 11);
    } else if (!mission.isP2PDownloading) {
      this.logItem("file_operate_download_normal");
      this.onLumiq("file_download_start", mission);
    }
  }

  /**
   * Failures without codes are reported with 0 for both. The code also picks the item's name: one
   * from `capacityErrors` on an upload gives `file_operate_upload_over_capacity##` and the code,
   * others give `fail`.
   */
  private error(mission: MissionItem, { errorCode = 0, cgiErrorCode = 0 }: TransferFailure): void {
    this.speedCacheMap.delete(mission.fileItemId);
    const direction = mission.isDownload() ? "download" : "upload";
    const kind = capacityErrors.includes(errorCode) ? "over_capacity" : "fail";
    this.logItem(`file_operate_${direction}_${kind}##${errorCode}`);
    this.onLumiq(`file_${direction}_fail`, mission, { errorCode, cgiErrorCode });
  }

  private conflict(other: ConflictFile, own: ConflictFile, mission?: MissionItem): void {
    this.logItem("conflict_doc", "conflict");
    this.idLogItem(5, "mission_IDKey");
    this.log.info("conflict", { other: other.store_id, own: own.store_id, by: other.update_vid });
    // 1 when the other version was last changed by the signed-in member, 0 when by somebody else.
    const isSelfConflict = Number(other.update_vid === this.parts.signIn.vid);
    // The event may come without a mission, and the usage report can't be filled without one. The
    // items above are sent either way.
    if (mission) this.onLumiq("file_conflict_happen", mission, { isClient: 0, isSelfConflict });
  }

  /**
   * May hold uploads and downloads together. Each file is told of in a request of its own, so one
   * that fails leaves the others alone; marking goes by folder, after those in the queue.
   */
  private complete(missions: readonly MissionItem[]): void {
    for (const mission of missions) {
      this.reportSpeed(mission);
      const direction = mission.isDownload() ? "download" : "upload";
      this.idLogItem(mission.isDownload() ? 3 : 2, "mission_IDKey");
      this.onLumiq(`file_${direction}_success`, mission);
      this.request(() => this.tellOf(mission));
    }
    const held = missions.filter(({ isSaveAsMission }) => !isSaveAsMission); // nobody looks after a copy elsewhere
    for (const inFolder of groupByFolder(held).values()) this.request(() => this.markSynced(inFolder));
  }

  private reportSpeed(mission: MissionItem): void {
    const { fileItemId, size } = mission;
    const begun = this.speedCacheMap.get(fileItemId);
    // Without a start there is no speed, and the success items below are left out as well.
    if (!begun) return this.log.warn("MissionLogReport error start info not exist", fileItemId);
    this.speedCacheMap.delete(fileItemId);
    // Bytes per millisecond divided by 1000 are megabytes per second. From 4,000,000 to 10,000,000
    // bytes in 3,000 ms: 6,000,000 / 3,000,000 = 2.00. At least 1 ms is assumed, as a start and
    // end within the same millisecond would divide by zero.
    const megabytesPerSecond = (size - begun.startSize) / (Math.max(1, Date.now() - begun.startTime) * 1000);
    const speed = megabytesPerSecond.toFixed(2);
    if (mission.isUpload()) {
      this.logItem("file_operate_upload");
      this.logItem(`file_operate_upload_speed##${speed}`);
      return this.logItem("file_operate_upload_normal_success");
    }
    this.logItem("file_operate_download");
    this.logItem(`file_operate_download_speed##${speed}`);
    if (mission.autoOpenAfterDownload)
      for (const name of ["file_operate_open", "file_operate_open/double_click_download"]) this.logItem(name, "space_operate");
    // The `normal` items leave out transfers between machines, as `start` does, so that both count
    // the same kind of download.
    if (mission.isP2PDownloading) return;
    this.logItem(`file_operate_download_speed_normal##${speed}`);
    return this.logItem("file_operate_download_normal_success");
  }

  /**
   * Uploads are not recorded as recent operations here. For downloads the record comes first, and
   * if it fails the holder message is not sent.
   */
  private async tellOf(mission: MissionItem): Promise<void> {
    const { recent, tellHolder } = this.parts;
    const { fileItemRemoteId: fileId, storeId } = mission;
    if (mission.isDownload()) await recent.recordOperation(fileId, Vldiskfilecomm_OpType.kOpDownload, storeId);
    if (!mission.isSaveAsMission) await tellHolder?.(fileId);
  }

  private async markSynced(missions: readonly MissionItem[]): Promise<void> {
    // Room and folder are read from the first mission and stand for the whole batch, so callers
    // must pass a non-empty list from one folder.
    const { roomId: space_id, parentId: father_id } = missions[0]!;
    const { identity, rest } = this.parts.signIn;
    const file_ids = missions.map(({ fileItemRemoteId }) => fileItemRemoteId);
    const func = Vorlix_NewFileMgrFunc.kReportFileMarkSync;
    await disk.newfilemgr(rest, new Vorlix_NewFileMgrReq({ ...identity, func, space_id, father_id, file_ids }));
  }

  /**
   * Returns at once, so event handlers never wait for the server. A failed request is logged and
   * not repeated.
   */
  private request(send: () => Promise<void>): void {
    this.requests.add(send).catch((error: unknown) => this.log.warn("the server was not told of a finished file", error));
  }

  private logItem(itemname: string, biz = "file"): void {
    this.parts.reports.oss({ itemname, CropID: this.parts.signIn.corpId }, { biz });
  }

  private idLogItem(sublogid: number, biz = "nimbra_IDKey"): void {
    this.parts.reports.moniter({ sublogid }, { biz });
  }

  /**
   * `more` is spread first, so the fields below win over any of the same name in it. A name
   * without an extension is reported as `none`, and `isP2P` is present on downloads alone.
   */
  private onLumiq(name: string, mission: MissionItem, more: UsageFields = {}): void {
    const { size, storeId, md5, sha, fileItemRemoteId: fileId } = mission;
    lumiq.onEvent(name, {
      ...more,
      size,
      storeId,
      extName: extname(mission.name) || "none",
      md5,
      sha,
      fileId,
      from: originOf(mission),
      ...(mission.isDownload() && { isP2P: mission.isP2PDownload ? "P2P" : "Normal" }),
    });
  }
}

/**
 * The order of the checks decides where several flags hold: a client upload that also overrides is
 * `Client`, and a saved copy of an outdated file is `SaveAs`. `Client` occurs in both directions;
 * the event's name tells them apart.
 */
function originOf(mission: MissionItem): string {
  if (!mission.isDownload()) {
    if (mission.isClientUpload) return "Client";
    return mission.isOverrideUpload ? "Drive-Override" : "Drive-New";
  }
  if (mission.isSaveAsMission) return "SaveAs";
  return mission.isOutOfDateDownload ? "OutOfDate" : "Client";
}

/**
 * Groups are created with their first mission, so none is empty, and no missions give no groups.
 * Two files with the same `parentId` end up in one list and hence in one request.
 */
function groupByFolder(missions: readonly MissionItem[]): Map<string, MissionItem[]> {
  const folders = new Map<string, MissionItem[]>();
  for (const mission of missions) {
    const inFolder = folders.get(mission.parentId);
    if (inFolder) inFolder.push(mission);
    else folders.set(mission.parentId, [mission]);
  }
  return folders;
}
