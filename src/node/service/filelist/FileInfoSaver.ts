import { VersionAction, VersionState } from "@/common/constants/fileItem";
import { Logger } from "@/common/logsink";
import { inChunks } from "@/common/utils/inChunks";
import { Vldiskfilecomm_ObjectStatus } from "@/common/wire/files";
import { FileItem, FileItemRemoteFields, type PlainColumn } from "@/node/model/db_model/user_domain_model/FileItem";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
import type { FileEvents } from "@/node/service/copies/FileEvents";
import type { FileItemTaskQueue } from "@/node/service/filelist/FileItemTaskQueue";
import type { FileItemBuilder } from "@/node/service/copies/FileItemBuilder";
import type { SentFiles } from "@/node/service/copies/SentFiles";
import type { SignIn } from "@/node/service/login/SignIn";
import type { PathBuilder } from "@/node/service/copies/PathBuilder";

const { kObjectDeleted } = Vldiskfilecomm_ObjectStatus;

/** Other writers get their turn after so many. */
const recordsPerTurn = 500;

/** What a listing writes of a row: nothing that this machine knows better. */
const listedColumns: readonly PlainColumn[] = [
  ...FileItemRemoteFields.getAllFields(),
  "newSortedFilename",
  "corpId",
  "corpName",
  "roomName",
  "indexedDriveRoomName",
];

const isStorable = (value: unknown): boolean => ["string", "number", "boolean"].includes(typeof value) && !Number.isNaN(value);

type FileInfoSaverParts = {
  readonly builder: FileItemBuilder;
  readonly queues: FileItemTaskQueue;
  readonly paths: Pick<PathBuilder, "buildPathForFileItems">;
  readonly sentFiles: Pick<SentFiles, "noteListed">;
  readonly fileEvents: Pick<FileEvents, "emit">;
};

/** What a list of records does to the rows. */
class Changes {
  readonly added = new Map<string, FileItem>();
  readonly changed = new Set<FileItem>();
  readonly renamed = new Set<FileItem>();
  /** Their place has to be worked out. */
  readonly moved = new Set<FileItem>();
  readonly deleted = new Set<FileItem>();
  /** By the ids of the files that have come of them. */
  readonly uploads = new Map<string, FileItem>();
  /** Whose lists are other ones. */
  readonly folderIds = new Set<string>();
  /** Folders that are called otherwise, lie elsewhere or are gone. */
  readonly movedIds = new Set<string>();
}

/**
 * Takes the server's records over into the rows of files. What they mean for the copies on this machine is left for the synchroniser
 * to see in the rows, so that a restart finds the same work.
 */
export class FileInfoSaver {
  private readonly log = new Logger("node/service/FileInfoSaver");

  constructor(
    private readonly signIn: Pick<SignIn, "tables" | "corpId">,
    private readonly parts: FileInfoSaverParts,
  ) {}

  /** As below, in the turn of the space. */
  saveUpdateFileInfoListInQueue(
    records: readonly Vorlix_FileInfo[],
    spaceId: string,
    isRolledUp?: boolean,
  ): Promise<readonly FileItem[]> {
    const { queues } = this.parts;
    const save = () => this.saveUpdateFileInfoList(records, spaceId, isRolledUp);
    return queues.getQueue(spaceId).add(save, { priority: queues.nextPriority() });
  }

  /**
   * For callers whose turn it is. Fails when the store does: then the records have to be asked for again. Answers the folders that
   * were deleted. Without `isRolledUp` the caller has the marks of all folders worked out afterwards.
   */
  async saveUpdateFileInfoList(
    records: readonly Vorlix_FileInfo[],
    spaceId: string,
    isRolledUp = true,
  ): Promise<readonly FileItem[]> {
    const { fileEvents } = this.parts;
    const store = await this.signIn.tables.files.getSqliteHelper();
    const deletedFolders: FileItem[] = [];
    const changedIds: string[] = [];
    let hasDeleted = false;
    const parts = [...inChunks(records, recordsPerTurn)];
    while (parts.length > 0) {
      const saved = await store.runTogether(async () => {
        const changes = [];
        do changes.push(await this.save(parts.shift()!, spaceId, isRolledUp));
        while (parts.length > 0 && !store.isWriteAwaited);
        return changes;
      });
      for (const { changed, renamed, deleted, uploads, folderIds, movedIds } of saved) {
        const sent = Array.from(uploads).flatMap(([id, row]) => (id === row.file_id ? row : []));
        fileEvents.emit("ROWS_FOLLOWED", { renamed: [...renamed], sent, folderIds: [...folderIds], movedIds: [...movedIds] });
        for (const { file_id } of changed) changedIds.push(file_id);
        for (const row of deleted) if (row.isDirectory()) deletedFolders.push(row);
        hasDeleted ||= deleted.size > 0;
      }
    }
    if (hasDeleted) fileEvents.emit("ROWS_DELETED");
    if (changedIds.length > 0) fileEvents.emit("SPACE_CHANGED", spaceId, changedIds);
    return deletedFolders;
  }

