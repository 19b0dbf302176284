import { basename, dirname, extname, join } from "node:path";
import { MSG_FILE, SyncFlag } from "@/common/constants/fileItem";
import { UploadError } from "@/common/constants/MissionErrorCode";
import type { SseMessage } from "@/common/contract/sseMessages";
import { MSG_MISSION } from "@/common/constants/transfers";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import { conflictName } from "@/node/service/disk/conflictName";
import { CopyBases } from "@/node/service/copies/CopyBases";
import type { LocalFiles } from "@/node/service/copies/createLocalFiles";
import type { DriveTree } from "@/node/service/copies/DriveTree";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { statesOf } from "@/node/service/copies/statesOf";
import { identityOf, look } from "@/node/service/disk/Stats";
import type { Turn } from "@/node/service/disk/Turn";
import type { FileAuthManager } from "@/node/service/fileauth/FileAuthManager";
import type { SignIn } from "@/node/service/login/SignIn";
import type { MissionItem } from "@/node/service/transfer/MissionItem";
import type { MissionManager } from "@/node/service/transfer/MissionManager";
import { isGoingUp } from "@/node/service/transfer/TransferState";

type ConflictParts = {
  readonly signIn: Pick<SignIn, "tables" | "nickname">;
  readonly disk: LocalFiles["disk"];
  readonly privateFolder: LocalFiles["privateFolder"];
  readonly tree: Pick<DriveTree, "isReserved">;
  readonly missions: Pick<MissionManager, "download" | "emitMessage" | "forget" | "on" | "stateOf">;
  readonly boxes: Pick<DriveBoxes, "showKeptAside" | "showKeptPrivate">;
  readonly rights: Pick<FileAuthManager, "getFileRoleInfo" | "isUploadableFolder">;
  readonly fileEvents: Pick<FileEvents, "emit">;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/** Gives members' own versions of files names of their own, so that the server's can come. */
export class ConflictCopies {
  /** Since the program has started. */
  readonly lastConflictFilepaths: string[] = [];
  private readonly log = new Logger("DriveIndexer");

  private readonly bases: CopyBases;

  constructor(private readonly parts: ConflictParts) {
    this.bases = new CopyBases(parts.disk);
    parts.missions.on(MSG_MISSION.FILE_MOVED, (mission, conflictPath) => {
      if (conflictPath !== "") void this.tellOfDownload(mission.fileItemId, conflictPath);
    });
    parts.missions.on(MSG_MISSION.REFUSED, (mission) => {
      if (mission.transmitErrorCode === UploadError.NIMBRA_CGI_ERROR_NOT_PERMISSION) void this.keepRefused(mission);
    });
  }

  /** The folder takes edits, but the member may no longer change this file. Nor may others read it, perhaps. */
  private async keepRefused({ fileItemId: id, fileItemRemoteId: fileId }: MissionItem): Promise<void> {
    const { boxes, disk, fileEvents, rights, signIn } = this.parts;
    try {
      // By this the server's version comes again, or doesn't.
      await rights.getFileRoleInfo([fileId]).catch((error: unknown) => this.log.warn("the stored right counts", fileId, error));
      const row = await signIn.tables.files.getFileItemById(id);
      if (!row || row.diskPath === "") return;
      const kept = await this.putAsidePrivately(row);
      if (kept) boxes.showKeptAside(kept);
      else if (kept === undefined) fileEvents.emit("PLACES_DOUBTED", [disk.copyPath(row)]);
    } catch (error) {
      this.log.error("an edit that was refused is left for the next comparison", fileId, error);
    }
  }

  /** The member has saved while a colleague's version came. */
  private async tellOfDownload(id: number, conflictPath: string): Promise<void> {
    try {
      const row = await this.parts.signIn.tables.files.getFileItemById(id);
      if (row) await this.tell(row, conflictPath);
    } catch (error) {
      this.log.error("nobody is told of a conflict copy", conflictPath, error);
    }
  }

  /** No list shows a version that can't go up: whoever may only read hears where it lies. */
  async tell(row: FileItem, conflictPath: string): Promise<void> {
    if (this.parts.privateFolder.holds(conflictPath)) return this.parts.boxes.showKeptPrivate(conflictPath);
    if (!(await this.goesUp(row))) {
      this.lastConflictFilepaths.push(conflictPath); // one box is enough
      return this.parts.boxes.showKeptAside(conflictPath);
    }
    const { store_id: storeId, file_id: fileId } = row;
    lumiq.onEvent("file_conflict_happen", { storeId, fileId, extName: extname(conflictPath) || "none", isClient: 1 });
    const own = Object.assign(new FileItem(), row, { name: basename(conflictPath) });
    this.parts.missions.emitMessage(MSG_MISSION.CONFLICT, row, own);
  }

  /** Whether a new file beside that one does. Of its folder the server knows more than the space tells. */
  private async goesUp(row: FileItem): Promise<boolean> {
    const { rights, signIn } = this.parts;
    const room = await signIn.tables.rooms.getRoomByRoomId(row.space_id);
    const mayWrite = !room?.isReadOnly();
    return row.isRootItem() ? mayWrite : rights.isUploadableFolder(row.father_id).catch(() => mayWrite);
  }

  /** A free path beside the file, which stays as it is. */
  async conflictFilepath(path: string, source = ""): Promise<string> {
    const wanted = join(dirname(path), conflictName(basename(path), this.parts.signIn.nickname, new Date()));
    const isFree = !(await look(wanted)) && !this.lastConflictFilepaths.includes(wanted);
    const found = isFree
      ? wanted
      : await this.parts.disk.findFreePath(wanted, async (free) => this.lastConflictFilepaths.includes(free));
    this.log.info("conflictFilepath", source, found);
    this.lastConflictFilepaths.push(found);
    return found;
  }

  /**
   * Answers the new path; an empty one when the file is in use, so that the server's version waits, too. Undefined when the copy is not
   * what `row` says, or is unchanged by now: then somebody else has seen to it, or it has to be judged anew.
   */
  async putAside(row: FileItem, source: string): Promise<string | undefined> {
    if (await this.parts.privateFolder.isMeantFor(row)) return this.putAsidePrivately(row);
    return this.replace(row, async (path) => {
      const { disk } = this.parts;
      const wanted = await this.conflictFilepath(path, source);
      const outcome = await disk.rename(path, wanted);
      disk.whiteList.deleteWhiteList(path, wanted);
      return outcome === "done" ? wanted : "";
    });
  }

  /** The same where the version must not go up, or others would read it who may not. */
  putAsidePrivately(row: FileItem): Promise<string | undefined> {
    return this.replace(row, (path, turn) => this.parts.privateFolder.take(path, turn));
  }

  private async replace(row: FileItem, move: (path: string, turn: Turn) => Promise<string>): Promise<string | undefined> {
    const { disk, tree, signIn, missions } = this.parts;
    const { files } = signIn.tables;
    const path = disk.copyPath(row);
    const conflictPath = await disk.inTurn(async (turn) => {
      const known = await files.getFileItemById(row.local_id!);
      if (known?.diskPath !== row.diskPath || !(await look(path)) || (await this.bases.hasContent(path, known))) return undefined;
      if (tree.isReserved(path) || isGoingUp(missions.stateOf(known))) return undefined; // the server finds the conflict, and makes a file of it
      // First the row: should the program end now, the file is a new one, and never a renamed one.
      await files.awaitVersion(row);
      return move(path, turn);
    });
    if (conflictPath === "") this.log.warn("the member's version could not be put aside:", path);
    if (conflictPath) await this.resetFileItemAndDownloadItAgain(row);
    return conflictPath;
  }

  /**
   * What lies there would go up as a new file, and must not. The member hears where it is from now on. With the identity of what was judged
   * nothing else is taken: the server's version may have come there meanwhile.
   */
  async keepPrivate(path: string, judged?: string): Promise<void> {
    const { boxes, disk, fileEvents, privateFolder } = this.parts;
    const kept = await disk.inTurn(async (turn) => {
      const there = await look(path);
      const isOther = judged !== undefined && (!there || identityOf(there) !== judged);
      return isOther ? undefined : privateFolder.take(path, turn);
    });
    if (kept === undefined) fileEvents.emit("PLACES_DOUBTED", [path]);
    else boxes.showKeptPrivate(kept);
  }

  async resetFileItemAndDownloadItAgain(row: FileItem): Promise<void> {
    const { disk, signIn, missions } = this.parts;
    const { files, rooms } = signIn.tables;
    const mayCome = row.canDownload() && ((await rooms.getRoomByRoomId(row.space_id))?.canDownload() ?? true);
    const isWanted = await disk.inTurn(async () => {
      // It may have come meanwhile, and to another place.
      if ((await files.getFileItemById(row.local_id!))?.diskPath !== row.diskPath) return false;
      if (mayCome) await files.awaitVersion(row);
      else {
        row.resetUnSync();
        await files.fastUpdateStatIno(row);
        await missions.forget([row]);
      }
      return true;
    });
    if (!isWanted) return;
    if (mayCome) return missions.download([row], "DriveIndexer");
    await files.updateFileSyncFlag(row, SyncFlag.Sync); // it comes once the member may have it again
    this.parts.broadcast({ type: MSG_FILE.FILE_UPDATE, data: [statesOf(row)] }); // no transfer tells that the copy is gone
  }
}
