/*
 * Sorts incoming notices by notify_type and, for those of the drive, by the type inside their
 * detail. Each ends as a message to a window, as a change of the offline state or as a cleared
 * cache. Types without a case of their own go on to SpaceNotices, which tells the same main
 * window.
 */
import type { WindowMessage } from "@/common/constants/windowMessages";
import { Logger } from "@/common/logsink";
import { NoticeType, NotifyType } from "@/common/wire/notices";
import type { OfflineState } from "@/main/lib/OfflineState";
import { parseJSON, type JsonRecord } from "@/main/notices/frames";
import { readNotice, SpaceNotices, type SpaceNoticeNeeds } from "@/main/notices/SpaceNotices";
import { faceId } from "@/main/windows/BaseWindowController";

type NoticeNeeds = Pick<SpaceNoticeNeeds, "corpId" | "invoke" | "events"> & {
  /** The window that lists documents, if it is open. */
  readonly tellMainWindow: (...message: WindowMessage) => void;
  /** That of the drive, which lists them, too. */
  readonly tellDrive: (...message: WindowMessage) => void;
  readonly offlineState: Pick<OfflineState, "updateSwitchOn">;
  readonly clearOfflineCache: () => void;
};

/** Passes on to the documents' window what has changed on the server, and obeys what that says of the time without a network. */
export class LettrioNotices {
  private readonly log = new Logger("LettrioNotices");
  private readonly spaces: SpaceNotices;

  constructor(private readonly needs: NoticeNeeds) {
    this.spaces = new SpaceNotices({ ...needs, appId: faceId.docs, tellWindows: needs.tellMainWindow });
    needs.events.on("notices_resumed", () => needs.tellMainWindow("nimbra_ws_connected")); // it may have missed some
  }

  /**
   * An arrow in a field, so that it can be handed over as a bare callback and still find its
   * needs.
   */
  readonly handle = (received: JsonRecord): void => {
    const { tellDrive, tellMainWindow, offlineState, clearOfflineCache } = this.needs;
    const notice = readNotice(received);
    if (notice.notify_type === NotifyType.documents) {
      // Both windows list documents. They get the whole notice, with its detail still unparsed.
      for (const tell of [tellDrive, tellMainWindow]) tell("receiveLettrioNoticeInfo", notice);
      return;
    }
    if (notice.notify_type !== NotifyType.drive) return;
    // Parsed after the check above, so the detail of notices for others is never touched.
    const detail = parseJSON(notice.msg_detail);
    switch (detail["type"]) {
      // Two lists, one message: the window has to look into the detail to tell them apart.
      case NoticeType.createdDocumentsChanged:
      case NoticeType.openedDocumentsChanged:
        return tellMainWindow("docPathInDriveChange", detail);
      case NoticeType.pinsChanged:
        return tellMainWindow("refreshHomeTopFile", detail);
      case NoticeType.offlineDocumentsOff:
        this.log.info("receive DOC_CLOSE_OFFLINE:");
        // The true says that the server wants it, which gives way to a choice made by hand.
        offlineState.updateSwitchOn(false, true);
        return;
      case NoticeType.offlineDocumentsCleared:
        this.log.info("receive DOC_CLEAR_OFFLINE_CACHE:");
        return clearOfflineCache();
      default:
        this.spaces.handle(notice, detail);
    }
  };
}