  private async save(records: readonly Vorlix_FileInfo[], spaceId: string, isRolledUp: boolean): Promise<Changes> {
    const { files } = this.signIn.tables;
    const changes = await this.compare(records, spaceId);
    const [added, changed, moved] = [[...changes.added.values()], [...changes.changed], [...changes.moved]];
    await files.updateColumns(changed, listedColumns);
    await files.updateVersionState(
      changed.filter(({ changedStates }) => changedStates.length > 0),
      true,
    );
    // New rows are written once, with their places: that is most of the work of a first listing.
    await this.parts.paths.buildPathForFileItems([...added, ...moved], async () => {
      if (added.length > 0) await files.save(added, "FileInfoSaver", isRolledUp);
      await files.updatePlaces(moved);
    });
    for (const [id, upload] of changes.uploads) await this.parts.sentFiles.noteListed(upload, id);
    await files.passOnSyncFlag(new Set([...added, ...moved].map(({ father_id }) => father_id)));
    // Last: what has moved out of a deleted folder lies below it until then.
    await files.forgetDeleted([...changes.deleted]);
    return changes;
  }

  private async compare(records: readonly Vorlix_FileInfo[], spaceId: string): Promise<Changes> {
    const { files, rooms } = this.signIn.tables;
    const room = await rooms.getRoomByRoomId(spaceId);
    const known = await files.getFileItemByRemoteFileIds(records.map(({ file_id }) => file_id));
    const rows = new Map(known.map((row) => [row.file_id, row]));
    const changes = new Changes();
    for (const [id, upload] of await this.findUploads(records, rows, spaceId)) {
      changes.uploads.set(id, upload);
      if (upload.file_id === "") rows.set(id, upload);
    }
    for (const record of records) {
      const { file_id: id } = record;
      const stored = rows.get(id);
      const known = stored ?? changes.added.get(id); // one list may name it twice
      if (known && isOutdated(record, known, spaceId)) continue;
      try {
        if (stored) await this.update(stored, record, room, changes);
        else if (record.file_status === kObjectDeleted) changes.added.delete(id);
        else {
          const added = Object.assign(new FileItem(), { corpId: this.signIn.corpId });
          await this.fill(added, record, room);
          changes.added.set(id, added);
        }
      } catch (error) {
        this.log.error("a record can't be used and is left out", record.file_id, error);
      }
    }
    for (const { father_id } of changes.added.values()) changes.folderIds.add(father_id);
    return changes;
  }

  /**
   * A list may be quicker than the answer to an upload, and after a sudden end of the program there is none. What the server has made of
   * it is the upload's all the same: else it would come down beside the file that was sent, and that would go up again. An edit may have
   * become a file of its own, beside a colleague's version. By the ids of the new files.
   */
  private async findUploads(
    records: readonly Vorlix_FileInfo[],
    known: ReadonlyMap<string, FileItem>,
    spaceId: string,
  ): Promise<ReadonlyMap<string, FileItem>> {
    const added = new Map<string, string>();
    for (const { file_id, store_id, file_status } of records)
      if (!known.has(file_id) && store_id !== "" && file_status !== kObjectDeleted) added.set(store_id, file_id);
    const found = await this.signIn.tables.files.getUploadsByStoreId([...added.keys()]);
    const own = found.filter((row) => row.space_id === spaceId && !row.hasArrived());
    return new Map(own.map((row) => [added.get(row.uploadFileId)!, row]));
  }

  private async update(row: FileItem, record: Vorlix_FileInfo, room: RoomItem | null, changes: Changes): Promise<void> {
    const before = listedColumns.map((column) => row[column]);
    const { name, father_id, file_status } = row;
    const isRenamed = row.hasRemoteRename(record);
    const isMoved = isRenamed || row.hasRemoteMove(record) || row.file_status === kObjectDeleted || row.relativePath === "";
    const hasNewContent = row.diskPath !== "" && row.isFile() && row.hasRemoteContentChange(record);
    await this.fill(row, record, room);
    if (row.hasArrived()) changes.uploads.set(row.file_id, row);
    if (isRenamed) changes.renamed.add(row);
    if (row.file_status === kObjectDeleted) changes.deleted.add(row);
    else if (isMoved) changes.moved.add(row);
    // An edit that still has to go up stays one. That both sides have changed shows in the row.
    if (hasNewContent && row.versionState === VersionState.Synced_UpToDate)
      row.performVersionAction(VersionAction.UpToDate_trigger_OutOfDate);
    if (!hasNewContent && listedColumns.every((column, n) => row[column] === before[n])) return;
    changes.changed.add(row);
    for (const id of [father_id, row.father_id]) changes.folderIds.add(id);
    const isAsBefore = name === row.name && father_id === row.father_id && file_status === row.file_status;
    if (row.isDirectory() && !isAsBefore) changes.movedIds.add(row.file_id);
  }

  private async fill(row: FileItem, record: Vorlix_FileInfo, room: RoomItem | null): Promise<void> {
    const { file_id: id, father_id: parentId } = record;
    if (id === "" || parentId === "" || id === parentId || id.includes(FileItem.RelativeIdSep))
      throw new Error("it has no place");
    row.fillValueFromMemoryModel(record);
    await this.parts.builder.fillRedundantFieldsWithRoomInfo(row, room, record);
    const wrong = listedColumns.find((column) => !isStorable(row[column]));
    if (wrong) throw new TypeError(`${wrong} can't be stored`);
  }
}

/**
 * Answers may be saved in another order than the server gave them. And what has left a space for another one is deleted only in the
 * list of the first. Nothing is known of the age of a record whose change has no number, or 0.
 */
export function isOutdated(
  { seq_id: next, file_status: status }: Pick<Vorlix_FileInfo, "seq_id" | "file_status">,
  row: FileItem,
  spaceId: string,
): boolean {
  if (row.space_id !== spaceId) return status === kObjectDeleted;
  return /^[1-9]\d*$/.test(next) && /^\d+$/.test(row.seq_id) && BigInt(next) < BigInt(row.seq_id);
}
