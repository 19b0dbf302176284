/*
 * Gathers folders that have just been listed and, after a quiet moment, brings the drive folder up
 * to date with them in one batch. Each batch first creates the folders found below the listed
 * ones, then starts downloads for incomplete kept folders of the spaces concerned. Batches run one
 * after another, and the end of the sign-in stops the timer and hands over the batch still
 * running.
 */
import { Logger } from "@/common/logsink";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { SignIn } from "@/node/service/login/SignIn";
import type { PathBuilder } from "@/node/service/fs/PathBuilder";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { DownStreamSynchronizer } from "@/node/service/unbuilt";
import type { WaitingTimes } from "@/node/service/waitingTimes";

export type ListedFoldersParts = {
  readonly signIn: SignIn;
  readonly paths: Pick<PathBuilder, "mkdirAndUpdateInode">;
  readonly missions: Pick<MissionManager, "downloadDir">;
  readonly downStream: Pick<DownStreamSynchronizer, "syncByRoomIdAndDirId">;
  readonly times: Pick<WaitingTimes, "stateRefreshMs">;
};

/** Lets the drive folder follow what has been listed: new folders appear in it, and folders that the member keeps are completed. */
export class ListedFolders {
  private readonly log = new Logger("node/service/ListedFolders");
  private readonly waiting = new Map<string, RoomItem>();
  private timer?: NodeJS.Timeout;
  private running: Promise<void> = Promise.resolve();

  constructor(private readonly parts: ListedFoldersParts) {
    parts.signIn.onEnd(() => {
      clearTimeout(this.timer);
      return this.running;
    });
  }

  /** Soon, together with others that are listed until then. `room` as it was before the listing. */
  add(room: RoomItem, folderId: string): void {
    if (this.parts.signIn.signal.aborted) return;
    if (room.hasFetched && !room.isLettrioRoom()) void this.parts.downStream.syncByRoomIdAndDirId(room.space_id, folderId);
    // Keyed by folder, so one listed twice before the refresh is handled once.
    this.waiting.set(folderId, room);
    // Each new folder starts the wait again, so a steady stream of listings puts the refresh off
    // until it pauses.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => (this.running = this.running.then(() => this.refresh())), this.parts.times.stateRefreshMs);
  }

  /** Never fails. */
  private async refresh(): Promise<void> {
    // Copied and cleared before the first await: what is added during this refresh stays for the
    // next one.
    const listed = [...this.waiting];
    this.waiting.clear();
    try {
      for (const [folderId] of listed) {
        const folders = await this.parts.signIn.tables.files.listFoldersByParentId(folderId);
        if (folders.length > 0) await this.parts.paths.mkdirAndUpdateInode(folders);
      }
      // Once per space: three folders listed in two spaces make three folder lookups above, but
      // two rounds here.
      for (const spaceId of new Set(listed.map(([, { space_id }]) => space_id))) await this.completeKeptFolders(spaceId);
    } catch (error) {
      this.log.error("the drive folder does not follow what was listed", error);
    }
  }

  private async completeKeptFolders(spaceId: string): Promise<void> {
    for (const folder of await this.parts.signIn.tables.files.getIncompleteKeptFolders(spaceId)) {
      if (folder.isSyncing || !folder.canDownload()) continue;
      await this.parts.missions.downloadDir(folder.local_id ?? 0, { syncType: 0, isAutoSync: true }, "Auto-Sync");
    }
  }
}
