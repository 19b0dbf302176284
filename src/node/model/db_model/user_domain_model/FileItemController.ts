import { sep } from "node:path";
import type { Params, SQLiteHelper } from "@quorvane/nm-db";
import { VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_EntryType } from "@/common/wire/files";
import {
  baseColumns,
  FileItemRemoteFields,
  type PlainColumn,
  type FileItem,
} from "@/node/model/db_model/user_domain_model/FileItem";
import { exchangeCopies } from "@/node/model/db_model/user_domain_model/exchangeCopies";
import { FileItemQueries, inSubtree, subtreeOf } from "@/node/model/db_model/user_domain_model/FileItemQueries";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { RoomItemController } from "@/node/model/db_model/user_domain_model/RoomItemController";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import { changeAt, type Change } from "@/node/model/db_model/user_domain_model/StateRollUp";
import { inList, toList, type OneOrMore } from "@/node/model/db_model/user_domain_model/TableController";
import { isClosed, isShown } from "@/node/model/db_model/user_domain_model/fileRules";
import { encodeFileName } from "@/common/node/encodeFileName";
import { StringUtils } from "@/node/lib/StringUtils";

export type Stored = Pick<FileItem, "local_id">;

/** The only way to the files of the store. Whoever writes states has them rolled up to folders, space and company, but for a few. */
export class FileItemController extends FileItemQueries {
  constructor(
    store: () => Promise<SQLiteHelper>,
    member: Member,
    rooms: RoomItemController,
    /** Hears that states are stored. What is above the rows is marked anew when they are rolled up. */
    readonly onWritten: (store: SQLiteHelper, changes: readonly Change[], isRolledUp: boolean) => void,
  ) {
    super(store, member, rooms);
  }

  /** Hears that something else is known of copies on this machine. */
  whenCopiesChange?: () => void;

  private rollUp(store: SQLiteHelper, changes: readonly Change[]): void {
    this.onWritten(store, changes, true);
  }

  /** Adds or replaces whole rows. `reason` names the caller in the log. */
  async save(rows: OneOrMore<FileItem>, reason: string, isRolledUp = true): Promise<void> {
    this.log.debug("save", reason, toList(rows).length);
    const store = await this.insert(rows);
    if (isRolledUp) this.rollUp(store, toList(rows));
  }

  // States

  /** Alone: where a transfer stands may have changed since the rows were read. */
  async updateVersionState(rows: OneOrMore<FileItem>, isRolledUp = false): Promise<void> {
    for (const { name, versionState } of toList(rows)) this.log.debug("updateVersionState", name, versionState);
    const store = await this.updateRows(toList(rows), () => ["versionState"]);
    this.onWritten(store, toList(rows), isRolledUp);
  }

  /** After many rows of the space have got their place without being rolled up. */
  async rollUpSpace(spaceId: string): Promise<void> {
    const folders = await this.getWronglyMarkedFolders(spaceId);
    this.rollUp(await this.getSqliteHelper(), [{ space_id: spaceId, corpId: this.member.corpId }, ...folders].map(changeAt));
  }

  /** What these folders lack has changed, and no row of a file tells of it. */
  async markFolders(places: ReadonlyArray<Pick<FileItem, "father_id" | "space_id">>): Promise<void> {
    if (places.length === 0) return;
    const { corpId } = this.member;
    const changes = new Map(places.map((place) => [place.father_id, changeAt({ ...place, corpId })]));
    this.rollUp(await this.getSqliteHelper(), [...changes.values()]);
  }

  async updateFileSyncFlag(folder: FileItem, flag: number): Promise<void> {
    this.log.info(`updateFileSyncFlag: start, father=${folder.relativePath}, flag=${flag}`);
    const condition = "local_id=? or (relativeIds>=? and relativeIds<?)";
    await this.update({ syncFlag: flag }, condition, [folder.local_id, ...subtreeOf(folder)]);
  }

  /** What has been added below these folders takes over the member's choice for them. */
  async passOnSyncFlag(folderIds: Iterable<string>): Promise<void> {
    const chosen = await this.findIn("file_id", [...folderIds], `${isShown} and syncFlag<>0`);
    for (const { file_id, syncFlag } of chosen) {
      this.log.info(`fillSyncFlag: father=${file_id}, flag=${syncFlag}`);
      const below = `with recursive folder(file_id) as (
        select ? union select File.file_id from folder join File on father_id=folder.file_id where file_type=1 and syncFlag=0 and ${isShown}
      ) select local_id from folder cross join File on father_id=folder.file_id where syncFlag=0 and ${isShown}`; // else it reads all files
      await this.update({ syncFlag }, `local_id in (${below})`, [file_id]);
    }
  }

