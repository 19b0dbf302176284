import type { Notice, WindowMessage } from "@/common/constants/windowMessages";
import type { Invoke } from "@/common/contract/calls";
import { DebounceQueue } from "@/common/debounce/DebounceQueue";
import { quoteLongValues } from "@/common/exactIntegers";
import { Logger } from "@/common/logsink";
import { NoticeType } from "@/common/wire/notices";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { JsonRecord } from "@/main/notices/frames";

const quietMs = 2_000;
/** Changes that never cease, as of a long upload, put the notice off no further. */
const longestWaitMs = 10_000;

export type SpaceNoticeNeeds = {
  /** Whose windows they are: a burst is told to each face. */
  readonly appId: string;
  /** Of the signed-in member. */
  readonly corpId: () => string;
  readonly invoke: Invoke;
  readonly events: EventCenter;
  readonly tellWindows: (...message: WindowMessage) => void;
  /** Folders in which files have changed. Not of spaces that the member's local store doesn't have. */
  readonly onFilesChanged?: (corpId: string, spaceId: string, folders: readonly string[]) => void;
};

export const textOf = (id: unknown): string => (typeof id === "string" || typeof id === "number" ? String(id) : "");

/** Windows read texts with the platform's reader, which would round long ids. */
export const readNotice = (notice: JsonRecord): Notice => ({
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

/** Tells the windows of a face what has changed in a space: of a burst in one folder the first notice, once it is over. */
export class SpaceNotices {
  private readonly log = new Logger("SpaceNotices");
  private readonly queue = DebounceQueue.getQueue("Notification-UpdateData", quietMs, longestWaitMs);
  /** Spaces whose files the member's local store has. */
  private readonly fetched = new Set<string>();

  constructor(private readonly needs: SpaceNoticeNeeds) {
    needs.events.on("loginOut", () => this.fetched.clear());
  }

  handle(notice: Notice, detail: JsonRecord): void {
    this.pass(notice, detail).catch((error: unknown) => this.log.error("a notice is lost", error));
  }

  private async pass(notice: Notice, detail: JsonRecord): Promise<void> {
    const { onFilesChanged, tellWindows } = this.needs;
    const { corp_id: corpId, room_id: spaceId, new_num: newCount, silent } = notice;
    const type = Number(detail["type"]);
    this.log.info("notice", { corpId, spaceId, type });
    if (corpId !== this.needs.corpId()) return;
    const tell = (): void => tellWindows("receiveNoticeInfo", spaceId, newCount, notice, silent);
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
    if (onFilesChanged) this.addTask(spaceId, `list ${place}`, () => onFilesChanged(corpId, spaceId, folders));
  }

  /** A colleague's long upload to a space that was never listed asks the store once a burst. */
  private addTask(spaceId: string, key: string, task: () => void): void {
    this.queue.addTask(`${this.needs.appId} ${key}`, async () => {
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
}
