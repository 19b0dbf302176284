import type { Notice } from "@/common/constants/windowMessages";
import { Logger } from "@/common/logsink";
import { NoticeType, NotifyType } from "@/common/wire/notices";
import { parseJSON, type JsonRecord } from "@/main/notices/frames";
import { readNotice, SpaceNotices, textOf, type SpaceNoticeNeeds } from "@/main/notices/SpaceNotices";
import { faceId } from "@/main/windows/BaseWindowController";

type NoticeNeeds = Pick<SpaceNoticeNeeds, "corpId" | "invoke" | "events" | "tellWindows">;

/** Passes on to the drive's windows, and to the local service, what has changed on the server. */
export class NimbraNotices {
  private readonly log = new Logger("NimbraNotices");
  private readonly spaces: SpaceNotices;

  constructor(private readonly needs: NoticeNeeds) {
    const onFilesChanged = this.refreshFolders.bind(this);
    this.spaces = new SpaceNotices({ ...needs, appId: faceId.drive, onFilesChanged });
    needs.events.on("notices_resumed", () => this.catchUp());
  }

  readonly handle = (received: JsonRecord): void => {
    const notice = readNotice(received);
    const detail = parseJSON(notice.msg_detail);
    if (detail["type"] === NoticeType.logsWanted) this.uploadLogs(detail);
    else if (notice.notify_type === NotifyType.notifyCenter) this.needs.tellWindows("receiveNotifyCenterNoticeInfo", notice);
    else if (notice.notify_type === NotifyType.drive) this.handleDriveNotice(notice, detail);
  };

  /** Notices were missed: spaces are listed anew, the drive folder follows, and windows read again what they show. */
  private catchUp(): void {
    this.refreshSpaces();
    this.needs.invoke("StatusManager.noticesResumed").catch(() => {}); // logged by the client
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
        this.spaces.handle(notice, detail);
    }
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
