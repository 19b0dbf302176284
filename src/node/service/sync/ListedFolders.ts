import { basename } from "node:path";
import { Logger } from "@/common/logsink";
import { markerName } from "@/common/node/encodeFileName";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { DownStreamSynchronizer } from "@/node/service/sync/DownStreamSynchronizer";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import type { SignIn } from "@/node/service/login/SignIn";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import { listNames } from "@/node/service/disk/Stats";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import type { WaitingTimes } from "@/node/lib/waitingTimes";

type ListedFoldersParts = {
  readonly signIn: SignIn;
  readonly disk: Pick<FileUtils, "copyPath" | "findMissing" | "localPath">;
  readonly paths: Pick<PathBuilder, "mkdirAndUpdateInode">;
  readonly fileEvents: Pick<FileEvents, "emit">;
  readonly missions: Pick<MissionManager, "add" | "start" | "getMissions">;
  readonly request: Pick<FileListRequest, "fetchDirRecursively">;
  readonly downStream: Pick<DownStreamSynchronizer, "syncByRoomIdAndDirId">;
  readonly rights: Pick<FileAuthManager, "getFileRoleInfo">;
  readonly times: Pick<WaitingTimes, "stateRefreshMs">;
};

/** Lists that never cease, as during a colleague's long upload, put the drive folder off no further. */
const mostWaits = 10;

/** Lets the drive folder follow what has been listed: new folders appear in it, and folders that the member keeps are completed. */
export class ListedFolders {
  private readonly log = new Logger("node/service/ListedFolders");
  private readonly waiting = new Map<string, RoomItem>();
  private waitingSince = 0;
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
    const { stateRefreshMs } = this.parts.times;
    if (this.waiting.size === 0) this.waitingSince = performance.now();
    this.waiting.set(folderId, room);
    if (performance.now() - this.waitingSince > mostWaits * stateRefreshMs) return;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => (this.running = this.running.then(() => this.refresh())), stateRefreshMs);
  }

  /** Never fails. */
  private async refresh(): Promise<void> {
    const listed = [...this.waiting];
    this.waiting.clear();
    try {
      for (const [folderId, room] of listed) await this.updateFileItemState(folderId, room);
      for (const spaceId of new Set(listed.map(([, { space_id }]) => space_id))) await this.completeKeptFolders(spaceId);
    } catch (error) {
      this.log.error("the drive folder does not follow what was listed", error);
    }
  }

  private async updateFileItemState(folderId: string, room: RoomItem): Promise<void> {
    const { disk, fileEvents, paths, signIn } = this.parts;
    const { files } = signIn.tables;
    const folders = await files.listFoldersByParentId(folderId);
    const fresh = folders.filter(({ diskPath }) => diskPath === "");
    if (fresh.length > 0) await paths.mkdirAndUpdateInode(fresh);
    const copies = [...folders.filter(({ diskPath }) => diskPath !== ""), ...(await files.listCopiesByParentId(folderId))];
    await paths.mkdirAndUpdateInode(await this.findUnclaimed(folderId, room, [...fresh, ...copies]));
    const missing = await disk.findMissing(copies.map((row) => disk.copyPath(row)));
    if (missing.length === 0) return;
    // They may have been moved: a folder made anew in its old place would be another one beside it.
    this.log.info("found miss file count", missing.length);
    fileEvents.emit("PLACES_DOUBTED", missing);
  }

  /** With a new store the copies of the last one lie there, and nobody else would look before all is compared. */
  private async findUnclaimed(folderId: string, room: RoomItem, copies: readonly FileItem[]): Promise<readonly FileItem[]> {
    const { disk, signIn } = this.parts;
    const { files } = signIn.tables;
    const folder = folderId === room.space_id ? null : await files.getFileItemByRemoteFileId(folderId);
    const path = folderId === room.space_id ? disk.localPath(room) : folder ? disk.copyPath(folder) : "";
    // What can't be read now is found by the comparison once it can.
    const names = new Set(path === "" ? [] : await listNames(path).catch(() => []));
    for (const { diskPath } of copies) names.delete(basename(diskPath));
    names.delete(markerName);
    if (names.size === 0) return [];
    const listed = await files.listFileByParentId(folderId);
    return listed.filter((row) => row.isFile() && row.diskPath === "" && names.has(basename(row.relativePath)));
  }

  /** What is stored of a right that the member lacks may be old. One folder that can't be asked for keeps back no others. */
  private async mayDownload(folder: FileItem): Promise<boolean> {
    if (folder.canDownload()) return true;
    await this.parts.rights
      .getFileRoleInfo([folder.file_id])
      .catch((error: unknown) => this.log.warn("the stored right counts", folder.file_id, error));
    return (await this.parts.signIn.tables.files.getFileItemById(folder.local_id!))?.canDownload() ?? false;
  }

  /** Only files that nobody has tried to fetch: others are under way, or have been stopped or refused. */
  private async completeKeptFolders(spaceId: string): Promise<void> {
    const { missions, request, signIn } = this.parts;
    const { files } = signIn.tables;
    await signIn.tables.settle(); // what folders lack shows in their marks, a moment later
    for (const folder of await files.getIncompleteKeptFolders(spaceId)) {
      if (!(await this.mayDownload(folder))) continue;
      await request.fetchDirRecursively(folder.local_id!);
      const left = await files.getUntriedDownloads(folder);
      if (left.length === 0) continue;
      // A transfer that has just begun does not show in its row yet.
      const known = new Set((await missions.getMissions()).map(({ fileItemId }) => fileItemId));
      const wanted = left.filter((id) => !known.has(id));
      const added = await missions.add(wanted, { syncType: 0 }, "Auto-Sync");
      if (added.length > 0) await missions.start(added, "Auto-Sync");
    }
  }
}
