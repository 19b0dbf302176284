import { dirname, join } from "node:path";
import { Logger } from "@/common/logsink";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import type { KnownCopy } from "@/node/model/db_model/user_domain_model/knownCopy";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import { isEmptyFolder, type FileUtils } from "@/node/service/disk/FileUtils";
import { isFolder } from "@/node/service/disk/isFolder";
import { servedAmong } from "@/node/service/disk/PrivateTrash";
import { OwnFolders } from "@/node/service/copies/OwnFolders";
import { computeRoomNameWithIndex } from "@/node/service/room/computeRoomNameWithIndex";

/** The folders of the spaces in the drive folder. Each changes as its space is when its turn comes, and where the drive lies then. */
export class SpaceFolders {
  private readonly log = new Logger("node/service/SpaceFolders");
  private readonly folders: OwnFolders;

  constructor(
    private readonly disk: FileUtils,
    private readonly tables: Pick<UserTables, "corps" | "rooms" | "files">,
  ) {
    this.folders = new OwnFolders(tables, disk);
  }

  /**
   * Creates missing folders and renames those whose space is called otherwise by now. A folder that can't be renamed stays
   * the space's folder, and the next call tries again.
   */
  ensureDirOfAllRoom(corpId: string): Promise<void> {
    return this.inTurn(() => this.ensureFolders(corpId));
  }

  /** Some have had to keep their names, for a document in them was open. */
  async followNames(corpId: string): Promise<void> {
    const rooms = await this.tables.rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
    const { platform } = await this.disk.names.read();
    const nameOf = (room: RoomItem): string => computeRoomNameWithIndex(room.roomName, room.roomId, rooms, platform);
    if (rooms.some((room) => nameOf(room) !== room.indexedDriveRoomName)) await this.ensureDirOfAllRoom(corpId);
  }

  /** After the space's rows are gone, or the folder would be made anew. `copies` are those that were known. */
  remove(room: RoomItem, copies: readonly KnownCopy[]): Promise<void> {
    return this.inTurn(() => this.drop(this.disk.localPath(room), copies));
  }

  /** The same for a space that goes on without the member, unless they have put something into the folder that nobody else has. */
  leave(room: RoomItem, copies: readonly KnownCopy[], tellOfUnsent: (folder: string) => void): Promise<void> {
    return this.inTurn(async () => {
      const localPath = this.disk.localPath(room);
      if (localPath === "" || !(await this.disk.exists(localPath))) return;
      const isSent = await isEmptyFolder(localPath, servedAmong(copies, localPath));
      await (isSent ? this.drop(localPath, copies) : this.putAside(localPath, copies, tellOfUnsent));
    });
  }

  /**
   * For a space that somebody else has taken away. What the member has put into the folder may be nowhere else, so it stays,
   * but under another name: the next space of the same name must not take it in. `tellOfUnsent` hears where the folder is now if any
   * file in it is not as `copies` have it.
   */
  release(room: RoomItem, copies: readonly KnownCopy[], tellOfUnsent: (folder: string) => void): Promise<void> {
    return this.inTurn(async () => {
      const localPath = this.disk.localPath(room);
      if (localPath === "" || !(await this.disk.exists(localPath))) return;
      if (await isEmptyFolder(localPath)) {
        this.disk.whiteList.addFileToWhiteList(localPath);
        return this.disk.remove(localPath);
      }
      await this.putAside(localPath, copies, tellOfUnsent);
    });
  }

  private async drop(localPath: string, copies: readonly KnownCopy[]): Promise<void> {
    if (localPath === "") return;
    this.disk.whiteList.addFileToWhiteList(localPath);
    await this.disk.remove(localPath, servedAmong(copies, localPath));
  }

  private async putAside(localPath: string, copies: readonly KnownCopy[], tellOfUnsent: (folder: string) => void): Promise<void> {
    let kept = `${localPath}（已退出）`;
    for (let index = 1; await this.disk.exists(kept); index++) kept = `${localPath}（已退出）(${index})`;
    let folder = localPath; // some systems rename no folder with an open file in it
    try {
      if ((await this.disk.rename(localPath, kept)) === "done") folder = kept;
    } finally {
      if (!(await isEmptyFolder(folder, servedAmong(copies, folder)))) tellOfUnsent(folder);
    }
  }

  /** Nobody fails for a folder: what happened to the space has happened. */
  private async inTurn(task: () => Promise<void>): Promise<void> {
    try {
      await this.disk.inTurn(task);
    } catch (error) {
      this.log.error("a folder is not as it should be:", error);
    }
  }

  private async ensureFolders(corpId: string): Promise<void> {
    if (!(await isFolder(this.disk.getDriveRoot()))) return; // whether its disk is away the sync drive finds out
    const rooms = await this.tables.rooms.getRoomsByCorpIdExceptTrashRoom(corpId);
    const { platform } = await this.disk.names.read();
    for (const room of rooms) {
      if (this.disk.localPath(room) === "") continue;
      try {
        const path = await this.follow(room, computeRoomNameWithIndex(room.roomName, room.roomId, rooms, platform));
        if (await this.folders.isOthers(room)) await this.disk.rename(path, await this.disk.findFreePath(path));
        await this.folders.mark(room);
        if ((await this.disk.exists(path)) || (await this.folders.isElsewhere(room))) continue;
        this.disk.whiteList.addFileToWhiteList(path);
        await this.disk.mkdir(path, room.roomId);
      } catch (error) {
        this.log.error("the folder of space", room.roomId, "is not as it should be:", error);
      }
    }
  }

  /** Answers the path that the space's folder has in the end. */
  private async follow(room: RoomItem, folderName: string): Promise<string> {
    const { roomId } = room;
    const from = this.disk.localPath(room);
    if (folderName === room.indexedDriveRoomName) return from;
    const to = join(dirname(from), folderName);
    if (await this.disk.exists(from)) {
      if ((await this.disk.documents.isInUse(from, true)) || (await this.disk.rename(from, to)) !== "done") {
        this.log.warn(`space ${roomId} keeps its folder ${from}, which can't become ${to}`);
        return from;
      }
    }
    room.indexedDriveRoomName = folderName;
    const { rooms, files } = this.tables;
    await (
      await rooms.getSqliteHelper()
    ).runInTransaction(async () => {
      await rooms.updateIndexedDriveRoomName(roomId, folderName);
      await files.updateRoomNames(room);
    });
    return to;
  }
}
