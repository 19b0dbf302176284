import type { Row as StoredRow, SQLiteHelper } from "@quorvane/nm-db";
import { FILELIST_SORTTYPE, SyncFlag, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import { CopyQueries, idsOf } from "@/node/model/db_model/user_domain_model/CopyQueries";
import { FileItem, type FileColumn, type ListedFile } from "@/node/model/db_model/user_domain_model/FileItem";
import {
  hasTransfer,
  isClosed,
  isFileRow,
  isGoingUp,
  isInTransfer,
  isKept,
  isRestricted,
  isLive,
  isNeverListed,
  isNewFile,
  isOutOfStep,
  isShown,
  isStarred,
  isUnsent,
} from "@/node/model/db_model/user_domain_model/fileRules";
import type { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { idsPerStatement, inList, toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { fileTable } from "@/node/model/db_model/user_domain_model/tables";

const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;
const { DownloadFail, Idle, UploadFail } = TransformSubState;

/** Pages get half of the columns, and long folders come twice as fast without the others. */
const listedColumns = [...Object.keys(new FileItem().toJSON()), "newSortedFilename"].filter((name) =>
  fileTable.columns.includes(name),
);

// SQLite does not look for an index on "+space_id", which would be the longer way wherever another one applies.

/** What tells whether the server still has an entry as it is here. */
const comparedColumns = [
  "local_id",
  "file_id",
  "space_id",
  "father_id",
  "name",
  "file_type",
  "store_id",
  "creater_vid",
  "ctime",
  "seq_id",
  "dirReqSequence",
  "diskPath",
  "baseStoreId",
  "versionState",
];

/** One step of the way to a folder, as pages show it. */
type PathSegment = { readonly topId: string; readonly name: string; readonly folderid: string };

/** Which part of an ordered list is wanted. A `pageSize` of 0 is all of it. */
export type ListPart = { readonly offset?: number; readonly pageSize?: number; readonly only?: "folders" | "files" };

/** What lies anywhere below a folder. */
type Subtree = {
  readonly isOutOfStepBelow: boolean;
  readonly isInTransferBelow: boolean;
  readonly isUnlistedBelow: boolean;
  /** New files should be there that have not got to the server. */
  readonly isUnsentBelow: boolean;
};

const isUploading = `${isLive} and ${isFileRow} and ${isInTransfer} and ${isGoingUp}`;
const shallowestFirst = "order by length(relativeIds)";
/** Folders first, and the same order at each call, so that pages of a list fit together. */
const plainOrder = "order by file_type, name, local_id";

/** Download addresses that the server refused. */
const GET_URL_FAIL = -50005;

/** The orders of the file list. Sizes are decimal texts, so the shorter one is the smaller. */
const orders: ReadonlyMap<number, (dir: "asc" | "desc") => string> = new Map([
  [FILELIST_SORTTYPE.NAME, (dir) => `file_type=${kEntryDir} desc, newSortedFilename ${dir}, mtime desc`],
  [FILELIST_SORTTYPE.SIZE, (dir) => `file_type=${kEntryDir} ${opposite[dir]}, length(size) ${dir}, size ${dir}, name ${dir}`],
  [FILELIST_SORTTYPE.MTIME, (dir) => `mtime ${dir}`],
  [FILELIST_SORTTYPE.UPDATER, (dir) => `update_name ${dir}, name ${dir}`],
  [FILELIST_SORTTYPE.OPENTIME, (dir) => `open_time ${dir}, name ${dir}`],
  [FILELIST_SORTTYPE.CREATETIME, (dir) => `ctime ${dir}`],
]);

function inOrder(sortType: number, isAscending: boolean): string {
  const order = orders.get(sortType);
  if (!order) throw new Error(`the file list has no order ${sortType}`);
  return `order by ${order(isAscending ? "asc" : "desc")}`;
}

const opposite = { asc: "desc", desc: "asc" } as const;

/** The end of the range of `relativeIds` that holds an entry and all below it. */
const generateRelativeRange = (relativeIds: string): string => (relativeIds === "" ? "" : relativeIds + afterSeparator);

const afterSeparator = String.fromCharCode(FileItem.RelativeIdSep.charCodeAt(0) + 1);

export const inSubtree = "relativeIds>=? and relativeIds<?";
/** What was to go there has no rows yet, and its upload has ended. */
const lacksPaths = `file_id in (select path.value->>'fatherId' from BegunUpload, json_each(unsent) as path where isRunning=0)`;
const isFileBelow = `${inSubtree} and ${isLive} and ${isFileRow}`;

/**
 * The range of an entry and all below it; an empty one for entries without a subtree of their own. A placeholder without an id
 * has the same chain as every other in its folder, and so have two save-as copies of one file.
 */
export const subtreeOf = ({
  file_id,
  isSaveAs,
  relativeIds,
}: Pick<FileItem, "file_id" | "isSaveAs" | "relativeIds">): [string, string] =>
  file_id === "" || isSaveAs === 1 ? ["", ""] : [relativeIds, generateRelativeRange(relativeIds)];

/** Everything that is asked of table `File`. */
export class FileItemQueries extends CopyQueries {
  protected readonly log = new Logger("node/model/FileItemQueries");

  constructor(
    store: () => Promise<SQLiteHelper>,
    member: Member,
    protected readonly rooms: RoomItemController,
  ) {
    super(store, member);
  }

  // By id

  private readonly findById = this.askedTogether(async (ids: readonly number[]) =>
    this.handOut(await this.findIn("local_id", ids), (row) => row.local_id!, ids),
  );

  private readonly findByFileId = this.askedTogether(async (ids: readonly string[]) =>
    this.handOut(await this.findIn("file_id", ids, `file_id<>'' and ${isShown}`), (row) => row.file_id, ids),
  );

  getFileItemById(localId: number): Promise<FileItem | null>;
  getFileItemById(localIds: readonly number[]): Promise<FileItem[]>;
  getFileItemById(ids: OneOrMore<number>): Promise<FileItem | null | FileItem[]> {
    return typeof ids === "number" ? this.findById(ids) : this.getFileItemByLocalIds(ids);
  }

  getFileItemByLocalIds(localIds: readonly number[]): Promise<FileItem[]> {
    return this.findIn("local_id", localIds);
  }

  /** Which of the keys still have a row. */
  async findStoredIds(localIds: readonly number[]): Promise<ReadonlySet<number | undefined>> {
    const found = await this.findFields(["local_id"], `local_id ${inList}`, [JSON.stringify(localIds)]);
    return new Set(found.map(({ local_id }) => Number(local_id)));
  }

  /** As they are by now; those that are gone as they were. In their order. */
  async readAgain(rows: readonly FileItem[]): Promise<FileItem[]> {
    const found = await this.getFileItemByLocalIds(rows.map(({ local_id = 0 }) => local_id));
    const present = new Map(found.map((row) => [row.local_id, row]));
    return rows.map((row) => present.get(row.local_id) ?? row);
  }

  /** Save-as copies have the id of the row they were copied from, which is the one wanted. */
  getFileItemByRemoteFileIds(fileIds: readonly string[]): Promise<FileItem[]> {
    return this.findIn(
      "file_id",
      fileIds.filter((id) => id !== ""),
      "isSaveAs=0",
    );
  }

  /** The same in their order. What is not known is left out, and what is closed to the member. */
  async getFilesInOrder(fileIds: readonly string[]): Promise<FileItem[]> {
    const known = (await this.getFileItemByRemoteFileIds(fileIds)).filter((row) => !isClosed.holds(row));
    const rows = new Map(known.map((row) => [row.file_id, row]));
    return fileIds.flatMap((id) => rows.get(id) ?? []);
  }

  getFileItemByRemoteFileId(fileId: string): Promise<FileItem | null> {
    return this.findByFileId(fileId);
  }

  /** Also a row that is deleted on the server. */
  getEverExistFileItemByRemoteFileId(fileId: string): Promise<FileItem | null> {
    return this.findOne("file_id=? and file_id<>'' and isSaveAs=0 order by file_status", [fileId]);
  }

  /** Those of the ids that no row has, not even one of a deleted entry. */
  async findNeverKnown(fileIds: readonly string[]): Promise<readonly string[]> {
    const unknown = new Set(fileIds);
    for (const ids of inChunks([...unknown], idsPerStatement))
      for (const { file_id } of await this.findFields(["file_id"], `file_id ${inList}`, [JSON.stringify(ids)]))
        unknown.delete(String(file_id));
    return [...unknown];
  }

  async getFileFieldsByRemoteFileId(columns: readonly FileColumn[], fileId: string): Promise<StoredRow | null> {
    return (await this.findFields(columns, `file_id=? and file_id<>'' and ${isShown} limit 1`, [fileId]))[0] ?? null;
  }

  /** Those of the rows that are folders. */
  getFoldersByLocalIds(localIds: readonly number[]): Promise<FileItem[]> {
    return this.findIn("local_id", localIds, `file_type=${kEntryDir}`);
  }

  getDirCountByFileItemIds(localIds: readonly number[]): Promise<number> {
    return this.countIn("local_id", localIds, `file_type=${kEntryDir}`);
  }

  getDirCountByFileItemRemoteIds(fileIds: readonly string[]): Promise<number> {
    return this.countIn("file_id", fileIds, `file_type=${kEntryDir} and isSaveAs=0`);
  }

  // The children of a folder

  listFileByParentId(parentId: string): Promise<FileItem[]> {
    return this.find(`father_id=? and ${isShown} ${plainOrder}`, [parentId]);
  }

  /** Whether there is or was anything that not everybody may have who sees its folder, or the member has ever been asked about it. */
  async hasRestricted(): Promise<boolean> {
    const store = await this.getSqliteHelper();
    const sql = `select exists(select 1 from File where ${isRestricted}) or exists(select 1 from LeftPlace)
      or exists(select 1 from DisclosureAnswer) as answer`;
    return Boolean((await store.queryOne(sql, []))?.["answer"]);
  }

  /** Those of the rows that are so. */
  async findRestricted(localIds: readonly number[]): Promise<ReadonlySet<number>> {
    const found = await this.findFields(["local_id"], `local_id ${inList} and ${isRestricted}`, [JSON.stringify(localIds)]);
    return new Set(found.map(({ local_id }) => Number(local_id)));
  }

  /** Such files right in the folder. */
  listRestricted(folderId: string): Promise<FileItem[]> {
    return this.find(`father_id=? and ${isRestricted} and file_type=${kEntryFile}`, [folderId]);
  }

  listFoldersByParentId(parentId: string): Promise<FileItem[]> {
    return this.find(`father_id=? and ${isShown} and file_type=${kEntryDir}`, [parentId]);
  }

  /** The keys of files below a folder that have no copy here, and no transfer yet. */
  async getUntriedDownloads(folder: FileItem): Promise<number[]> {
    const isUntried = `versionState=${VersionState.Not_Synced_Download} and transformSubState=${Idle} and syncFlag<>${SyncFlag.NotSync}`;
    const condition = `${inSubtree} and ${isShown} and file_type=${kEntryFile} and store_id<>'' and ${isUntried}`;
    return (await this.findFields(["local_id"], condition, subtreeOf(folder))).map(({ local_id }) => Number(local_id));
  }

  listCopiesByParentId(parentId: string): Promise<FileItem[]> {
    return this.find(`father_id=? and ${isShown} and file_type=${kEntryFile} and diskPath<>''`, [parentId]);
  }

  /** Folders that the member keeps on this machine and that lack something, without those below another one. */
  async getIncompleteKeptFolders(spaceId: string): Promise<FileItem[]> {
    const condition = `space_id=? and ${isKept} and ${isShown} and file_type=${kEntryDir} and versionState<>? ${shallowestFirst}`;
    const folders = await this.find(condition, [spaceId, VersionState.Synced_UpToDate]);
    const ids = new Set(folders.map(({ file_id }) => file_id));
    return folders.filter(({ allParentIds }) => !allParentIds.slice(0, -1).some((id) => ids.has(id)));
  }

  listFileByParentIdAndPageOffset(spaceId: string, parentId: string, offset: number, pageSize: number): Promise<FileItem[]> {
    const condition = `father_id=? and +space_id=? and ${isShown} ${plainOrder} limit ? offset ?`;
    return this.find(condition, [parentId, spaceId, pageSize, offset]);
  }

  /** Equal entries come in the order of the store, so that pages of a list fit together. */
  async listFileByParentIdInOrder(
    parentId: string,
    sortType: number,
    isAscending: boolean,
    { offset = 0, pageSize = 0, only }: ListPart = {},
  ): Promise<ListedFile[]> {
    const kind = only ? ` and file_type=${only === "files" ? kEntryFile : kEntryDir}` : "";
    const order = `${inOrder(sortType, isAscending)}, local_id`;
    const condition = `father_id=? and ${isShown}${kind} ${order}`;
    if (pageSize <= 0) return this.findPartly(listedColumns, condition, [parentId]);
    // The page is found in the index; only its own rows are read.
    return this.findPartly(
      listedColumns,
      `local_id in (select local_id from File where ${condition} limit ? offset ?) ${order}`,
      [parentId, pageSize, Math.max(offset, 0)],
    );
  }

  getCountOfFilesByDirId(spaceId: string, parentId: string): Promise<number> {
    return this.count(`father_id=? and +space_id=? and ${isShown}`, [parentId, spaceId]);
  }

  /** Those of the folders that have children here. */
  async findHolders(folderIds: readonly string[]): Promise<ReadonlySet<string>> {
    const found = new Set<string>();
    for (const part of inChunks(folderIds, idsPerStatement)) {
      const rows = await this.findFields(["father_id"], `father_id ${inList} group by father_id`, [JSON.stringify(part)]);
      for (const { father_id } of rows) found.add(String(father_id));
    }
    return found;
  }

  async listFileRemoteIdBySpaceId(spaceId: string): Promise<string[]> {
    return idsOf(await this.findFields(["file_id"], `space_id=? and ${isShown} and file_id<>''`, [spaceId]));
  }

  /** Also of children that are deleted on the server: it is told what is known here. */
  async listFileRemoteIdByParentId(parentId: string): Promise<string[]> {
    return idsOf(await this.findFields(["file_id"], "father_id=? and file_id<>''", [parentId]));
  }

  async listFileRemoteIdByParentIdAndCondition(parentId: string, sortType: number, isAscending: boolean): Promise<string[]> {
    const startedAt = performance.now();
    const condition = `father_id=? and ${isShown} ${inOrder(sortType, isAscending)}`;
    const ids = idsOf(await this.findFields(["file_id"], condition, [parentId]));
    const usedMs = Math.round(performance.now() - startedAt);
    this.log.info(`listFileRemoteIdByParentIdAndCondition, ${ids.length} entries in order ${sortType}, ${usedMs} ms`);
    return ids;
  }

  listFileFieldsByParentId(columns: readonly FileColumn[], parentId: string): Promise<StoredRow[]>;
  listFileFieldsByParentId(columns: null | undefined, parentId: string): Promise<FileItem[]>;
  async listFileFieldsByParentId(
    columns: readonly FileColumn[] | null | undefined,
    parentId: string,
  ): Promise<StoredRow[] | FileItem[]> {
    if (!columns || columns.length === 0) return this.listFileByParentId(parentId);
    return this.findFields(columns, `father_id=? and ${isShown} ${plainOrder}`, [parentId]);
  }

  /** The same of many folders at once; those without children are left out. */
  async listFileFieldsByParentIds<Column extends FileColumn>(
    columns: readonly Column[],
    parentIds: readonly string[],
  ): Promise<ReadonlyMap<string, Array<Pick<FileItem, Column | "father_id">>>> {
    const lists = new Map<string, Array<Pick<FileItem, Column | "father_id">>>();
    for (const ids of inChunks(parentIds, idsPerStatement)) {
      const condition = `father_id ${inList} and ${isShown} ${plainOrder}`;
      const rows = await this.findFields([...new Set(["father_id", ...columns])], condition, [JSON.stringify(ids)]);
      for (const row of rows as unknown as Array<Pick<FileItem, Column | "father_id">>) {
        const list = lists.get(row.father_id);
        if (list) list.push(row);
        else lists.set(row.father_id, [row]);
      }
    }
    return lists;
  }

  /** Those of the paths that are being uploaded into the folder already. */
  async hasRepeatedUploadingFile(paths: readonly string[], spaceId: string, parentId: string): Promise<string[]> {
    const condition = `father_id=? and +space_id=? and ${isLive} and ${isNewFile} and transformSubState<>?`;
    const uploading = await this.findFields(["uploadFilePath"], condition, [parentId, spaceId, UploadFail]);
    const taken = new Set(uploading.map(({ uploadFilePath }) => uploadFilePath));
    return paths.filter((path) => taken.has(path));
  }

  async getAllUploadFailFileItemsByFolderId(parentId: string): Promise<FileItem[]> {
    const failed = await this.find(`father_id=? and ${isLive} and ${isFileRow} and transformSubState=?`, [parentId, UploadFail]);
    this.log.info("getAllUploadFailFileItemsByFolderId ", failed.length);
    return failed;
  }

  async getAllDownloadFailFileItemsByFolderId(parentId: string): Promise<FileItem[]> {
    const condition = `father_id=? and ${isLive} and file_type=${kEntryFile} and transformSubState=?`;
    const failed = await this.find(condition, [parentId, DownloadFail]);
    this.log.info("getAllDownloadFailFileItemsByFolderId ", failed.length);
    return failed;
  }

  // The subtree of a folder

  getAllChildrenUnderCertainFolder(folder: FileItem): Promise<FileItem[]> {
    return this.find(`${inSubtree} and ${isShown}`, subtreeOf(folder));
  }

  /** With the folder itself. */
  getFoldersOfSubtree(folder: FileItem): Promise<FileItem[]> {
    return this.find(`${inSubtree} and ${isShown} and file_type=${kEntryDir}`, subtreeOf(folder));
  }

  getCountOfChildrenUnderCertainFolder(folder: FileItem): Promise<number> {
    return this.count(`${inSubtree} and ${isShown}`, subtreeOf(folder));
  }

  getCountOfNotUpToDateFilesUnderCertainFolder(folder: FileItem): Promise<number> {
    return this.count(`${inSubtree} and ${isOutOfStep}`, subtreeOf(folder));
  }

  getCountOfNeverListChildDirUnderCertainFolder(folder: FileItem): Promise<number> {
    return this.count(`${inSubtree} and ${isNeverListed} and isSaveAs=0`, subtreeOf(folder));
  }

  getCountOfSyncingFilesUnderCertainFolder(folder: FileItem): Promise<number> {
    return this.count(`${inSubtree} and ${isLive} and ${isFileRow} and ${isInTransfer}`, subtreeOf(folder));
  }

  getAllUploadingFileItemsByFolderId(folder: FileItem): Promise<FileItem[]> {
    return this.find(`${inSubtree} and ${isUploading}`, subtreeOf(folder));
  }

  /** New files on their way up into a folder or one below it, also those that have been stopped or have failed. */
  getNewFilesInside(folder: FileItem): Promise<FileItem[]> {
    return this.find(`${inSubtree} and ${isLive} and ${isNewFile}`, subtreeOf(folder));
  }

  getUnFetchDirInsideCertainFolder(relativeIds: string, limit: number): Promise<FileItem[]> {
    const range = [relativeIds, generateRelativeRange(relativeIds)];
    return this.find(`${inSubtree} and ${isNeverListed} and isSaveAs=0 ${shallowestFirst} limit ?`, [...range, limit]);
  }

  /** Whether a copy of anything below the folder is still noted, also of what is deleted on the server. */
  async hasCopiesInside(folder: FileItem): Promise<boolean> {
    const condition = `${inSubtree} and local_id<>? and isSaveAs=0 and diskPath<>''`;
    return (await this.findWhether([condition], [...subtreeOf(folder), folder.local_id!])).includes(true);
  }

  protected async hasFilesInside(folder: FileItem): Promise<boolean> {
    return (await this.findWhether([isFileBelow], subtreeOf(folder))).includes(true);
  }

  async getFilesInsideCertainFolderRecursively(folder: FileItem): Promise<FileItem[]> {
    if (folder.isDirectory()) return this.find(isFileBelow, subtreeOf(folder));
    this.log.error("You must pass a fileItem of directory type");
    return [];
  }

  /** Some columns of the same files: whole rows of thousands take seconds. */
  async getFieldsOfFilesInside<Column extends FileColumn>(
    columns: readonly Column[],
    folder: FileItem,
  ): Promise<Array<Pick<FileItem, Column>>> {
    return (await this.findFields(columns, isFileBelow, subtreeOf(folder))) as never;
  }

  /** With online documents; without folders, and without what is still on its way up. */
  async getFieldsOfEntriesInside<Column extends FileColumn>(
    columns: readonly Column[],
    folder: FileItem,
  ): Promise<Array<Pick<FileItem, Column>>> {
    const condition = `${inSubtree} and ${isShown} and file_type<>${kEntryDir} and file_id<>''`;
    return (await this.findFields(columns, condition, subtreeOf(folder))) as never;
  }

  getUnDownloadFilesInsideCertainFolderRecursively(folder: FileItem): Promise<FileItem[]> {
    const condition = `${inSubtree} and ${isLive} and file_type=${kEntryFile} and versionState<>? ${shallowestFirst}`;
    return this.find(condition, [...subtreeOf(folder), VersionState.Synced_UpToDate]);
  }

  // What marks depend on. Each answer stops at the first entry, which a count could not.

  async describeSubtree(folder: FileItem): Promise<Subtree> {
    const range = subtreeOf(folder);
    const isBelow = [
      isOutOfStep,
      `${isLive} and ${isFileRow} and ${isInTransfer}`,
      `${isNeverListed} and isSaveAs=0`,
      `${isLive} and ${isUnsent}`,
    ].map((condition) => `${inSubtree} and ${condition}`);
    const params = [...range, ...range, ...range, ...range, ...range];
    const [isOutOfStepBelow, isInTransferBelow, isUnlistedBelow, ...isUnsentThere] = await this.findWhether(
      [...isBelow, `${lacksPaths} and +relativeIds>=? and +relativeIds<?`],
      params,
    );
    return { isOutOfStepBelow, isInTransferBelow, isUnlistedBelow, isUnsentBelow: isUnsentThere.includes(true) } as Subtree;
  }

  /** Folders whose marks don't fit what lies below them: the places where that lies. Of one space, or of all. */
  async getWronglyMarkedFolders(spaceId?: string): Promise<Array<Pick<FileItem, "father_id" | "space_id" | "corpId">>> {
    const below = "relativeIds>=folder.relativeIds and relativeIds<folder.relativeIds || ?";
    const isOutOfStepBelow = `exists(select 1 from File where ${below} and ${isOutOfStep})`;
    const isUnlistedBelow = `exists(select 1 from File where ${below} and ${isNeverListed} and isSaveAs=0)`;
    const isUnsentBelow = `(exists(select 1 from File where ${below} and ${isLive} and ${isUnsent})
      or exists(select 1 from File where ${lacksPaths} and +relativeIds>=folder.relativeIds and +relativeIds<folder.relativeIds || ?))`;
    // An empty folder has no state of its own: it keeps the mark that the member knows.
    const hasFiles = `exists(select 1 from File where ${below} and file_type<>${kEntryDir} and ${isShown})`;
    const sql = `select folder.file_id as father_id, folder.space_id, folder.corpId
      from File as folder left join Room on Room.space_id=folder.space_id
      where ${spaceId === undefined ? "" : "folder.space_id=? and "}folder.file_type=${kEntryDir} and folder.file_status=1 and folder.isSaveAs=0 and folder.relativeIds<>''
      and (folder.transformSubState<>${Idle} or (folder.transmitErrorCode<>0)<>${isUnsentBelow}
        or (folder.versionState=${VersionState.Synced_UpToDate}) = (${isOutOfStepBelow} or (Room.pageRequest=1 and ${isUnlistedBelow}))
          and (folder.versionState=${VersionState.Synced_UpToDate} or ${hasFiles}))`;
    const params = [...(spaceId === undefined ? [] : [spaceId]), ...Array<string>(5).fill(afterSeparator)];
    return (await (await this.getSqliteHelper()).query(sql, params)) as Array<
      StoredRow & Pick<FileItem, "father_id" | "space_id" | "corpId">
    >;
  }

  async isSpaceOutOfStep(spaceId: string): Promise<boolean> {
    return (await this.findWhether([`space_id=? and ${isOutOfStep}`], [spaceId]))[0] ?? false;
  }

  /** The given folders and all above them, each once. Ids of spaces among them give nothing. */
  async getAllParentToRoomRoot(folderIds: readonly string[]): Promise<FileItem[]> {
    const found = new Map<unknown, FileItem>();
    const known = folderIds.filter((id) => id !== ""); // new files have no id until they are on the server
    for (const ids of inChunks(known, idsPerStatement)) {
      const chain = `with recursive chain(local_id, father_id) as (
        select local_id, father_id from File where file_id ${inList} and ${isShown}
        union select File.local_id, File.father_id from chain join File on file_id=chain.father_id where ${isShown}
      ) select local_id from chain`;
      for (const folder of await this.find(`local_id in (${chain})`, [JSON.stringify(ids)])) found.set(folder.local_id, folder);
    }
    return [...found.values()];
  }

  // A space, a company, the whole store

  listFileItemBySpaceId(spaceId: string): Promise<FileItem[]> {
    return this.find("space_id=?", [spaceId]);
  }

  /**
   * The last `count` entries that the server has changed, as far as its lists of the space have told; the earliest of these changes first.
   * Lists over all spaces bring entries that have no place yet.
   */
  async getLastChanged(spaceId: string, count: number): Promise<FileItem[]> {
    const condition = `space_id=? and ${isShown} and relativePath<>'' and seq_id<>'' order by cast(seq_id as integer) desc limit ?`;
    return (await this.findPartly(comparedColumns, condition, [spaceId, count])).reverse();
  }

  /** All entries of a space, with the columns that are compared. */
  getComparedColumns(spaceId: string): Promise<FileItem[]> {
    return this.findPartly(comparedColumns, `space_id=? and ${isShown} and file_id<>''`, [spaceId]);
  }

  async getAllUploadingFileItemsByRoomId(spaceId: string): Promise<FileItem[]> {
    const uploading = await this.find(`+space_id=? and ${isUploading}`, [spaceId]);
    this.log.info(
      "getAllUploadingFileItemsByRoomId ",
      spaceId,
      uploading.map(({ local_id }) => local_id),
    );
    return uploading;
  }

  async hasRunningTransfer(): Promise<boolean> {
    return (await this.findFields(["local_id"], `${isInTransfer} limit 1`, [])).length > 0;
  }

  /** Folders whose children the server has not listed yet, shallowest first. */
  getNeedPreLoadDirsByRoomId(spaceId: string, limit: number): Promise<FileItem[]> {
    return this.find(`+space_id=? and ${isNeverListed} and isSaveAs=0 ${shallowestFirst} limit ?`, [spaceId, limit]);
  }

  /** Every upload notes its size, and the row keeps it. */
  async hasUploadedFile(spaceId: string): Promise<boolean> {
    return (await this.findFields(["local_id"], `space_id=? and ${isLive} and uploadSize<>'' limit 1`, [spaceId])).length > 0;
  }

  listStarFiles(corpId: string, sortType: number, isAscending: boolean): Promise<FileItem[]> {
    return this.find(`corpId=? and ${isStarred} and ${isShown} ${inOrder(sortType, isAscending)}`, [corpId]);
  }

  /** Failed and finished transfers too: the list of transfers shows them after a restart, which leaves none running. */
  getSyncingFileItems(corpId: string): Promise<FileItem[]> {
    return this.find(`corpId=? and ${hasTransfer}`, [corpId]);
  }

  /** Files on their way up or down, as far as their rows know. */
  getTransfersUnderWay(): Promise<FileItem[]> {
    return this.find(`+corpId=? and ${isFileRow} and ${isInTransfer}`, [this.member.corpId]);
  }

  getAll50005FailFileItems(): Promise<FileItem[]> {
    return this.find(`transformSubState=${DownloadFail} and transmitErrorCode=${GET_URL_FAIL}`);
  }

  getEmptyCorpNameCount(): Promise<number> {
    return this.count("corpName=''", []);
  }

  /** The way to a folder, its space first. Null while a folder above it is not known. */
  async getAllParentSegments(id: string): Promise<PathSegment[] | null> {
    const above = new Map((await this.getAllParentToRoomRoot([id])).map((folder) => [folder.file_id, folder]));
    const spaceId = above.get(id)?.space_id ?? id;
    const segments: PathSegment[] = [];
    let next = id;
    // Each is taken once: two folders that changed places may lie in each other until the rest of a list has come.
    for (let folder = above.get(next); folder; folder = above.get(next)) {
      segments.unshift({ topId: spaceId, name: folder.name, folderid: next });
      above.delete(next);
      next = folder.father_id;
    }
    if (next !== spaceId) return null;
    const room = await this.rooms.getRoomByRoomId(spaceId);
    return room ? [{ topId: spaceId, name: room.name, folderid: spaceId }, ...segments] : segments;
  }

  /** The entries that place online documents in the drive: one list for one document, a record of lists for several. */
  getDocPathListByDocId(docId: string): Promise<FileItem[]>;
  getDocPathListByDocId(docIds: readonly string[]): Promise<Record<string, FileItem[]>>;
  async getDocPathListByDocId(given: OneOrMore<string>): Promise<FileItem[] | Record<string, FileItem[]>> {
    const lists = new Map<string, FileItem[]>(toList(given).map((id) => [id, []]));
    const { corpId } = this.member;
    try {
      const trashRoom = await this.rooms.getTrashRoom(corpId);
      if (trashRoom) await this.collectDocPaths(lists, corpId, trashRoom.space_id);
      else this.log.error(`FileItemController:getDocPathListByDocId, corpId is: ${corpId}, but trashRoomItem == null`);
    } catch (error) {
      this.log.error(`FileItemController:getDocPathListByDocId, corpId is: ${corpId}, error`, error);
    }
    return typeof given === "string" ? (lists.get(given) ?? []) : Object.fromEntries(lists);
  }

  private async collectDocPaths(lists: ReadonlyMap<string, FileItem[]>, corpId: string, trashId: string): Promise<void> {
    for (const ids of inChunks([...lists.keys()], idsPerStatement)) {
      const condition = `doc_id ${inList} and doc_id<>'' and space_id<>? and corpId=? and ${isLive}`;
      this.log.info("getDocPathListByDocId sql ", condition);
      for (const item of await this.find(condition, [JSON.stringify(ids), trashId, corpId])) {
        if (!item.space_id.startsWith("d.")) lists.get(item.doc_id)?.push(item);
      }
    }
  }
}
