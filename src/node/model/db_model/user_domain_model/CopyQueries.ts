import { relative, sep } from "node:path";
import type { Params, Row as StoredRow, SQLiteHelper } from "@quorvane/nm-db";
import { TransformState, TransformSubState, VersionState } from "@/common/constants/fileItem";
import { inChunks } from "@/common/utils/inChunks";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import type { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import {
  hasArrived,
  hasTransfer,
  isClosed,
  isDeleted,
  isFileRow,
  isGoingUp,
  isKept,
  isMisplaced,
  isNewFile,
  isNumbered,
  isShown,
  wasSent,
} from "@/node/model/db_model/user_domain_model/fileRules";
import { copyColumns, packingText, type KnownCopy, type PackedCopies } from "@/node/model/db_model/user_domain_model/knownCopy";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { idsPerStatement, inList, TableController } from "@/node/model/db_model/user_domain_model/TableController";
import { fileTable } from "@/node/model/db_model/user_domain_model/tables";

const { kEntryDir, kEntryFile } = Vldiskfilecomm_EntryType;
const { DownloadFail, Idle, UploadCancel, UploadFail, UploadPause } = TransformSubState;

type DiskPlace = { readonly spaceId: string; readonly diskPath: string };

const hasCopy = `space_id=? and diskPath<>'' and file_type=${kEntryFile} and ${isShown}`;
const isChosen = `space_id=? and ${isKept} and ${isShown} and file_type=${kEntryDir}`;

/** One text for 100,000 copies takes twice the time: it is copied again and again while it grows. */
const copiesPerText = 2_000;

export const idsOf = (rows: readonly StoredRow[]): string[] => rows.map(({ file_id }) => String(file_id));

/** What is asked of table `File` by places on the disk, and about the copies there. */
export class CopyQueries extends TableController<FileItem> {
  constructor(
    store: () => Promise<SQLiteHelper>,
    protected readonly member: Member,
  ) {
    super(store, fileTable);
  }

  async getFileByLocalPath(path: string): Promise<FileItem | null> {
    const { driveRoot } = this.member;
    if (driveRoot === "") return null;
    const [corpName = "", roomName = "", ...names] = relative(driveRoot, path).split(sep);
    if (corpName === ".." || names.length === 0) return null;
    return this.getFileItemByCorpNameAndRoomNameAndReletivePath(corpName, roomName, names.join(sep));
  }

  getFileItemByCorpNameAndRoomNameAndReletivePath(
    corpName: string,
    roomName: string,
    relativePath: string,
  ): Promise<FileItem | null> {
    const condition = `relativePath=? and corpName=? and indexedDriveRoomName=? and ${isShown}`;
    return this.findOne(condition, [relativePath, corpName, roomName]);
  }

  private readonly findByDiskPath = this.askedTogether(async (places: readonly DiskPlace[]) => {
    const found: FileItem[] = [];
    for (const spaceId of new Set(places.map((place) => place.spaceId))) {
      const paths = places.filter((place) => place.spaceId === spaceId).map(({ diskPath }) => diskPath);
      const condition = `space_id=? and diskPath<>'' and diskPath ${inList}`;
      found.push(...(await this.find(condition, [spaceId, JSON.stringify(paths)])));
    }
    const keys = places.map(({ spaceId, diskPath }) => spaceId + sep + diskPath);
    return this.handOut(found, (row) => row.space_id + sep + row.diskPath, keys);
  });

  /** Whose copy lies there, below the space's folder. */
  getFileItemByDiskPath(spaceId: string, diskPath: string): Promise<FileItem | null> {
    return this.findByDiskPath({ spaceId, diskPath });
  }

  /** The rows that belong to one of these places, below the folder of any space. */
  async getOwnersOfRelativePaths(
    paths: readonly string[],
  ): Promise<ReadonlyArray<{ readonly space_id: string; readonly relativePath: string; readonly local_id: number }>> {
    const found: StoredRow[] = [];
    for (const part of inChunks(paths, idsPerStatement)) {
      const condition = `relativePath ${inList} and ${isShown} and file_id<>''`;
      found.push(...(await this.findFields(["space_id", "relativePath", "local_id"], condition, [JSON.stringify(part)])));
    }
    return found as never;
  }

  /** What the places of entries in these folders begin with. Folders that have no place themselves are left out. */
  async getChains(folderIds: readonly string[]): Promise<ReadonlyMap<string, Pick<FileItem, "relativePath" | "relativeIds">>> {
    const columns = ["file_id", "relativePath", "relativeIds"];
    const found: StoredRow[] = [];
    for (const part of inChunks(folderIds, idsPerStatement)) {
      const condition = `file_id ${inList} and file_id<>'' and relativePath<>'' and ${isShown}`;
      found.push(...(await this.findFields(columns, condition, [JSON.stringify(part)])));
    }
    return new Map((found as never as FileItem[]).map((folder) => [folder.file_id, folder]));
  }

  /** Files and folders whose copy has to follow the server to another place. What is deleted there goes from where it is. */
  getMisplacedFileItems(spaceId: string): Promise<FileItem[]> {
    return this.find(`space_id=? and ${isMisplaced} and not ${isDeleted}`, [spaceId]);
  }

  /** The spaces that have such entries. */
  async getMisplacedSpaces(): Promise<readonly string[]> {
    const store = await this.getSqliteHelper();
    const found = await store.query(`select distinct space_id from File where ${isMisplaced} and not ${isDeleted}`, []);
    return found.map(({ space_id }) => String(space_id));
  }

  /** Those with a number in their name on this machine that the server does not know. */
  getNumberedFileItems(spaceId: string): Promise<FileItem[]> {
    return this.find(`space_id=? and ${isNumbered}`, [spaceId]);
  }

  /** Those whose places have names in them that Windows might not take, and some more. */
  getFileItemsWithOddNames(): Promise<FileItem[]> {
    const hasOddSign = `relativePath glob '*[:?"<>|*\\]*' or relativePath glob '*[. ]'`;
    const isDevice = "name glob '[cCpPaAnNlL][oOrRuUpP][nNxXlLmMtT]*'";
    return this.find(`corpId=? and ${isShown} and (${hasOddSign} or ${isDevice})`, [this.member.corpId]);
  }

  /** What is closed to the member and belongs to one of these places. */
  async getClosedAt(paths: readonly string[]): Promise<FileItem[]> {
    const places = new Set(paths.map((path) => relative(this.member.driveRoot, path)));
    const inSpaces = Array.from(places, (place) => place.split(sep).slice(2).join(sep));
    const found = await this.findIn("relativePath", inSpaces, isClosed.toString());
    return found.filter(({ drivePath }) => places.has(drivePath));
  }

  /** Files and folders of a space that are on this machine. With `folder`, a path below the space's own, only those right in it. */
  async packCopies(spaceId: string, folder?: string): Promise<readonly PackedCopies[]> {
    const store = await this.getSqliteHelper();
    const start = folder ? folder + sep : "";
    const end = folder ? folder + String.fromCharCode(sep.charCodeAt(0) + 1) : "\u{10FFFF}";
    const isRightIn = folder === undefined ? "true" : "instr(substr(diskPath, length(?) + 1), ?)=0";
    const condition = `space_id=? and diskPath<>'' and diskPath>? and diskPath<? and ${isRightIn}`;
    const sql = packingText(`where ${condition} order by diskPath limit ${copiesPerText}`);
    const parts: PackedCopies[] = [];
    for (let last = start, count = copiesPerText; count === copiesPerText;) {
      const params = [spaceId, last, end, ...(folder === undefined ? [] : [start, sep])];
      const part = (await store.queryOne(sql, params)) as PackedCopies & { last: string; count: number };
      ({ last, count } = part);
      if (count > 0) parts.push(part);
    }
    return parts;
  }

  /** All of a space, or those that lie in the given places below its folder. */
  async getKnownCopies(spaceId: string, diskPaths?: readonly string[]): Promise<KnownCopy[]> {
    if (!diskPaths) return (await this.findFields(copyColumns, "space_id=? and diskPath<>''", [spaceId])) as never;
    const found: StoredRow[] = [];
    for (const part of inChunks(diskPaths, idsPerStatement)) {
      const condition = `space_id=? and diskPath<>'' and diskPath ${inList}`;
      for (const row of await this.findFields(copyColumns, condition, [spaceId, JSON.stringify(part)])) found.push(row);
    }
    return found as never;
  }

  /** By their `statIno`, wherever in the space their copies were. */
  async findCopiesByIdentity(spaceId: string, identities: readonly string[]): Promise<KnownCopy[]> {
    const found: StoredRow[] = [];
    for (const part of inChunks(identities, idsPerStatement)) {
      const condition = `diskPath<>'' and statIno ${inList} and +space_id=?`;
      for (const row of await this.findFields(copyColumns, condition, [JSON.stringify(part), spaceId])) found.push(row);
    }
    return found as never;
  }

  /**
   * Files below a folder of this machine that are on their way up, or should be: their upload has failed or was stopped. A row that brings
   * the server's newer version down may still name the file that it once sent.
   */
  getUploadsFrom(folder: string): Promise<FileItem[]> {
    const range = [folder + sep, folder + String.fromCharCode(sep.charCodeAt(0) + 1)];
    const condition = `+corpId=? and transformState=${TransformState.Uploading} and uploadFilePath<>'' and uploadFilePath>? and uploadFilePath<? and ${isShown}`;
    return this.find(condition, [this.member.corpId, ...range]);
  }

  /** What has gone up from here, by the ids under which the contents are stored, as long as the ends of the uploads are not noted. */
  getUploadsByStoreId(storeIds: readonly string[]): Promise<FileItem[]> {
    return this.findIn("uploadFileId", storeIds, "uploadFileId<>'' and isSaveAs=0");
  }

  /** The server has them, and nobody has noted here that they are done. */
  getArrivedUploads(): Promise<FileItem[]> {
    const condition = `corpId=? and ${hasTransfer} and transformSubState=${UploadFail} and ${hasArrived}`;
    return this.find(condition, [this.member.corpId]);
  }

  /**
   * Whether a new file is on its way up from there, or about to be; also when the server has it, or may have it, until it is noted as the
   * copy here.
   */
  readonly isBeingSent = this.askedTogether(async (paths: readonly string[]) => {
    const hasEnded = [UploadPause, UploadFail, UploadCancel].join();
    const mayHaveArrived = `transformSubState=${UploadFail} and ${wasSent}`;
    const isNew = `${isNewFile} and (transformSubState not in (${hasEnded}) or ${mayHaveArrived})`;
    // A colleague's version may have come down beside what was sent, before anybody has noted that both are one file.
    const isElsewhere = "(diskPath='' or substr(uploadFilePath, -length(diskPath))<>diskPath)";
    const isArriving = `${isElsewhere} and ${isGoingUp}`;
    const condition = `uploadFilePath ${inList} and uploadFilePath<>'' and (${isNew} or ${isArriving})`;
    const sent = await this.findFields(["uploadFilePath"], condition, [JSON.stringify(paths)]);
    return paths.map((path) => sent.some(({ uploadFilePath }) => uploadFilePath === path));
  });

  /** Entries that the server has deleted and that still have something on the disk, what is in a folder before it. */
  getDeletedCopies(spaceId: string): Promise<FileItem[]> {
    return this.find(`space_id=? and ${isDeleted} and (diskPath<>'' or statIno<>'') order by length(relativeIds) desc`, [
      spaceId,
    ]);
  }

  /** Files kept here whose newer version on the server has still to come. */
  getOutOfDateFiles(spaceId: string): Promise<FileItem[]> {
    const isOutOfDate = `versionState=${VersionState.Synced_OutOfDate}`;
    return this.find(`space_id=? and ${isOutOfDate} and ${isShown} and ${isFileRow}`, [spaceId]);
  }

  /** Edits of the member's that are not on the server, while it has another version than the one that they began with. */
  getOvertakenEdits(spaceId: string): Promise<FileItem[]> {
    const isEdit = `versionState=${VersionState.Synced_LocalChanged} and file_type=${kEntryFile} and +diskPath<>''`;
    return this.find(`space_id=? and ${isEdit} and ${isShown} and store_id<>baseStoreId`, [spaceId]);
  }

  /** Files that the member keeps here and that have not come: their transfer failed, or nobody had begun it when the program ended. */
  getMissingKeptFiles(spaceId: string): Promise<FileItem[]> {
    const condition = `space_id=? and ${isKept} and ${isShown} and file_type=${kEntryFile}`;
    const isUntried = `transformSubState=${Idle} and versionState=${VersionState.Not_Synced_Download} and store_id<>''`;
    return this.find(`${condition} and (transformSubState=${DownloadFail} or ${isUntried})`, [spaceId]);
  }

  /** Files in kept folders that were sent from here, and got a newer version before anybody could note what was sent as the copy. */
  getOvertakenUploads(spaceId: string): Promise<FileItem[]> {
    const isOvertaken = `transformSubState=${UploadFail} and diskPath='' and uploadFileId<>'' and uploadFileId<>store_id`;
    const isInKept = `+father_id in (select file_id from File where ${isChosen})`;
    const condition = `+space_id=? and ${isShown} and file_type=${kEntryFile} and ${isOvertaken} and ${isInKept}`;
    return this.find(condition, [spaceId, spaceId]);
  }

  /** Whether files of the space are kept on this machine, or are to be. */
  async hasKeptFiles(spaceId: string): Promise<boolean> {
    return (await this.findWhether([hasCopy, isChosen], [spaceId, spaceId])).includes(true);
  }

  /** The folders that hold these files, or are to hold some. */
  async getKeptFolderIds(spaceId: string): Promise<string[]> {
    const holders = await this.findFields(["father_id"], `${hasCopy} group by father_id`, [spaceId]);
    const chosen = await this.findFields(["file_id"], isChosen, [spaceId]);
    return [...new Set([...holders.map(({ father_id }) => String(father_id)), ...idsOf(chosen)])];
  }

  getFileItemByStatIno(statIno: string): Promise<FileItem | null> {
    return this.findOne("diskPath<>'' and statIno=?", [statIno]);
  }

  protected async findWhether(conditions: readonly string[], params: Params): Promise<boolean[]> {
    const store = await this.getSqliteHelper();
    const answers = conditions.map((condition, n) => `exists(select 1 from File where ${condition}) as answer${n}`);
    return Object.values((await store.queryOne(`select ${answers.join(", ")}`, params)) ?? {}).map(Boolean);
  }
}