  // Some columns of given rows

  /** Where a transfer stands can't be among them: that is for the transfers to say. */
  async updateColumns(rows: OneOrMore<Partial<FileItem> & Stored>, columns: readonly PlainColumn[]): Promise<void> {
    await this.updateRows(toList(rows), () => columns);
    if (columns.includes("diskPath")) this.whenCopiesChange?.();
  }

  /** Only by their path do the folders above find the rows, so their marks are due now. */
  async fastUpdateRelativePathAndRelativeIdsAndStatIno(rows: OneOrMore<FileItem>): Promise<void> {
    const list = toList(rows);
    this.rollUp(await this.updateRows(list, () => ["relativePath", "relativeIds", "statIno"]), list);
  }

  /** The same without the copy's identity, which may have changed since the rows were read. */
  async updatePlaces(rows: OneOrMore<FileItem>): Promise<void> {
    this.rollUp(await this.updateRows(toList(rows), () => ["relativePath", "relativeIds"]), toList(rows));
  }

  fastUpdateFileInfo(rows: OneOrMore<FileItem>): Promise<void> {
    return this.updateColumns(rows, [...placeColumns, ...FileItemRemoteFields.getAllFields()]);
  }

  /** The server counts the changes of the space from a lower number again. */
  forgetSequences(spaceId: string): Promise<void> {
    return this.update({ seq_id: "", dirReqSequence: 0 }, "space_id=?", [spaceId]);
  }

  /** All that is known of the copies on this machine. */
  fastUpdateStatIno(rows: OneOrMore<FileItem>): Promise<void> {
    return this.updateColumns(rows, baseColumns);
  }

