import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { Notice } from "@/common/constants/windowMessages";
import type { SseEvents } from "@/common/contract/sseMessages";
import { Events } from "@/common/events";
import { NoticeType } from "@/common/wire/notices";
import { FILE_CHANGE, FILE_CHANGE_CHANNEL, FILE_CHANGE_TYPE } from "@/renderer/files/folder/fileChange";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform, type Platform } from "@/renderer/platform/platform";

type ValueOf<Table> = Table[keyof Table];

export type FileChange = {
  readonly type: ValueOf<typeof FILE_CHANGE_TYPE>;
  /** Absent: this window has made the change, and its rows have it already. */
  readonly from?: ValueOf<typeof FILE_CHANGE_CHANNEL>;
  /** The server's ids; `dirId` is the folder that holds the file, or held it. */
  readonly file: Readonly<Record<"spaceId" | "fileId" | "dirId", string>>;
  /** Of a new name. */
  readonly change?: { readonly oldName?: string; readonly newName?: string };
};

const driveTypes: Readonly<Record<SseEvents["DRIVE_UPDATE"]["type"], FileChange["type"]>> = {
  [SSE_TYPE.DRIVE_UPDATE_REANME]: FILE_CHANGE_TYPE.RENAME,
  [SSE_TYPE.DRIVE_UPDATE_DELETE]: FILE_CHANGE_TYPE.DELETE,
  [SSE_TYPE.DRIVE_UPDATE_ADD]: FILE_CHANGE_TYPE.UPLOAD,
};

/** What a notice says, as the server writes it. */
type NoticeDetail = {
  readonly type?: number;
  readonly room_id?: string;
  readonly msg_detail?: { readonly msg_file?: Readonly<Record<"id" | "father_id", string>> };
};

function readDetail({ msg_detail }: Notice): NoticeDetail {
  try {
    return (JSON.parse(msg_detail) as NoticeDetail | null) ?? {};
  } catch {
    return {};
  }
}

/** Tells the lists of a page what has changed, whoever did it: colleagues, the drive folder on this machine, the page itself. */
export class FileObserver extends Events<Record<typeof FILE_CHANGE, (change: FileChange) => void>> {
  private readonly logger = new Logger("FileObserver");

  constructor({ EventsCenter, Sse }: Pick<Platform, "EventsCenter" | "Sse">) {
    super();
    EventsCenter.receiveNotice("on", (_event, _spaceId, _newCount, notice) => this.handleNotice(notice));
    Sse.on("DRIVE_UPDATE", (change) => this.handleDriveUpdate(change));
  }

  /** Of several notices only the first may come: all but removals, which come each and at once, show when the store has them. */
  private handleNotice(notice: Notice): void {
    const { type, room_id: spaceId = "", msg_detail } = readDetail(notice);
    const file = msg_detail?.msg_file;
    if (type !== NoticeType.fileDeleted || !file) return;
    const { id: fileId, father_id: dirId } = file;
    this.emit(FILE_CHANGE, { type: FILE_CHANGE_TYPE.DELETE, from: FILE_CHANGE_CHANNEL.NOTICE, file: { spaceId, fileId, dirId } });
  }

  private handleDriveUpdate(update: SseEvents["DRIVE_UPDATE"] | undefined): void {
    if (!update) return;
    this.logger.info("drive update notice to update directory");
    const { type, spaceId, fileId, dirId, oldName, newName } = update;
    const isRename = driveTypes[type] === FILE_CHANGE_TYPE.RENAME;
    this.emit(FILE_CHANGE, {
      type: driveTypes[type],
      from: FILE_CHANGE_CHANNEL.DRIVE,
      file: { spaceId, fileId, dirId },
      ...(isRename && { change: { oldName, newName } }),
    });
  }
}

const observers = new WeakMap<Platform, FileObserver>();

/** The page's one observer, from its first use on. */
export function useFileObserver(): FileObserver {
  const platform = usePlatform();
  const known = observers.get(platform) ?? new FileObserver(platform);
  observers.set(platform, known);
  return known;
}
