/*
 * Answers the pages' requests for the contents of folders. Most go through `list`, which has
 * `refresh` bring the store up to date unless the call is local, and then reads the rows from the
 * store, not from the server's answer. So a failed request still gives the stored rows, with `ret`
 * telling the reason. `refresh` picks between fetching one folder and the whole space and lets
 * calls for the same key share a fetch. Beside that there are reads of the store alone, and a few
 * requests for single files or the recycle bin.
 */
import { FILELIST_SORTTYPE as SortType } from "@/common/constants/fileItem";
import type { ServiceOf } from "@/common/contract/calls";
import type { FolderListing, FolderRows } from "@/common/contract/fileListFetcher";
import { ErrorCode } from "@/common/error/errorMsgConfig";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { Vorlix_NewFileMgrFunc } from "@/common/wire/files";
import { DriveResult } from "@/common/wire/results";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem, type ListedFile } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { ListPart } from "@/node/model/db_model/user_domain_model/FileItemQueries";
import { disk, Vorlix_NewFileMgrReq } from "@/node/model/logic_model/disk";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import { toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import type { FileInfoSaver } from "@/node/service/filelist/FileInfoSaver";
import type { FileListRequest } from "@/node/service/filelist/FileListRequest";
import type { FileLocalManager } from "@/node/service/filelist/FileLocalManager";
import type { FilePlaces } from "@/node/service/filelist/FilePlaces";
import type { FolderPreload } from "@/node/service/filelist/FolderPreload";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import { dirKey, type SharedFetches } from "@/node/service/filelist/SharedFetches";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { SignIn } from "@/node/service/login/SignIn";
import type { HttpError } from "@/node/service/rest/HttpError";

type FileListFetcherParts = {
  readonly signIn: SignIn;
  readonly request: FileListRequest;
  readonly saver: FileInfoSaver;
  readonly builder: FileItemBuilder;
  readonly local: FileLocalManager;
  readonly fetches: SharedFetches;
  readonly fileEvents: Pick<FileEvents, "emit">;
  readonly preload: FolderPreload;
  readonly places: Pick<FilePlaces, "getAllParentSegments">;
};

/** A part of one folder. Pages name all that by its place in the call. */
type Wanted = {
  readonly spaceId: string;
  readonly folderId: string;
  readonly isLocal: boolean;
  readonly sortType?: number;
  readonly isAscending?: boolean;
  readonly part?: ListPart;
  /**
   * Says whether a member is waiting. True joins a fetch that is already under way, false begins a
   * new one because something is known to have changed. Left out, it counts as true in `list`.
   */
  readonly isActiveFetchList?: boolean;
};

/**
 * Sort types arrive as plain numbers, so they are checked against this list before a query is
 * built. An unknown one gives an empty result.
 */
const sortTypes: readonly number[] = Object.values(SortType);

/** The most that the server's list of the recycle bin may have. */
const mostInTrash = 100_000;

/** Folders for the pages: at once as they are stored, and a moment later as the server has them. */
export class FileListFetcher implements ServiceOf<"FileListFetcher"> {
  private readonly log = new Logger("node/service/FileListFetcher");
  private readonly tables: UserTables;

  constructor(private readonly parts: FileListFetcherParts) {
    this.tables = parts.signIn.tables;
  }

  listFileInDirByOrderType(
    spaceId: string,
    folderId: string,
    isLocal: boolean,
    offset?: number,
    pageSize?: number,
    sortType?: number,
    isAscending?: boolean,
    onlyFolders = false,
    isActiveFetchList?: boolean,
  ): Promise<FolderListing | undefined> {
    // Without `onlyFolders` the key `only` is left out altogether, since spreading false adds
    // nothing. Files and folders then come together.
    const part: ListPart = { offset, pageSize, ...(onlyFolders && { only: "folders" }) };
    return this.list({ spaceId, folderId, isLocal, sortType, isAscending, part, isActiveFetchList });
  }

  /** Brings the stored list up to date though no window waits for it. Answers 0, or why it may be an old one. */
  listForDrive({ spaceId, folderId }: { readonly spaceId: string; readonly folderId: string }): Promise<number> {
    // False renews the fetch: whoever calls this wants the state from now on, not that of a
    // request begun earlier.
    return this.refresh(spaceId, folderId, false);
  }

  listFileInDirByOrderTypeInLocalDB(
    spaceId: string,
    folderId: string,
    offset?: number,
    pageSize?: number,
    sortType?: number,
    isAscending?: boolean,
  ): Promise<FolderListing | undefined> {
    // Being local, this answers `ret` 0 whatever the age of the rows. `isWhole` is what tells
    // whether the folder was ever listed completely.
    return this.list({ spaceId, folderId, isLocal: true, sortType, isAscending, part: { offset, pageSize } });
  }

  listFileForPopUpSelection(
    spaceId: string,
    folderId: string,
    isLocal: boolean,
    offset?: number,
    pageSize?: number,
    sortType?: number,
    isAscending?: boolean,
  ): Promise<FolderListing | undefined> {
    // Sets neither a filter nor `isActiveFetchList`, so files and folders both come, and a request
    // under way for the same key is shared.
    return this.list({ spaceId, folderId, isLocal, sortType, isAscending, part: { offset, pageSize } });
  }

  async listFileInDirByOrderTypeAfterFileChange(
    spaceId: string,
    folderId: string,
    isLocal: boolean,
    sortType?: number,
    isAscending?: boolean,
    loadedSize = 0,
    fileId = "",
    isActiveFetchList?: boolean,
  ): Promise<FolderRows | undefined> {
    // Passes no part, so that the whole folder is read. The place of the file can't be known from
    // a single page.
    const listing = await this.list({ spaceId, folderId, isLocal, sortType, isAscending, isActiveFetchList });
    if (!listing) return undefined;
    const targetIndex = fileId === "" ? -1 : listing.fileList.findIndex(({ file_id }) => file_id === fileId);
    // The page keeps at least as many rows as it had, and more if the file lies further down. With
    // 50 loaded and the file at index 79 it gets 80 rows; with the file at index 10, or not found
    // (-1), it stays at 50.
    const newPageSize = Math.max(loadedSize, targetIndex + 1);
    this.log.info(`listFileInDirByOrderTypeAfterFileChange targetIndex = ${targetIndex} newPageSize = ${newPageSize}`);
    return { roomId: spaceId, dirId: folderId, fileList: listing.fileList.slice(0, newPageSize) };
  }

  async listFileInDirByOrderTypeAndFilterType(
    spaceId: string,
    folderId: string,
    offset = 0,
    pageSize = 0,
    sortType: number = SortType.NAME,
    isAscending = true,
    onlyFiles = true,
  ): Promise<FolderRows | undefined> {
    // Both ids are needed, though the rows are looked up by the folder alone; the id of the space
    // goes back to the page in the answer. The server isn't asked here.
    if (!spaceId || !folderId) {
      this.log.warn("ui process listFileInDirByOrderTypeAndFilterType pass illegal fatherid spaceId");
      return undefined;
    }
    const part: ListPart = { offset, pageSize, ...(onlyFiles && { only: "files" }) };
    return { roomId: spaceId, dirId: folderId, fileList: await this.listRows(folderId, sortType, isAscending, part) };
  }

  listFileRemoteIdByParentIdAndCondition(
    folderId: string,
    sortType: number = SortType.NAME,
    isAscending = true,
  ): Promise<readonly string[]> {
    if (!sortTypes.includes(sortType)) return Promise.resolve([]);
    return this.tables.files.listFileRemoteIdByParentIdAndCondition(folderId, sortType, isAscending);
  }

  async listFilesInDir(
    _corpId: string,
    spaceId: string,
    folderId: string,
    isLocal = false,
    _unused = true,
    offset = 0,
    pageSize = 0,
    isActiveFetchList = true,
  ): Promise<(FolderRows & { readonly totalCount?: number }) | undefined> {
    // A call that isn't local brings the store up to date and answers undefined, whether or not
    // that worked. The rows have to be read with a second, local call.
    if (!isLocal) {
      await this.refresh(spaceId, folderId, isActiveFetchList);
      return undefined;
    }
    const { files } = this.tables;
    const listing = { roomId: spaceId, dirId: folderId, recentFileList: [] };
    // A page size of 0 or less means the whole folder, and then no total is given, as the length
    // of the list says it.
    if (pageSize <= 0) return { ...listing, fileList: await files.listFileByParentId(folderId) };
    const fileList = await files.listFileByParentIdAndPageOffset(spaceId, folderId, offset, pageSize);
    if (offset > 0) return { ...listing, fileList };
    // The total is counted for the first page alone. Later pages leave `totalCount` out, so the
    // caller has to keep the one it got at offset 0.
    return { ...listing, fileList, totalCount: await files.getCountOfFilesByDirId(spaceId, folderId) };
  }

  async hasListedAll(): Promise<boolean> {
    const isComplete = (await this.parts.request.findUnlisted()) === undefined;
    // Asking has an effect: as long as something is unlisted, it sets the listing ahead going
    // again. Polling this therefore moves the work on.
    if (!isComplete) this.parts.preload.goOn();
    return isComplete;
  }

  async checkFilesRemovedInDir(fileIds: readonly string[], folderIds: OneOrMore<string>): Promise<readonly string[]> {
    const removed = new Set(toList(folderIds));
    const rows = new Map((await this.tables.files.getFileItemByRemoteFileIds(fileIds)).map((row) => [row.file_id, row]));
    // A file counts as removed when one of the folders above it, at any depth, is among those
    // given, or when it has no row any more, which is what `?? true` stands for. Whole ids are
    // compared, so a folder "ab" says nothing about files below "abc". The order of `fileIds` is
    // kept.
    return fileIds.filter((id) => rows.get(id)?.allParentIds.some((folderId) => removed.has(folderId)) ?? true);
  }

  /**
   * Comes straight from the server and is not saved into the rows. It fails when no recycle bin is
   * stored for the corp, since its space id is needed for the request.
   */
  async getTrashList(): Promise<readonly Vorlix_FileInfo[]> {
    const { corpId, rest, identity } = this.parts.signIn;
    const trash = await this.tables.rooms.getTrashRoom(corpId);
    if (!trash) throw new Error(`FileListFetcher:getTrashFileList, corpId is: ${corpId}, but trashRoomItem == null`);
    const func = Vorlix_NewFileMgrFunc.kGetFileListWithSpace;
    const request = new Vorlix_NewFileMgrReq({ func, ...identity, space_id: trash.space_id, limit: mostInTrash });
    const { files } = await disk.newfilemgr(rest, request);
    for (const file of files) file.encry_key = ""; // no page needs it
    return files;
  }

  async updateFileInfoFromServer(fileId: string): Promise<FileItem | null> {
    const record = await this.parts.request.fetchFileInfo(fileId);
    // The record is saved in the turn of the space that the server names, so that it can't cross a
    // list being saved there. The row is read again afterwards because the saver leaves out a
    // record older than what is stored; the answer is then the newer row.
    if (record) await this.parts.saver.saveUpdateFileInfoListInQueue([record], record.space_id);
    return this.tables.files.getFileItemByRemoteFileId(fileId);
  }

  /**
   * Builds a row for the caller without storing it. If the server has no record, an empty FileItem
   * comes back and not null, so callers have to look at its fields.
   */
  async fetchFileInfoFromServer(fileId: string): Promise<FileItem> {
    const record = await this.parts.request.fetchFileInfo(fileId);
    const row = new FileItem();
    if (!record) return row;
    row.fillValueFromMemoryModel(record);
    await this.parts.builder.fillRedundantFields(row, record.space_id, record);
    return row;
  }

  private async list({
    spaceId,
    folderId,
    isLocal,
    sortType = SortType.NAME,
    isAscending = true,
    part = {},
    isActiveFetchList = true,
  }: Wanted): Promise<FolderListing | undefined> {
    if (!spaceId || !folderId) {
      this.log.warn("ui process pass illegal fatherid spaceId");
      return undefined;
    }
    const startedAt = performance.now();
    // Has to be finished before the reads below, else they would show the folder as it was before
    // the request. A refusal by the server comes back as a code, so the reads still take place.
    const ret = isLocal ? 0 : await this.refresh(spaceId, folderId, isActiveFetchList);
    const [fileList, parentSegments, room] = await Promise.all([
      this.listRows(folderId, sortType, isAscending, part),
      this.parts.places.getAllParentSegments(folderId),
      this.tables.rooms.getRoomByRoomId(spaceId),
    ]);
    // The time covers the request as well as the reads from the store, which is why local and
    // remote calls are reported under names of their own.
    lumiq.onEvent(isLocal ? "flielist_fetch_local" : "flielist_fetch_remote", {
      costedTime: performance.now() - startedAt,
      spaceId,
      fileCount: fileList.length,
    });
    const pageRequest = room?.pageRequest ?? false;
    // False for a space that isn't stored, and for a folder whose list was never completed even if
    // some of its rows are there.
    const isWhole = room !== null && (await this.wasListed(room, folderId));
    return { roomId: spaceId, dirId: folderId, pageRequest, isWhole, fileList, recentFileList: [], parentSegments, ret };
  }

  private async listRows(folderId: string, sortType: number, isAscending: boolean, part: ListPart): Promise<ListedFile[]> {
    if (!sortTypes.includes(sortType)) return [];
    return this.parts.local.listFileByParentIdOrderByMutipleCondition(folderId, sortType, isAscending, part);
  }

  /**
   * Whether the rows of a folder can be taken for all of it. Listed as a whole, or at its top, a
   * space goes by its own mark. A deeper folder of a space listed folder by folder, with
   * `fetchSeq` 0, goes by the mark in its own row, and without a row it counts as not listed.
   */
  private async wasListed(room: RoomItem, folderId: string): Promise<boolean> {
    // Before it was found big, the space was listed as a whole.
    if (!room.pageRequest || room.fetchSeq > 0 || folderId === room.space_id) return room.hasFetched;
    return (await this.tables.files.getFileItemByRemoteFileId(folderId))?.hasFetched() ?? false;
  }

  /** Answers 0, or why the stored list may be an old one. */
  private async refresh(spaceId: string, folderId: string, isActiveFetchList: boolean): Promise<number> {
    const { request, fetches, fileEvents, preload } = this.parts;
    const room = await this.tables.rooms.getRoomByRoomId(spaceId);
    if (!room) {
      this.log.warn(`fail to find roomItem ${spaceId}`);
      return DriveResult.noSuchSpace;
    }
    // Settled once, because the kind of fetch and the key it is shared under have to agree: with
    // one key for the space, two folders would share the fetch of just one of them.
    const isByFolder = await request.isListedByFolder(room);
    try {
      // Handed over as a function, so that no request goes out when the call merely joins one
      // under way.
      const fetch = () =>
        isByFolder
          ? request.fetchDir(spaceId, folderId, "normalFetch")
          : request.fetchSpace(spaceId, folderId, false, isActiveFetchList);
      // Without a member who waits, somebody has heard of a change.
      await fetches[isActiveFetchList ? "join" : "renew"](isByFolder ? dirKey(spaceId, folderId) : spaceId, fetch);
      // A list of the whole space succeeds even if this folder is gone, so its row is looked up
      // afterwards. The top has no need of that, and a fetch by folder has asked for the folder
      // itself.
      const isThere = folderId === spaceId || isByFolder || (await this.tables.files.getFileItemByRemoteFileId(folderId));
      return isThere ? 0 : DriveResult.noSuchFile;
    } catch (error) {
      this.log.error("listFilesInDir fetchDir or fetchSpace error ", error);
      // An error that didn't come from the server has no `ret`. The general code takes its place,
      // since undefined or 0 would hide the failure from the caller.
      return (error as HttpError).ret || ErrorCode.ServiceError;
    } finally {
      // Done after a failure too, so FOLDER_LISTED means that an attempt is over and not that the
      // rows are new. A space without a stored room has returned before and gives no event.
      preload.noteListing();
      fileEvents.emit("FOLDER_LISTED", room, folderId);
    }
  }
}
