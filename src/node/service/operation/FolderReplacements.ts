import { readdir } from "node:fs/promises";
import { join, relative } from "node:path";
import { TurnQueue } from "@/node/lib/TurnQueue";
import type { Moment } from "@/common/contract/fileOperationManager";
import { foldName } from "@/common/foldName";
import { Logger } from "@/common/logsink";
import type { EventCenter } from "@/node/lib/serviceEvents";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { FolderReplacement } from "@/node/model/db_model/user_domain_model/FolderReplacement";
import type { DriveBoxes } from "@/node/service/sync/DriveBoxes";
import type { FileOperator } from "@/node/service/file/FileOperator";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { SignIn } from "@/node/service/login/SignIn";
import { findUploads, LocalWalk, MissionTreeParam } from "@/node/service/file/LocalWalk";
import { isUnanswered } from "@/node/service/rest/HttpError";

export type ReplacementParts = {
  readonly signIn: Pick<SignIn, "tables" | "corpId" | "signal" | "onEnd">;
  readonly operator: Pick<FileOperator, "createDirectory" | "deleteReplaced" | "rename">;
  readonly request: Pick<FileListRequest, "fetchDirRecursively">;
  readonly boxes: Pick<DriveBoxes, "showForKeptFolder">;
  readonly events: Pick<EventCenter, "on">;
};

type Begun = { readonly folderId: string; readonly replacement?: FolderReplacement };

/**
 * Lets a folder from this machine take the place of one on the server. Until all of it is there the old one stays as it is, and the new
 * one beside it has a name of its own. The store knows how far that is, for the program may end between any two steps.
 */
export class FolderReplacements {
  private readonly log = new Logger("node/service/FolderReplacements");
  private readonly turns = new TurnQueue();

  constructor(private readonly parts: ReplacementParts) {
    const { signIn, events } = parts;
    const goOn = async (): Promise<void> => this.settle((await this.list()).filter(({ isWhole }) => isWhole));
    signIn.onEnd(events.on("SERVER_BACK", () => void goOn()));
  }

  /**
   * Makes the new folder: the server gives it a free name. What goes into it is up to the caller. When others have worked in the old one
   * since the member was asked, it is not replaced, and the member hears of it.
   */
  async begin(replaced: FileItem, path: string, asked: Moment): Promise<Begun> {
    const { signIn, operator } = this.parts;
    const { corpId } = signIn;
    const { file_id: replacedId, name } = replaced;
    const { file_id, ctime } = await operator.createDirectory(name, corpId, replaced.space_id, replaced.father_id);
    const { atMs, change: knownChange } = asked;
    const replacement = Object.assign(new FolderReplacement(), { corpId, file_id, replacedId, name, path, knownChange });
    await signIn.tables.folderReplacements.add(replacement);
    const askedS = ctime - Math.ceil((Date.now() - atMs) / 1000) - 1; // the server tells whole seconds
    const hasChanged = await this.hasChangedSince(replaced, askedS, knownChange).catch((error: unknown) => {
      this.log.warn("what others do in a folder is not known", replacedId, error);
      return true;
    });
    if (!hasChanged) return { folderId: file_id, replacement };
    await this.keepBoth(replacement);
    return { folderId: file_id };
  }

  /** For `begin`, when the member is asked. Big spaces are known as far as the folder on view was listed. */
  async getMoment(spaceId: string, folderId: string): Promise<Moment> {
    const { files, rooms } = this.parts.signIn.tables;
    const [last] = await files.getLastChanged(spaceId, 1);
    const room = await rooms.getRoomByRoomId(spaceId);
    const folder = await files.getFileItemByRemoteFileId(folderId);
    const counts = [last?.seq_id, room?.fetchSeq, room?.dirReqSequence, folder?.dirReqSequence];
    return { atMs: Date.now(), change: Math.max(...counts.map((count = 0) => Number(count))) };
  }

  /** Its upload has ended well. Never fails. */
  async finish(replacement: FolderReplacement): Promise<void> {
    await this.inTurn(replacement, async () => {
      if (!(await this.isAllThere(replacement))) return this.keepBoth(replacement);
      await this.parts.signIn.tables.folderReplacements.markWhole(replacement);
      await this.exchange(replacement);
    });
  }

  /** The member has called the upload off, or does not want to hear of it any more. */
  giveUp(replacement: FolderReplacement): Promise<void> {
    return this.parts.signIn.tables.folderReplacements.remove(replacement);
  }

