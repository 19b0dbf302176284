import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { inChunks } from "@/common/utils/inChunks";
import { TimingLogger } from "@/common/TimingLogger";
import { Vldiskfilecomm_ObjectStatus, Vorlix_NewFileMgrFunc as Func } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { isClosed } from "@/node/model/db_model/user_domain_model/fileRules";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_NewFileMgrRsp } from "@/node/model/logic_model/disk";
import { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { encodeKnownIds } from "@/node/service/filelist/encodeKnownIds";
import type { FileInfoSaver } from "@/node/service/filelist/FileInfoSaver";
import type { ReturnedServer } from "@/node/service/filelist/ReturnedServer";
import { askForFiles, askForSpace } from "@/node/service/filelist/fileRequests";
import { readPages } from "@/node/service/filelist/readPages";
import type { SignIn } from "@/node/service/login/SignIn";
import { isRefusal, isUnanswered, type HttpError } from "@/node/service/rest/HttpError";

/** The most records that a page may have. */
const dirPageLimit = 3000;

/** Folders below one another are listed in groups of this size. */
const foldersAtOnce = 10;

/** The member waits for the list, and thousands of files may have been kept from a deleted folder. */
const requestsAtOnce = 8;

const isGone = (error: unknown): boolean => (error as HttpError).ret === DriveResult.noSuchFile;

/** As the server would have told it. What is closed to the member is gone for them in the same way: only who has deleted it tells them apart. */
const deletedRecord = (
  { file_id, space_id, father_id, name, file_type, store_id, size, md5, seq_id }: FileItem,
  recycle_del_vid: string,
): Vorlix_FileInfo => {
  const file_status = Vldiskfilecomm_ObjectStatus.kObjectDeleted;
  const file = { file_id, space_id, father_id, name, file_type, store_id, size, md5, seq_id };
  return new Vorlix_FileInfo({ ...file, file_status, recycle_del_vid });
};

/**
 * Brings the rows of files up to date with the server's lists: ordinary spaces as a whole, big ones folder by folder. How far a list
 * was read is stored after its rows, so what was cut off is asked for again.
 */
export class FileListRequest {
  private readonly log = new Logger("node/service/FileListRequest");
  private readonly tables: Pick<UserTables, "files" | "rooms">;
  /** Folders and spaces that the server refuses to list: whoever lists all that was never listed would begin with them for ever. */
  private readonly refused = new Set<string>();

  constructor(
    private readonly signIn: Pick<SignIn, "tables" | "rest" | "identity">,
    private readonly saver: FileInfoSaver,
    private readonly returned: Pick<ReturnedServer, "follow" | "followLoss" | "followRefusal">,
  ) {
    this.tables = signIn.tables;
  }

  /** With `refetch` also what was listed before. */
  async fetch(spaceId: string, folderId: string, refetch = false): Promise<void> {
    const { pageRequest } = await this.getRoom(spaceId);
    await (pageRequest ? this.fetchDir(spaceId, folderId, "normal", refetch) : this.fetchSpace(spaceId, folderId, refetch));
  }

  async fetchSpace(spaceId: string, folderId: string, refetch = false, isActiveFetchList = false): Promise<void> {
    try {
      await this.returned.follow(spaceId);
      const { fetchSeq } = await this.getRoom(spaceId);
      const firstSeq = fetchSeq || ((await this.tables.files.hasUploadedFile(spaceId)) ? 1 : 0);
      await this.readSpace(spaceId, folderId, firstSeq, refetch, isActiveFetchList).catch(async (error: unknown) => {
        if (firstSeq === 0 || !isRefusal(error)) throw error;
        this.log.warn("the list is read from its start", spaceId, firstSeq, error);
        await this.returned.followRefusal(spaceId, firstSeq);
        await this.readSpace(spaceId, folderId, 0, false, isActiveFetchList);
      });
      this.refused.delete(spaceId);
    } catch (error) {
      if (isRefusal(error)) this.refused.add(spaceId);
      throw error;
    }
  }

  private async readSpace(
    spaceId: string,
    folderId: string,
    firstSeq: number,
    refetch: boolean,
    isActiveFetchList: boolean,
  ): Promise<void> {
    const timer = new TimingLogger("Space-fetchFiles");
    // Other lists have named some, or one that broke off has: a list from the start does not tell which of them are deleted.
    const unnamed = new Set(firstSeq > 0 ? [] : await this.tables.files.listFileRemoteIdBySpaceId(spaceId));
    const deletedFolders: FileItem[] = [];
    const readFrom = (seq: number): Promise<number> => {
      const isIncremental = seq > 0;
      return readPages(seq, {
        ask: (sent) =>
          askForSpace(this.signIn, { space_id: spaceId, father_id: folderId, seq: sent, bg_call: !isActiveFetchList }),
        save: async ({ files }) => {
          const startedAt = performance.now();
          deletedFolders.push(...(await this.saveListed(files, spaceId, isIncremental)));
          for (const { file_id } of files) unnamed.delete(file_id);
          if (!isIncremental)
            lumiq.onEvent("sqlite_speed_insert", { usedTime: performance.now() - startedAt, fileCount: files.length });
        },
        isLast: (page, sent) => page.files.length === 0 || page.seq === sent,
        isAhead: !isIncremental,
        timer,
      });
    };
    const store = await this.tables.files.getSqliteHelper();
    const readAll = (): Promise<number> => store.writeMuch(() => readFrom(0));
    let seq = await (firstSeq > 0 ? readFrom(firstSeq) : readAll());
    // Only a list from where the last one ended tells of deletions, and only one from the start has everything.
    if (refetch && firstSeq > 0) seq = await readAll();
    const isFull = firstSeq === 0 || refetch;
    if (isFull) await this.tables.files.rollUpSpace(spaceId);
    if (unnamed.size > 0)
      await this.askFor(await this.tables.files.getFileItemByRemoteFileIds([...unnamed]), spaceId, { mayBeRefused: true });
    await this.settleDeleted(deletedFolders, spaceId);
    const room = await this.noteListed(spaceId, { fetchSeq: seq });
    const costedTime = timer.dumpToLog();
    lumiq.onEvent(`flielist_fetch_space_${isFull ? "fullUpdate" : "incrementalUpdate"}`, {
      costedTime,
      spaceId,
      fileCount: room.roomFileCount(),
    });
  }

  /** `fetchType` tells the log who wants it. */
  async fetchDir(spaceId: string, folderId: string, fetchType: string, refetch = false): Promise<void> {
    try {
      await this.returned.follow(spaceId);
      await this.readDir(spaceId, folderId, fetchType, refetch).catch(async (error: unknown) => {
        const lastSeq = await this.getDirSeq(spaceId, folderId);
        if (lastSeq === 0 || !isRefusal(error) || isGone(error)) throw error;
        await this.returned.followRefusal(spaceId, lastSeq);
        if ((await this.getDirSeq(spaceId, folderId)) === lastSeq) throw error;
        await this.readDir(spaceId, folderId, fetchType, refetch);
      });
      this.refused.delete(folderId);
    } catch (error) {
      if (isRefusal(error)) this.refused.add(folderId);
      if (isGone(error) && folderId !== spaceId) await this.listAbove(spaceId, folderId);
      throw error;
    }
  }

  /**
   * In a space that is listed folder by folder: every folder below this one that was never listed. By the key of its row. With `again` also
   * what was listed before, in any space: colleagues may have changed it since. Without the server that stays as it is stored.
   */
  async fetchDirRecursively(localId: number, again = false): Promise<void> {
    const { files } = this.tables;
    const folder = await files.getFileItemById(localId);
    if (!folder) return this.log.error("fetchDirRecursively: can not find fileItem by the giving id!");
    if (!folder.isDirectory()) return;
    const { pageRequest } = await this.getRoom(folder.space_id);
    if (!pageRequest && !again) return;
    const list = async ({ file_id }: FileItem): Promise<void> => {
      try {
        await this.fetchDir(folder.space_id, file_id, "downloadFetch");
      } catch (error) {
        if (!isRefusal(error)) throw error; // what the member may not see is left out
      }
    };
    try {
      if (!pageRequest) return await this.fetchSpace(folder.space_id, folder.file_id);
      if (again) await this.listLevels(folder, list);
      else if (!folder.hasFetched()) await list(folder);
    } catch (error) {
      const isStored = !pageRequest || folder.hasFetched();
      if (!again || !isStored || !isUnanswered(error)) throw error;
      this.log.warn("a folder is taken as it is stored", folder.file_id, error);
      if (!pageRequest) return;
    }
    const { relativeIds } = (await files.getFileItemById(localId)) ?? folder; // it may have been moved
    for (;;) {
      const found = await files.getUnFetchDirInsideCertainFolder(relativeIds, foldersAtOnce + this.refused.size);
      const next = found.filter(({ file_id }) => !this.refused.has(file_id)).slice(0, foldersAtOnce);
      if (next.length === 0) return;
      await Promise.all(next.map(list));
    }
  }

  /** The folder and all below it that were listed before. */
  private async listLevels(top: FileItem, list: (folder: FileItem) => Promise<void>): Promise<void> {
    const seen = new Set<string>(); // folders that change places may lie in each other for a moment
    for (let level = [top]; level.length > 0;) {
      for (const part of inChunks(level, foldersAtOnce)) await Promise.all(part.map(list));
      for (const { file_id } of level) seen.add(file_id);
      const below = await Promise.all(level.map(({ file_id }) => this.tables.files.listFoldersByParentId(file_id)));
      level = below.flat().filter((folder) => folder.hasFetched() && !seen.has(folder.file_id));
    }
  }

  /** The next folder of the space that was never listed. */
  async findUnlistedDir(spaceId: string): Promise<FileItem | undefined> {
    const found = await this.tables.files.getNeedPreLoadDirsByRoomId(spaceId, 1 + this.refused.size);
    return found.find(({ file_id }) => !this.refused.has(file_id));
  }

  /** What no search finds yet, in the whole company: small spaces first, then folders of big ones, last what was refused before. */
  async findUnlisted(): Promise<{ readonly room: RoomItem; readonly folderId: string } | undefined> {
    const all = await this.tables.rooms.getRoomsByCorpIdExceptTrashRoom(this.signIn.identity.corp_id);
    const rooms = all.filter(({ space_id }) => space_id !== RoomItem.ReportRoomId);
    const unlisted = rooms
      .filter(({ hasFetched }) => !hasFetched)
      .sort((one, other) => one.roomFileCount() - other.roomFileCount());
    const next = unlisted.find(({ space_id }) => !this.refused.has(space_id));
    if (next) return { room: next, folderId: next.space_id };
    for (const room of rooms.filter(({ pageRequest, hasFetched }) => pageRequest && hasFetched)) {
      const folder = await this.findUnlistedDir(room.space_id);
      if (folder) return { room, folderId: folder.file_id };
    }
    const [room] = unlisted;
    return room && { room, folderId: room.space_id };
  }

  /** Big spaces are listed folder by folder, from the first time on that somebody finds them big. */
  async isListedByFolder(room: RoomItem): Promise<boolean> {
    if (room.pageRequest || !room.isBigDataRoom()) return room.pageRequest;
    this.log.info(`switch fetch filelist to ${room.name}`);
    await this.tables.rooms.staticSetPageRequest(room.space_id);
    return true;
  }

  /**
   * Lists over all spaces, such as that of recent files, name entries of spaces and folders that were never listed. Nobody knows where
   * those belong, nor what is in them, before that is made up for. Answers the rows as they are then. One that the member may not see any
   * more keeps no others from it.
   */
  async findPlaces(rows: readonly FileItem[]): Promise<readonly FileItem[]> {
    const lost = rows.filter(({ relativePath, file_id }) => relativePath === "" && file_id !== "");
    if (lost.length === 0) return rows;
    const failures: unknown[] = [];
    const attempt = (list: () => Promise<void>): Promise<void> =>
      list().catch((error: unknown) => {
        if (isUnanswered(error)) throw error;
        failures.push(error);
      });
    for (const spaceId of new Set(lost.map(({ space_id }) => space_id))) {
      const here = lost.filter(({ space_id }) => space_id === spaceId);
      await attempt(async () => {
        if (!(await this.isListedByFolder(await this.getRoom(spaceId)))) return this.fetchSpace(spaceId, spaceId);
        for (const { file_id } of here) await attempt(() => this.fetchPath(file_id));
      });
    }
    const found = await this.tables.files.readAgain(rows);
    if (failures.length > 0 && found.every(({ relativePath }) => relativePath === "")) throw failures[0];
    return found;
  }

  /** Brings the entry and all folders above it into the store. */
  async fetchPath(fileId: string): Promise<void> {
    const { files: records } = await askForFiles(this.signIn, { func: Func.kGetFileFullPath, file_id: fileId });
    if (records[0]) await this.save(records, records[0].space_id);
  }

  /** Where the server has come back from its own backup, it gives new files the ids of others that are known here. */
  async isServed(spaceId: string, fileId?: string): Promise<boolean> {
    await this.returned.follow(spaceId);
    return fileId === undefined || (await this.tables.files.getFileItemByRemoteFileId(fileId)) !== null;
  }

  /** The server has no such entry: a list tells whether it was deleted, or why else it is missing. */
  async followLoss(fileId: string): Promise<void> {
    const { files } = this.tables;
    const row = await files.getFileItemByRemoteFileId(fileId);
    if (!row) return;
    await this.fetch(row.space_id, row.father_id).catch((error: unknown) => {
      if (!isRefusal(error)) throw error; // it may have forgotten the folder, too
    });
    if (await files.getFileItemByRemoteFileId(fileId)) await this.returned.followLoss(row.space_id);
  }

  /** Fails with `DriveResult.noSuchFile` when it is not there for the member. */
  async fetchFileInfo(fileId: string): Promise<Vorlix_FileInfo | undefined> {
    return (await askForFiles(this.signIn, { func: Func.kGetFileInfo, file_id: fileId })).file;
  }

  /** Those of the entries that lie in the space and are closed to the member, who may list the folder. */
  async findClosed(spaceId: string, folderId: string, fileIds: readonly string[]): Promise<readonly string[]> {
    // What the member seems to know and may not see any more is told of with the list.
    const { self_files: told } = await this.askForDir(spaceId, folderId, 0, fileIds);
    return told.filter((record) => record.space_id === spaceId && isClosed.holds(record)).map(({ file_id }) => file_id);
  }

  private async readDir(spaceId: string, folderId: string, fetchType: string, refetch: boolean): Promise<void> {
    const timer = new TimingLogger(`Page-fetchFiles type[${fetchType}]`);
    const { files } = this.tables;
    const isTop = folderId === spaceId;
    const listed = await this.getListedPlace(spaceId, folderId);
    if (!listed) this.log.warn(`fail to find parentFileItem, it's a inner dir, spaceId = ${spaceId} fatherId = ${folderId}`);
    const firstSeq = listed?.dirReqSequence ?? 0;
    const deletedFolders: FileItem[] = [];
    const readFrom = (seq: number): Promise<number> =>
      readPages(seq, {
        ask: async (sent) => this.askForDir(spaceId, folderId, sent, await files.listFileRemoteIdByParentId(folderId)),
        save: async (page) => {
          deletedFolders.push(...(await this.saveListed([...page.files, ...page.self_files], spaceId)));
        },
        isLast: (page, sent) => page.seq === sent && page.files.length === 0,
        timer,
      });
    let seq = await readFrom(firstSeq);
    if (refetch && firstSeq > 0) seq = await readFrom(0);
    await this.settleDeleted(deletedFolders, spaceId);
    if (isTop) await this.noteListed(spaceId, { dirReqSequence: seq });
    else {
      const folder = await files.getFileItemByRemoteFileId(folderId);
      if (folder) await files.fastUpdateDirRequestSeq(Object.assign(folder, { dirReqSequence: seq }));
    }
    const costedTime = timer.dumpToLog();
    const fileCount = (await this.getRoom(spaceId)).roomFileCount();
    const kind = seq === 0 ? "fullUpdate" : "incrementalUpdate";
    lumiq.onEvent(`flielist_fetch_dir_${kind}`, { costedTime, spaceId, fileCount });
  }

  /** A folder that is gone can't be asked what has become of its files: the list that it stood in tells. */
  private async listAbove(spaceId: string, folderId: string): Promise<void> {
    const gone = new Set<string>();
    for (let id = folderId; id !== spaceId;) {
      gone.add(id);
      const parentId = (await this.tables.files.getEverExistFileItemByRemoteFileId(id))?.father_id ?? spaceId;
      id = gone.has(parentId) ? spaceId : parentId;
      try {
        return await this.readDir(spaceId, id, "normal", false);
      } catch (error) {
        if (!isGone(error)) return this.log.warn("the folder above can't be listed either", id, error);
      }
    }
  }

  /** The member may have lost the space meanwhile: then no search is to find what a list has brought of it. */
  private async saveListed(...[records, spaceId, isRolledUp]: Parameters<FileListRequest["save"]>): Promise<readonly FileItem[]> {
    const deletedFolders = await this.save(records, spaceId, isRolledUp);
    if (!(await this.tables.rooms.getRoomByRoomId(spaceId))) await this.tables.files.deleteByRoomId(spaceId);
    return deletedFolders;
  }

  private async save(records: readonly Vorlix_FileInfo[], spaceId: string, isRolledUp = true): Promise<readonly FileItem[]> {
    return records.length > 0 ? this.saver.saveUpdateFileInfoListInQueue(records, spaceId, isRolledUp) : [];
  }

  /**
   * What still lies below a deleted folder, because it has something on the disk and was in no list: the server knows whether it went
   * with the folder or lies elsewhere now.
   */
  private async settleDeleted(folders: readonly FileItem[], spaceId: string): Promise<void> {
    const left = new Map<string, FileItem>();
    const deleters = new Map<string, string>();
    for (const folder of folders)
      for (const row of await this.tables.files.getAllChildrenUnderCertainFolder(folder)) {
        left.set(row.file_id, row);
        deleters.set(row.file_id, folder.recycle_del_vid);
      }
    left.delete(""); // uploads find out by themselves
    await this.askFor([...left.values()], spaceId, { deleters });
    await this.tables.files.forgetDeleted(folders);
  }

  /**
   * Each by itself. With `mayBeRefused` those stay as they are of which the server says nothing. `deleters` tells who has deleted what is
   * gone, as far as that is known.
   */
  private async askFor(
    rows: readonly FileItem[],
    spaceId: string,
    { mayBeRefused = false, deleters = new Map<string, string>() },
  ): Promise<void> {
    const gone: FileItem[] = [];
    const ask = async (row: FileItem): Promise<Vorlix_FileInfo | undefined> => {
      try {
        return await this.fetchFileInfo(row.file_id);
      } catch (error) {
        if (isGone(error)) gone.push(row);
        else if (!mayBeRefused || !isRefusal(error)) throw error;
        return undefined;
      }
    };
    const records: Vorlix_FileInfo[] = [];
    for (const part of inChunks(rows, requestsAtOnce))
      records.push(...(await Promise.all(part.map(ask))).filter((record) => record !== undefined));
    // Of these nobody knows yet whether somebody has deleted them, or they are only closed to the member.
    const untold = gone.map(({ file_id }) => file_id).filter((id) => !deleters.has(id));
    const closed = untold.length > 0 ? await this.findClosed(spaceId, spaceId, untold) : [];
    const deleterOf = (id: string): string => deleters.get(id) ?? (closed.includes(id) ? "" : this.signIn.identity.vid);
    records.push(...gone.map((row) => deletedRecord(row, deleterOf(row.file_id))));
    await this.save(records, spaceId);
  }

  private async noteListed(spaceId: string, seq: Partial<Pick<RoomItem, "fetchSeq" | "dirReqSequence">>): Promise<RoomItem> {
    const isEmptyRoom = Object.values(seq)[0] === 0;
    const room = Object.assign(await this.getRoom(spaceId), { ...seq, isEmptyRoom, hasFetched: true });
    await this.tables.rooms.updateSeqIdAndEmptyFlag(room);
    return room;
  }

  /** What keeps how far the folder was listed. */
  private async getListedPlace(spaceId: string, folderId: string): Promise<RoomItem | FileItem | null> {
    return folderId === spaceId ? this.getRoom(spaceId) : this.tables.files.getFileItemByRemoteFileId(folderId);
  }

  private async getDirSeq(spaceId: string, folderId: string): Promise<number> {
    return (await this.getListedPlace(spaceId, folderId))?.dirReqSequence ?? 0;
  }

  private async getRoom(spaceId: string): Promise<RoomItem> {
    const room = await this.tables.rooms.getRoomByRoomId(spaceId);
    if (!room) throw new Error(`there is no space ${spaceId}`);
    return room;
  }

  private async askForDir(
    spaceId: string,
    folderId: string,
    seq: number,
    knownIds: readonly string[],
  ): Promise<Vorlix_NewFileMgrRsp> {
    const list = { func: Func.kGetFileListWithDir, space_id: spaceId, father_id: folderId, seq, limit: dirPageLimit };
    return askForFiles(this.signIn, { ...list, incremental: await encodeKnownIds(knownIds) });
  }
}
