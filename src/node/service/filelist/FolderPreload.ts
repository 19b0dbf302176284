import { SSE_TYPE } from "@/common/constants/SSE_TYPE";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import { dirKey, type SharedFetches } from "@/node/service/filelist/SharedFetches";
import { isRefusal } from "@/node/service/rest/HttpError";
import type { SignIn } from "@/node/service/login/SignIn";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

export type FolderPreloadParts = {
  readonly signIn: SignIn;
  readonly request: Pick<FileListRequest, "findUnlistedDir" | "findUnlisted" | "isListedByFolder" | "fetchDir" | "fetchSpace">;
  readonly fetches: SharedFetches;
  readonly times: Pick<WaitingTimes, "preloadEveryMs" | "preloadAfterMs" | "otherSpacesAfterMs">;
  readonly broadcast: (message: SseMessage) => void;
};

/** Without a network each try fails at once, and would fill the log. Whoever opens a folder ends the pause. */
const pausesAfterFailure = 30;
/** A big company has thousands of folders: once the start is over, so much of the time is given to them. */
const shareOfTime = 0.1;

/**
 * Lists what nobody has opened yet, one folder or space at a time, while nothing else is listed or transferred: first the folders of the
 * space on view, then all other spaces, for searches find only what was listed.
 */
export class FolderPreload {
  private readonly log = new Logger("node/service/FolderPreload");
  private readonly timer: NodeJS.Timeout;
  private lastListingAt = performance.now();
  /** From then on other spaces have their turn. */
  private othersAt: number;
  /** Nothing was left then, and nobody has listed anything since. */
  private wasDoneAt = 0;
  private isAtWork = false;

  constructor(private readonly parts: FolderPreloadParts) {
    this.othersAt = performance.now() + parts.times.otherSpacesAfterMs;
    this.timer = setInterval(() => void this.checkAndPreLoadRoomDirs(), parts.times.preloadEveryMs).unref();
    parts.signIn.signal.addEventListener("abort", () => clearInterval(this.timer));
  }

  /** A page has got a list. */
  noteListing(): void {
    this.lastListingAt = performance.now();
  }

  /** A search lacks something: whoever searches waits for it. */
  goOn(): void {
    this.wasDoneAt = 0;
    this.othersAt = 0;
  }

  private async checkAndPreLoadRoomDirs(): Promise<void> {
    if (this.isAtWork || this.wasDoneAt > this.lastListingAt) return;
    this.isAtWork = true;
    const { signal } = this.parts.signIn;
    const { preloadEveryMs, preloadAfterMs } = this.parts.times;
    const startedAt = performance.now();
    const until = startedAt < this.othersAt ? startedAt : startedAt + preloadEveryMs * shareOfTime;
    try {
      while ((await this.isIdle()) && (await this.listNext())) if (performance.now() > until) break;
    } catch (error) {
      if (!signal.aborted) this.log.error("preLoadDir error ", error);
      this.lastListingAt = performance.now() + pausesAfterFailure * preloadAfterMs;
    } finally {
      this.isAtWork = false;
    }
  }

  private async isIdle(): Promise<boolean> {
    const { signIn, fetches, times } = this.parts;
    const idleMs = performance.now() - this.lastListingAt;
    if (signIn.signal.aborted || fetches.count > 0 || idleMs <= times.preloadAfterMs) return false;
    return !(await signIn.tables.files.hasRunningTransfer());
  }

  /** Answers whether there was anything left to list. */
  private async listNext(): Promise<boolean> {
    const { signIn, request, broadcast } = this.parts;
    const spaceId = await signIn.tables.corps.getFocusSpace();
    const onView = spaceId === "" ? null : await signIn.tables.rooms.getRoomByRoomId(spaceId);
    const folder = onView?.pageRequest ? await request.findUnlistedDir(spaceId) : undefined;
    if (!folder && performance.now() < this.othersAt) return false;
    const next = onView && folder ? { room: onView, folderId: folder.file_id } : await request.findUnlisted();
    if (next) await this.list(next.room, next.folderId);
    else {
      this.wasDoneAt = performance.now();
      broadcast({ type: SSE_TYPE.ALL_LISTED });
    }
    return next !== undefined;
  }

  private async list(room: RoomItem, folderId: string): Promise<void> {
    const { request, fetches } = this.parts;
    const { space_id: spaceId } = room;
    if (!(await request.isListedByFolder(room))) return fetches.join(spaceId, () => request.fetchSpace(spaceId, spaceId));
    try {
      await fetches.join(dirKey(spaceId, folderId), () => request.fetchDir(spaceId, folderId, "preFetch"));
    } catch (error) {
      if (!isRefusal(error) || folderId === spaceId) throw error;
      this.log.info("a folder is closed to the member", folderId);
    }
  }
}
