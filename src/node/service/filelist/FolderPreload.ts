import { Logger } from "@/common/logsink";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import { dirKey, type SharedFetches } from "@/node/service/filelist/SharedFetches";
import type { SignIn } from "@/node/service/login/SignIn";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

export type FolderPreloadParts = {
  readonly signIn: SignIn;
  readonly request: Pick<FileListRequest, "findUnlistedDir" | "fetchDir">;
  readonly fetches: SharedFetches;
  readonly times: Pick<WaitingTimes, "preloadEveryMs" | "preloadAfterMs">;
};

/** Without a network each try fails at once, and would fill the log. Whoever opens a folder ends the pause. */
const pausesAfterFailure = 30;

/** Lists folders of the space on view that nobody has opened yet, one at a time, while nothing else is listed. */
export class FolderPreload {
  private readonly log = new Logger("node/service/FolderPreload");
  private timer?: NodeJS.Timeout;
  private lastListingAt = 0;

  constructor(private readonly parts: FolderPreloadParts) {
    parts.signIn.signal.addEventListener("abort", () => clearInterval(this.timer));
  }

  /** A page has got a list. From the first one on, folders are listed ahead. */
  noteListing(): void {
    this.lastListingAt = performance.now();
    if (this.parts.signIn.signal.aborted) return;
    this.timer ??= setInterval(() => void this.checkAndPreLoadRoomDirs(), this.parts.times.preloadEveryMs).unref();
  }

  private async checkAndPreLoadRoomDirs(): Promise<void> {
    const { signIn, fetches, times } = this.parts;
    const idleMs = performance.now() - this.lastListingAt;
    if (fetches.count > 0 || idleMs <= times.preloadAfterMs)
      return this.log.debug(`it's too busy to preload, interval = ${idleMs} runningCount = ${fetches.count}`);
    try {
      const spaceId = await signIn.tables.corps.getFocusSpace();
      if (spaceId !== "" && (await signIn.tables.rooms.getPageRequestByRoomId(spaceId))) await this.preLoadDir(spaceId);
    } catch (error) {
      this.log.error("preLoadDir error ", error);
      this.lastListingAt = performance.now() + pausesAfterFailure * times.preloadAfterMs;
    }
  }

  private async preLoadDir(spaceId: string): Promise<void> {
    const { request, fetches } = this.parts;
    const folder = await request.findUnlistedDir(spaceId);
    if (!folder) return;
    await fetches.join(dirKey(spaceId, folder.file_id), () => request.fetchDir(spaceId, folder.file_id, "preFetch"));
  }
}