  /** The copy here is given up, and the server's version is still to come. Both at once: a file without a copy must not count as whole. */
  async awaitVersion(row: FileItem): Promise<void> {
    row.forgetCopy();
    row.versionState = VersionState.Synced_OutOfDate;
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      await this.fastUpdateStatIno(row);
      await this.updateVersionState(row);
    });
  }

  /** The drive folder with the mark `to` has taken the place of `from`. */
  async exchangeCopies(corpId: string, from: string, to: string): Promise<void> {
    const store = await this.getSqliteHelper();
    await exchangeCopies(store, { corpId, from, to });
    const spaces = await this.findFields(["space_id"], "corpId=? group by space_id", [corpId]);
    for (const { space_id } of spaces) await this.rollUpSpace(String(space_id));
  }

  /** Of the state in which that drive folder was left. */
  async getDriveCount(corpId: string, driveMark: string): Promise<number> {
    const store = await this.getSqliteHelper();
    const sql = "select baseSize from AwayCopy where file_id=? and driveMark=?";
    return Number((await store.query(sql, [corpId, driveMark]))[0]?.["baseSize"] ?? 0);
  }

  /** There are copies of the rows' versions now. Where the server has a newer one already, they are out of date. */
  async noteCopies(rows: readonly FileItem[]): Promise<void> {
    if (rows.length === 0) return;
    const { Synced_OutOfDate, Synced_UpToDate } = VersionState;
    const store = await this.getSqliteHelper();
    const state = `case when store_id=? then ${Synced_UpToDate} else ${Synced_OutOfDate} end`;
    const sql = `update File set versionState=${state} where local_id=?`;
    await store.runForEach(
      sql,
      rows.map(({ store_id, local_id }) => [store_id, local_id]),
    );
    const ids = JSON.stringify(rows.map(({ local_id }) => local_id));
    const stored = await this.findFields(["local_id", "versionState"], `local_id ${inList}`, [ids]);
    const states = new Map(stored.map(({ local_id, versionState }) => [local_id, Number(versionState)]));
    for (const row of rows) row.versionState = states.get(row.local_id!) ?? row.versionState;
    this.rollUp(store, rows);
  }

  /** A copy lies elsewhere in its space, and a folder has taken along what is in it. */
  async moveDiskPath({ local_id, space_id, diskPath }: FileItem, to: string): Promise<void> {
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      if (diskPath !== "") {
        await this.copyLeftPlaces(store, space_id, diskPath + sep, to + sep);
        await this.movePaths(store, "diskPath", space_id, diskPath + sep, to + sep);
      }
      await this.update({ diskPath: to }, "local_id=?", [local_id]);
    });
    this.whenCopiesChange?.();
  }

  /** Notes how far folders have been listed. From now on they count as listed. */
  async fastUpdateDirRequestSeq(rows: OneOrMore<FileItem>): Promise<void> {
    const listedFirst = toList(rows).filter((folder) => !folder.hasFetched());
    for (const folder of toList(rows)) folder.listChildEver = 1;
    await this.updateColumns(rows, ["dirReqSequence", "listChildEver"]);
    // Where a file is missing, no mark was waiting for this.
    for (const folder of listedFirst) if (!(await this.describeSubtree(folder)).isOutOfStepBelow) await this.markFrom(folder);
  }

  /** From this folder upwards. Those without a file keep the mark that the member knows. */
  private async markFrom(folder: FileItem): Promise<void> {
    const places = await this.getAllParentToRoomRoot([folder.file_id]);
    places.sort((one, other) => other.relativeIds.length - one.relativeIds.length);
    for (const place of places)
      if (await this.hasFilesInside(place)) return this.markFolders([{ father_id: place.file_id, space_id: place.space_id }]);
  }

  updateImageResolution(fileId: string, resolution: string): Promise<void> {
    return this.update({ imageResolution: resolution }, "file_id=? and file_id<>''", [fileId]);
  }

  /** For children that were stored before there were sort keys. */
  async updateSortedFilenameByDirId(parentId: string): Promise<void> {
    const children = await this.find("father_id=? and newSortedFilename=''", [parentId]);
    for (const child of children) child.newSortedFilename = StringUtils.encodeAlphanumeric(child.name);
    await this.updateColumns(children, ["newSortedFilename"]);
  }

  updateCorpName(corpId: string, corpName: string): Promise<void> {
    return this.update({ corpName }, "corpId=?", [corpId]);
  }

  /** What the rows of a space repeat of it. */
  updateRoomNames({ space_id, roomName, indexedDriveRoomName }: RoomItem): Promise<void> {
    return this.update({ roomName, indexedDriveRoomName }, "space_id=?", [space_id]);
  }

  /** The member's right in the space has changed, and with it those to what lies there. */
  forgetRights(spaceId: string): Promise<void> {
    return this.update({ role_info_raw_json: "" }, "space_id=? and role_info_raw_json<>''", [spaceId]);
  }

  /** Has every folder listed from the start again. */
  updateReqSequence(): Promise<void> {
    return this.update({ dirReqSequence: 0 }, "dirReqSequence<>0", []);
  }

  /** Takes over a new name, with the paths of everything below a folder. `localName` is the one on this machine's disk. */
  async renameFileOrFolder(
    fileId: string,
    { name, mtime }: Pick<FileItem, "name" | "mtime">,
    localName = encodeFileName(name),
  ): Promise<void> {
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      const item = await this.getFileItemByRemoteFileId(fileId);
      if (!item) return this.log.warn("renameFileOrFolder, no row of file", fileId);
      const { local_id, space_id, relativePath: oldPath } = item;
      const parentPath = oldPath.slice(0, oldPath.lastIndexOf(sep) + 1);
      const relativePath = oldPath === "" ? "" : parentPath + localName;
      const newSortedFilename = StringUtils.encodeAlphanumeric(name);
      const values = { name, mtime, newSortedFilename, relativePath, update_name: this.member.nickname };
      await this.update(values, "local_id=?", [local_id]);
      if (item.isDirectory() && oldPath !== "") {
        await this.movePaths(store, "relativePath", space_id, oldPath + sep, relativePath + sep);
      }
    });
  }

  // Removal

  /** Removes the rows and everything below them. */
  async deleteFileItem(rows: OneOrMore<FileItem>): Promise<void> {
    const list = toList(rows);
    if (list.length === 0) return;
    const store = await this.getSqliteHelper();
    const hasOwnId = ({ file_id, isSaveAs }: FileItem): boolean => file_id !== "" && isSaveAs === 0;
    const entries = list.filter(hasOwnId);
    const others = list.filter((row) => !hasOwnId(row));
    const remove = (condition: string, lists: readonly Params[]): Promise<unknown> =>
      store.runForEach(`delete from File where ${condition}`, lists);
    await store.runTogether(async () => {
      await remove(
        "local_id=?",
        others.map(({ local_id }) => [local_id]),
      );
      await remove(
        "file_id=?",
        entries.map(({ file_id }) => [file_id]),
      );
      await remove("relativeIds>=? and relativeIds<?", entries.map(subtreeOf));
    });
    this.rollUp(store, list.map(changeAt));
  }

  /**
   * Removes the rows of what the server has deleted, with everything below. Those of entries that still have something on the disk stay
   * until that has been seen to; and a folder's own as long as nobody knows whether such an entry below it was deleted too. Where the entry is
   * only closed to the member, rows of what has been here stay: what programs save in its place later must not go up either.
   */
  async forgetDeleted(rows: readonly FileItem[]): Promise<void> {
    if (rows.length === 0) return;
    const isNotHere = "isSaveAs=0 and file_id<>'' and diskPath='' and statIno=''";
    const wasHere = `${isClosed} and (baseStoreId<>'' or file_type=${Vldiskfilecomm_EntryType.kEntryDir})`;
    const isUnwanted = `${isNotHere} and (? or not (${wasHere}))`;
    const store = await this.getSqliteHelper();
    await store.runTogether(async () => {
      const trees = rows.map((row) => [row.local_id, ...subtreeOf(row)]);
      const areGone = rows.map((row) => Number(!isClosed.holds(row)));
      await store.runForEach(
        `delete from File where local_id<>? and ${inSubtree} and ${isUnwanted}`,
        trees.map((tree, at) => [...tree, areGone[at]!]),
      );
      const isSettled = `not exists(select 1 from File where ${inSubtree} and ${isShown} and file_id<>'')`;
      await store.runForEach(
        `delete from File where local_id=? and ${isUnwanted} and ${isSettled}`,
        trees.map(([id, ...range], at) => [id, areGone[at]!, ...range]),
      );
    });
    this.rollUp(store, rows.map(changeAt));
  }

  async deleteByRoomId(spaceId: string): Promise<void> {
    await this.deleteWhere("space_id=?", [spaceId]);
    await this.rollUpSpaces(this.member.corpId, [spaceId]);
  }

  async deleteFileItemsInCertainRoomList(corpId: string, spaceIds: readonly string[]): Promise<void> {
    await this.deleteIn("space_id", spaceIds, "corpId=?", [corpId]);
    await this.rollUpSpaces(corpId, spaceIds);
  }

  private async rollUpSpaces(corpId: string, spaceIds: readonly string[]): Promise<void> {
    this.rollUp(
      await this.getSqliteHelper(),
      spaceIds.map((space_id) => changeAt({ space_id, corpId })),
    );
  }

  /** In the store: a folder may hold more rows than should travel to and fro. */
  private async movePaths(
    store: SQLiteHelper,
    column: "relativePath" | "diskPath",
    spaceId: string,
    from: string,
    to: string,
  ): Promise<void> {
    const isOwn = column === "diskPath" ? "space_id=?" : "+space_id=?";
    await store.update(
      `update File set ${column}=? || substr(${column}, length(?) + 1) where ${column}<>'' and ${column}>=? and ${column}<? and ${isOwn}`,
      [to, from, from, endOf(from), spaceId],
    );
  }

  /** What was made in the folder after something restricted had left it goes along, and has perhaps not been looked at yet. */
  private async copyLeftPlaces(store: SQLiteHelper, spaceId: string, from: string, to: string): Promise<void> {
    const place = "? || substr(diskPath, length(?) + 1)";
    await store.update(
      `insert into LeftPlace(space_id,diskPath,file_id,file_type) select space_id,${place},file_id,file_type from LeftPlace
       where space_id=? and diskPath>=? and diskPath<? and ${place} not in (select diskPath from LeftPlace where space_id=?)`,
      [to, from, spaceId, from, endOf(from), to, from, spaceId],
    );
  }
}

/** Behind all paths that begin so. */
const endOf = (folder: string): string => folder.slice(0, -1) + String.fromCharCode(sep.charCodeAt(0) + 1);

const placeColumns = [
  "relativePath",
  "relativeIds",
  "newSortedFilename",
  "corpId",
  "corpName",
  "roomName",
  "indexedDriveRoomName",
] as const;
