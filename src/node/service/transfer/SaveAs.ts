import { mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { DownloadError } from "@/common/constants/MissionErrorCode";
import type { MissionOptions } from "@/common/contract/missionManager";
import { Logger } from "@/common/logsink";
import { encodeFileName } from "@/common/node/encodeFileName";
import { findFittingPath } from "@/common/node/isNameRefused";
import { isDiskFull } from "@/node/lib/isDiskFull";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { FolderLists } from "@/node/service/transfer/FolderDownload";
import { isRefusal, isUnanswered } from "@/node/service/rest/HttpError";
import { SavePlaceError } from "@/node/service/transfer/SavePlaceError";
import { saveAsMark } from "@/node/service/transfer/MissionRepair";

export type SaveAsParts = {
  readonly disk: Pick<FileUtils, "copyPath" | "exists" | "findFreePath" | "giveFreely" | "taken">;
  readonly tables: Pick<UserTables, "files" | "rooms">;
  readonly lists: Pick<FolderLists, "fetch" | "fetchDirRecursively" | "findPlaces">;
};

type Transfers = {
  add(ids: readonly number[], options?: MissionOptions, label?: string): Promise<readonly number[]>;
  start(ids: readonly number[], label?: string): Promise<void>;
  del(ids: readonly number[]): Promise<void>;
};

/** Hears how one copy of a file or folder goes on. */
export type SaveAsFollower = {
  /** Breaks off before the next file. */
  readonly signal: AbortSignal;
  /** So many files are to be copied. */
  readonly counted: (count: number) => void;
  /** One was here already. */
  readonly copied: () => void;
  /** Online documents, by their names: there is nothing of them to copy. */
  readonly leftOut: (names: readonly string[]) => void;
  /** These come from the server, and have not begun yet. */
  readonly added: (ids: readonly number[]) => void;
};

/** Their copies here are what the member means: the server's version, or the member's own work on it. */
const copiedStates: readonly number[] = [VersionState.Synced_UpToDate, VersionState.Synced_LocalChanged];

/** Puts copies of files and folders where the member wants them, from the drive folder or else from the server. */
export class SaveAs {
  private readonly log = new Logger("node/service/SaveAs");

  constructor(
    private readonly parts: SaveAsParts,
    private readonly transfers: Transfers,
  ) {}

  async run(fileId: string | number, folderPath: string, follower?: SaveAsFollower): Promise<void> {
    const fault = await SavePlaceError.find(folderPath); // before anything is fetched in vain
    if (fault) throw fault;
    try {
      await this.save(fileId, folderPath, follower);
    } catch (error) {
      throw isDiskFull(error) ? new SavePlaceError(DownloadError.DOWNLOAD_BLOCK_MERGE_FAIL, error) : error;
    }
  }

  private async save(fileId: string | number, folderPath: string, follower?: SaveAsFollower): Promise<void> {
    const { files } = this.parts.tables;
    const row = (await files.getFileItemByRemoteFileId(String(fileId))) ?? (await files.getFileItemById(Number(fileId)));
    if (!row) throw new Error("the file to save is not there");
    if (!row.isDirectory()) {
      follower?.counted(1);
      return this.saveFiles([[row, folderPath]], follower);
    }
    await this.parts.lists.findPlaces([row]);
    await this.parts.lists.fetchDirRecursively(row.local_id!, true);
    follower?.signal.throwIfAborted();
    const folder = await files.getFileItemByRemoteFileId(row.file_id); // the lists may have told that it is elsewhere, or gone
    if (!folder) throw new Error("the folder to save is gone");
    const below = await files.getAllChildrenUnderCertainFolder(folder);
    follower?.leftOut(below.filter((row) => row.isLettrioType()).map(({ name }) => name));
    const places = await this.makeFolders(folder, below, folderPath);
    follower?.counted(places.length);
    await this.saveFiles(places, follower);
  }

  /** The folder with all folders in it; answers the files with the folders that they go to. */
  private async makeFolders(
    top: FileItem,
    below: readonly FileItem[],
    folderPath: string,
  ): Promise<Array<readonly [FileItem, string]>> {
    const files = below.filter((row) => row.isFile() && row.store_id !== "");
    const paths = new Map([[top.file_id, await this.makeFolder(join(folderPath, encodeFileName(top.name)))]]);
    const folders = below.filter((row) => row.isDirectory() && row.file_id !== top.file_id);
    for (const folder of folders.toSorted((a, b) => a.allParentIds.length - b.allParentIds.length)) {
      const parent = paths.get(folder.father_id);
      if (parent !== undefined) paths.set(folder.file_id, await this.makeFolder(join(parent, localNameOf(folder))));
    }
    return files.flatMap((file) => {
      const folder = paths.get(file.father_id);
      return folder === undefined ? [] : [[file, folder] as const];
    });
  }

  /** A new one, under the first free name that the disk takes. */
  private async makeFolder(wanted: string): Promise<string> {
    for (let path = wanted; ; path = await this.parts.disk.findFreePath(wanted)) {
      try {
        await mkdir(path);
        return path;
      } catch (error) {
        const fitting = findFittingPath(wanted, error);
        if (fitting !== undefined) return this.makeFolder(fitting);
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      }
    }
  }

  /** One that can't be copied keeps no others from it. */
  private async saveFiles(files: ReadonlyArray<readonly [FileItem, string]>, follower?: SaveAsFollower): Promise<void> {
    const rows: FileItem[] = [];
    const failures: unknown[] = [];
    for (const [file, folder] of files) {
      follower?.signal.throwIfAborted();
      const target = join(folder, localNameOf(file));
      try {
        if (await this.copy(file, target)) follower?.copied();
        else rows.push(saveAsRow(file, target));
      } catch (error) {
        this.log.error("a file is not copied", target, error);
        failures.push(error);
      }
    }
    if (rows.length > 0) await this.download(rows, follower);
    if (failures.length > 0) throw failures[0];
  }

  private async download(rows: readonly FileItem[], follower?: SaveAsFollower): Promise<void> {
    await this.parts.tables.files.save(rows, "SaveAs");
    const ids = rows.map(({ local_id }) => local_id!);
    const added = await this.transfers.add(ids, copyOptions, "SaveAs");
    if (follower?.signal.aborted) return this.transfers.del(added);
    follower?.added(added);
    this.transfers.start(added, "SaveAs").catch((error: unknown) => this.log.error("copies do not begin", error));
  }

  /**
   * No list renews the rows of copies. Those that have broken off begin anew where their files have another version by now. False when the
   * server can't say whether they have.
   */
  async renew(ids: readonly number[]): Promise<boolean> {
    const { files } = this.parts.tables;
    try {
      await this.listAgain((await files.getFileItemById(ids)).map(({ file_id }) => file_id));
    } catch (error) {
      if (!isUnanswered(error)) throw error;
      this.log.warn("copies wait for the server", ids.length, error);
      return false;
    }
    const copies = await files.getFileItemById(ids);
    const originals = await files.getFileItemByRemoteFileIds(copies.map(({ file_id }) => file_id));
    const byId = new Map(originals.map((row) => [row.file_id, row]));
    const outdated: FileItem[] = [];
    for (const copy of copies) {
      const original = byId.get(copy.file_id);
      if (!original?.store_id || original.store_id === copy.store_id) continue;
      outdated.push(Object.assign(copy, Object.fromEntries(contentColumns.map((name) => [name, original[name]]))));
    }
    if (outdated.length === 0) return true;
    await files.updateColumns(outdated, contentColumns);
    const keys = outdated.map(({ local_id }) => local_id!);
    await this.transfers.add(keys, copyOptions, "SaveAs");
    return true;
  }

  /** After a break of the line nothing has told yet what colleagues have saved meanwhile. */
  private async listAgain(fileIds: readonly string[]): Promise<void> {
    const { tables, lists } = this.parts;
    const listed = new Set<string>();
    for (const { space_id, father_id } of await tables.files.getFileItemByRemoteFileIds(fileIds)) {
      const place = (await tables.rooms.getPageRequestByRoomId(space_id)) ? father_id : space_id;
      if (listed.has(place)) continue;
      listed.add(place);
      await lists.fetch(space_id, place).catch((error: unknown) => {
        if (!isRefusal(error)) throw error; // the download will be told why
      });
    }
  }

  /** Whether there was a copy to take. It is whole before it has its name. */
  private async copy(file: FileItem, target: string): Promise<boolean> {
    const { disk } = this.parts;
    const source = disk.copyPath(file);
    if (!copiedStates.includes(file.versionState) || source === "" || !(await disk.exists(source))) return false;
    await disk.taken.whileCopied(source, target, (copy) => disk.giveFreely(copy, target));
    return true;
  }
}

const copyOptions: MissionOptions = { syncType: 0, isSaveAs: true };

/** What tells one version from another, and what it takes to read it. */
const contentColumns = ["store_id", "size", "md5", "sha", "mtime", "encry_key", "encry_size"] as const;

/** As the disk can hold it, and unlike that of its neighbours. */
const localNameOf = ({ relativePath, name }: FileItem): string => basename(relativePath) || encodeFileName(name);

function saveAsRow(file: FileItem, saveAsPath: string): FileItem {
  const mark = (text: string): string => saveAsMark + text;
  return Object.assign(new FileItem(), file, {
    local_id: undefined,
    file_status: FileItem.SaveAs_File_Status,
    father_id: mark(file.father_id),
    relativePath: mark(file.relativePath),
    relativeIds: mark(file.relativeIds),
    isSaveAs: 1,
    saveAsPath,
    versionState: VersionState.Not_Synced_Download,
    transformState: TransformState.Idle,
    transformSubState: TransformSubState.Idle,
    syncByteCount: 0,
    transmitErrorCode: 0,
    diskPath: "",
    statIno: "",
  });
}
