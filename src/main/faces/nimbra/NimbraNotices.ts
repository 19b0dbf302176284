import type { Notice, WindowMessage } from "@/common/constants/windowMessages";
import type { Invoke } from "@/common/contract/calls";
import { DebounceQueue } from "@/common/debounce/DebounceQueue";
import { quoteLongValues } from "@/common/exactIntegers";
import { Logger } from "@/common/logsink";
import { NoticeType, NotifyType } from "@/common/wire/notices";
import { parseJSON, type JsonRecord } from "@/main/notices/frames";
import type { EventCenter } from "@/main/lib/shellEvents";

const quietMs = 2_000;
/** Changes that never cease, as of a long upload, put the notice off no further. */
const longestWaitMs = 10_000;

type NoticeNeeds = {
  /** Of the signed-in member. */
  readonly corpId: () => string;
  readonly invoke: Invoke;
  readonly events: EventCenter;
  readonly tellWindows: (...message: WindowMessage) => void;
};

const textOf = (id: unknown): string => (typeof id === "string" || typeof id === "number" ? String(id) : "");

/** Windows read texts with the platform's reader, which would round long ids. */
const readNotice = (notice: JsonRecord): Notice => ({
  ...notice,
  notify_type: Number(notice["notify_type"]),
  corp_id: textOf(notice["corp_id"]),
  room_id: textOf(notice["room_id"]),
  new_num: Number(notice["new_num"] ?? 0),
  silent: Boolean(notice["silent"]),
  msg_detail: quoteLongValues(textOf(notice["msg_detail"])),
});

/** The folder in which a file has changed, and the one that it has left. */
function foldersOf({ msg_detail: change }: JsonRecord): readonly string[] {
  const file = ((change as JsonRecord | undefined)?.["msg_file"] ?? {}) as JsonRecord;
  return [file["father_id"], file["ori_father_id"]].map(textOf);
}

/** Passes on to the drive's windows, and to the local service, what has changed on the server. */
export class NimbraNotices {
  private readonly log = new Logger("NimbraNotices");
  private readonly queue = DebounceQueue.getQueue("Notification-UpdateData", quietMs, longestWaitMs);
  /** Spaces whose files the member's local store has. */
  private readonly fetched = new Set<string>();

  constructor(private readonly needs: NoticeNeeds) {
    needs.events.on("loginOut", () => this.fetched.clear());
    needs.events.on("notices_resumed", () => this.catchUp());
  }

  readonly handle = (received: JsonRecord): void => {
    const notice = readNotice(received);
    const detail = parseJSON(notice.msg_detail);
    if (detail["type"] === NoticeType.logsWanted) this.uploadLogs(detail);
    else if (notice.notify_type === NotifyType.notifyCenter) this.needs.tellWindows("receiveNotifyCenterNoticeInfo", notice);
    else if (notice.notify_type === NotifyType.drive) this.handleDriveNotice(notice, detail);
  };

  /** Notices were missed: spaces are listed anew, and windows read again what they show. */
  private catchUp(): void {
    this.refreshSpaces();
    this.needs.tellWindows("nimbra_ws_connected");
  }

  private handleDriveNotice(notice: Notice, detail: JsonRecord): void {
    const { tellWindows } = this.needs;
    switch (detail["type"]) {
      case NoticeType.docDefaultPathChanged:
        return tellWindows("changeDocDefaultPathHandler", notice);
      case NoticeType.recentFilesChanged:
        return tellWindows("receiveRecentNoticeInfo", detail);
      case NoticeType.authFlagsChanged:
        return tellWindows("receiveAuthFlagChange", detail);
      case NoticeType.spaceListChanged:
        return this.refreshSpaces();
      case NoticeType.spaceListIncrement:
        return tellWindows("refreshSpaceListIncrement", detail);
      default:
        this.handleRoomNotice(notice, detail).catch((error: unknown) => this.log.error("a notice is lost", error));
    }
  }

  private async handleRoomNotice(notice: Notice, detail: JsonRecord): Promise<void> {
    const { corp_id: corpId, room_id: spaceId, new_num: newCount, silent } = notice;
    const type = Number(detail["type"]);
    this.log.info("notice", { corpId, spaceId, type });
    if (corpId !== this.needs.corpId()) return;
    const tell = (): void => this.needs.tellWindows("receiveNoticeInfo", spaceId, newCount, notice, silent);
    const isFileChange = type >= 200 && type <= 299;
    const isRestored = type === NoticeType.fileRestored;
    if (!isFileChange || isRestored) tell();
    if (!isFileChange) return;

    const folders = foldersOf(detail);
    if (!folders[0] || !spaceId) return;
    const place = [spaceId, ...folders].join();
    const isDeleted = type === NoticeType.fileDeleted;
    if (isDeleted && (await this.isFetched(spaceId))) tell();
    else if (!isDeleted && !isRestored) this.addTask(spaceId, place, tell);
    this.addTask(spaceId, `list ${place}`, () => this.refreshFolders(corpId, spaceId, folders));
  }

  /** A colleague's long upload to a space that was never listed asks the store once a burst. */
  private addTask(spaceId: string, key: string, task: () => void): void {
    this.queue.addTask(key, async () => {
      if (await this.isFetched(spaceId)) task();
    });
  }

  private async isFetched(spaceId: string): Promise<boolean> {
    if (this.fetched.has(spaceId)) return true;
    const isFetched = (await this.needs.invoke("RoomManager.isFetchedRoom", spaceId, true)) === true;
    this.log.info("is isFetchedRoom", spaceId, isFetched);
    if (isFetched) this.fetched.add(spaceId);
    return isFetched;
  }

  /** Files that are kept on the disk follow also while no window shows their folder. */
  private refreshFolders(corpId: string, spaceId: string, folders: readonly string[]): void {
    const whole = [0, 0] as const;
    for (const folder of new Set(folders.filter((id) => id !== "")))
      this.needs.invoke("FileListFetcher.listFilesInDir", corpId, spaceId, folder, false, false, ...whole, false).catch(() => {}); // logged by the client
  }

  private refreshSpaces(): void {
    this.needs.invoke("RoomManager.getRoomListExceptTrashRoom", {}, false, true).catch(() => {}); // logged by the client
  }

  private uploadLogs(detail: JsonRecord): void {
    this.log.info("receive notice, uploadLogFile");
    const { url, report_log_day: reportLogDay, report_db: isNeedReportDb } = detail;
    this.needs.events.emit("uploadLogFile", { ...detail, url: textOf(url), reportLogDay, isNeedReportDb });
  }
}
