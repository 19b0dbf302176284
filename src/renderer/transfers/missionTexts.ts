/*
 * Turns the records of transfers into what the list shows: a status text, the time left, flags for
 * the parts of a row, and two sorted sections. Everything is derived from the record on each call
 * and nothing is kept. The predicates built by isOneOf decide both the look of a row and its
 * section, so a new state has to be added to each one that should know it.
 */
import { TransformSubState as State } from "@/common/constants/fileItem";
import type { MissionRecord } from "@/common/contract/missionManager";
import type { Translator } from "@/common/texts/translator";
import { findFailureReason } from "@/renderer/items/failureReason";
import { formatProgress } from "@/renderer/items/formatFile";

const statusTexts: ReadonlyMap<number, string> = new Map([
  [State.Idle, "未同步"],
  [State.DownloadPending, "等待下载"],
  [State.Downloading, "下载中"],
  [State.DownloadPause, "暂停下载"],
  [State.DownloadFail, "下载失败"],
  [State.DownloadSuccess, "下载成功"],
  [State.UploadPending, "等待上传"],
  [State.UploadSigning, "文件扫描中"],
  [State.Uploading, "上传中"],
  [State.UploadPause, "暂停上传"],
  [State.UploadFail, "上传失败"],
  [State.UploadSuccess, "上传成功"],
  [State.DownloadCancel, "已取消"],
  [State.UploadCancel, "已取消"],
]);

type InState = Pick<MissionRecord, "transformSubState">;
/**
 * Builds a test for a fixed set of states; isOneOf(State.Uploading) is true only for a record in
 * that state.
 */
const isOneOf =
  (...states: readonly number[]) =>
  ({ transformSubState }: InState): boolean =>
    states.includes(transformSubState);

export const hasFailed = isOneOf(State.DownloadFail, State.UploadFail);
export const hasSucceeded = isOneOf(State.DownloadSuccess, State.UploadSuccess);
/**
 * Cancelled missions can be started again as well, unlike paused ones.
 */
export const isRetryable = isOneOf(State.DownloadFail, State.DownloadCancel, State.UploadFail, State.UploadCancel);
export const isSyncing = isOneOf(
  State.DownloadPending,
  State.Downloading,
  State.UploadPending,
  State.UploadSigning,
  State.Uploading,
);
const isMoving = isOneOf(State.Downloading, State.Uploading);
const isPaused = isOneOf(State.DownloadPause, State.UploadPause);

/**
 * Ordered from short to long, since the first entry whose limit lies above the time is taken.
 */
const units = [
  { below: 3_600, seconds: 60, text: "剩余 {x} 分" },
  { below: 86_400, seconds: 3_600, text: "剩余 {x} 小时" },
  { below: Infinity, seconds: 86_400, text: "剩余 {x} 日" },
] as const;

/**
 * No speed means no estimate, so that case leaves before the division. For 5,400,000 bytes left at
 * 1,000 a second, 5,400 seconds remain; that is below 86,400, so 5,400 / 3,600 = 1.5 is rounded to
 * 2 hours.
 */
export function formatRemainTime(
  { size, syncByteCount, speed }: Pick<MissionRecord, "size" | "syncByteCount" | "speed">,
  { translate, translatePlural }: Translator,
): string {
  if (!speed) return translate("剩余 - 天");
  const seconds = (size - syncByteCount) / speed;
  // A byte count that is not a number would otherwise pass all comparisons as false and end up as
  // days.
  if (Number.isNaN(seconds)) return translate("正在计算...");
  if (seconds < 60) return translate("剩余 {x} 秒", { x: Math.round(seconds) });
  // The fallback serves an infinite time, which is not below Infinity.
  const unit = units.find(({ below }) => seconds < below) ?? units[2];
  const x = Math.round(seconds / unit.seconds);
  return translatePlural(unit.text, x, { x });
}

/**
 * A failed mission shows the reason for its error code if there is one, else the plain text of its
 * state. A state without a text is called abnormal.
 */
function describeState(mission: MissionRecord): string {
  const reason = hasFailed(mission) ? findFailureReason(mission.transmitErrorCode) : undefined;
  return reason ?? statusTexts.get(mission.transformSubState) ?? "状态异常";
}

/** What a row shows of its mission. */
export const describeMission = (mission: MissionRecord) => ({
  statusText: describeState(mission),
  showStatusTime: hasSucceeded(mission),
  showHoverRetry: isRetryable(mission),
  showSpeed: isMoving(mission),
  showProgressBar: isMoving(mission) || isPaused(mission),
  isPaused: isPaused(mission),
  progress: formatProgress(mission.syncByteCount, mission.size),
});

type Sections = { readonly inProgress: readonly MissionRecord[]; readonly ended: readonly MissionRecord[] };

/**
 * Idle missions wait among the moving ones, although isSyncing leaves them out.
 */
const isUnderWay = (mission: MissionRecord): boolean => isSyncing(mission) || mission.transformSubState === State.Idle;
const hasEnded = isOneOf(State.DownloadSuccess, State.UploadSuccess, State.DownloadCancel, State.UploadCancel);

/** What has failed comes after what still moves. Paused missions stand in neither section. */
export function sortMissions(missions: Iterable<MissionRecord>): Sections {
  const groups = { underWay: [] as MissionRecord[], failed: [] as MissionRecord[], ended: [] as MissionRecord[] };
  for (const mission of missions) {
    // The three tests share no state, so a mission lands in one group at most; one that matches
    // none is dropped.
    if (isUnderWay(mission)) groups.underWay.push(mission);
    else if (hasFailed(mission)) groups.failed.push(mission);
    else if (hasEnded(mission)) groups.ended.push(mission);
  }
  const byTime = (one: MissionRecord, other: MissionRecord): number => one.transmitTime - other.transmitTime;
  // Work in progress runs from the oldest to the newest, ended missions the other way round.
  // Sorting in place touches only the arrays made above, not the caller's.
  return {
    inProgress: [...groups.underWay.sort(byTime), ...groups.failed.sort(byTime)],
    ended: groups.ended.sort((one, other) => byTime(other, one)),
  };
}