  /** What has not come to its end. Never fails. */
  async list(): Promise<readonly FolderReplacement[]> {
    const { tables, corpId } = this.parts.signIn;
    return tables.folderReplacements.getByCorpId(corpId).catch((error: unknown) => {
      this.log.error("folders that were to replace others are not known", error);
      return [];
    });
  }

  /** Nobody goes on with their uploads. Never fails. */
  async settle(left: readonly FolderReplacement[]): Promise<void> {
    for (const replacement of left)
      await this.inTurn(replacement, () => (replacement.isWhole ? this.exchange(replacement) : this.keepBoth(replacement)));
  }

  private async inTurn(replacement: FolderReplacement, act: () => Promise<void>): Promise<void> {
    const { signal } = this.parts.signIn;
    await this.turns.add(async () => {
      try {
        if (!signal.aborted) await act();
      } catch (error) {
        this.log.error(`${replacement.name} is not replaced`, error);
        if (isUnanswered(error) || signal.aborted) return; // the store still knows of it
        await this.keepBoth(replacement).catch((failure: unknown) => this.log.error("nobody hears of it", failure));
      }
    });
  }

  private async exchange(replacement: FolderReplacement): Promise<void> {
    const { signIn, operator } = this.parts;
    const { files, folderReplacements } = signIn.tables;
    const { corpId, file_id, replacedId, name, knownChange } = replacement;
    const folder = await files.getFileItemByRemoteFileId(file_id);
    const old = await files.getFileItemByRemoteFileId(replacedId);
    if (folder && old?.father_id === folder.father_id && foldName(old.name) === foldName(name)) {
      if (await this.hasChangedSince(old, folder.ctime, knownChange)) return this.keepBoth(replacement);
      await operator.deleteReplaced([old.local_id!], corpId);
    }
    if (folder) await operator.rename(file_id, corpId, name);
    await folderReplacements.remove(replacement);
  }

  /**
   * The member has not seen what others have done in it meanwhile. Both times are the server's. What was moved there may be old, and only
   * its change is new; of a folder with files perhaps that of the folder alone.
   */
  private async hasChangedSince(folder: FileItem, timeS: number, knownChange: number): Promise<boolean> {
    await this.parts.request.fetchDirRecursively(folder.local_id!, true);
    const { files } = this.parts.signIn.tables;
    const entries = await files.getFieldsOfEntriesInside(["mtime", "seq_id"], folder);
    if (entries.some(({ mtime }) => mtime > timeS)) return true;
    return [...entries, ...(await files.getFoldersOfSubtree(folder))].some(({ seq_id }) => Number(seq_id) > knownChange);
  }

  private async keepBoth(replacement: FolderReplacement): Promise<void> {
    const { files, folderReplacements } = this.parts.signIn.tables;
    const folder = await files.getFileItemByRemoteFileId(replacement.file_id);
    await folderReplacements.remove(replacement);
    if (folder) this.parts.boxes.showForKeptFolder(folder.name);
  }

  /** Uploads may have been taken out one by one. */
  private async isAllThere({ file_id, path }: FolderReplacement): Promise<boolean> {
    const { files } = this.parts.signIn.tables;
    const folder = await files.getFileItemByRemoteFileId(file_id);
    if (!folder) return false;
    const rows = [...(await files.getFilesInsideCertainFolderRecursively(folder)), ...(await files.getFoldersOfSubtree(folder))];
    const there = new Map<string, number>();
    for (const row of rows) {
      const place = placeOf(relative(folder.relativePath, row.relativePath));
      if (row.file_id !== "") there.set(place, (there.get(place) ?? 0) + 1);
    }
    const walk = new LocalWalk();
    for await (const { folders, files: sent } of walk.read([path], new MissionTreeParam())) {
      for (const { filePath } of [...folders, ...sent]) {
        const place = placeOf(relative(path, filePath));
        const count = there.get(place) ?? 0;
        if (count === 0) return false;
        there.set(place, count - 1);
      }
    }
    return walk.lost.length === 0;
  }
}

/** Where two names differ in letter case alone, the server numbers one of them. */
const placeOf = (path: string): string => foldName(path).replaceAll(/ ?\(\d+\)(?=(?:\.[^.\\/]*)?(?:[\\/]|$))/g, "");

/** What goes up from the folder. */
export const listContent = async (folder: string): Promise<readonly string[]> =>
  findUploads(await readdir(folder, { withFileTypes: true })).map(({ name }) => join(folder, name));
