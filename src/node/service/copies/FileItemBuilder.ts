/*
 * Makes rows of files in memory and leaves saving them to the caller. An upload row gets its plain
 * fields from newCreateUploadFileItem, and createUploadFileItem then adds names and the place
 * below the parent. For a row that exists, fillRedundantFields looks up the room and hands it to
 * fillRedundantFieldsWithRoomInfo, which changes that very row and asks for the company if the row
 * has no company name by then.
 */
import { stat } from "node:fs/promises";
import { basename, sep } from "node:path";
import { TransformState, VersionState } from "@/common/constants/fileItem";
import { Vldiskfilecomm_ObjectStatus, Vldiskfilecomm_OpType } from "@/common/wire/files";
import { encodeFileName } from "@/common/node/encodeFileName";
import { StringUtils } from "@/node/lib/StringUtils";
import type { UserTables } from "@/node/model/db_model/user_domain_model";
import { FileItem } from "@/node/model/db_model/user_domain_model/FileItem";
import { uploadPlaceholderType } from "@/node/model/db_model/user_domain_model/fileRules";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import type { RoomItem } from "@/node/model/db_model/user_domain_model/RoomItem";
import type { Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";

/** Fills rows of files with what is known of the member, the company and the space. Nothing is stored. */
export class FileItemBuilder {
  constructor(
    private readonly member: Pick<Member, "corpId" | "vid" | "nickname">,
    private readonly tables: Pick<UserTables, "rooms" | "corps">,
  ) {}

  /** The placeholder of a new upload. Without a parent it lies at the root of the space. */
  async createUploadFileItem(path: string, room: RoomItem, parent?: FileItem, size?: number): Promise<FileItem> {
    // A given size of 0 counts, since ?? passes over null and undefined alone. Without a size the
    // file must be there, or stat rejects.
    const bytes = size ?? (await stat(path)).size;
    const parentId = parent?.fileRemoteId ?? room.space_id;
    const item = this.newCreateUploadFileItem(path, String(bytes), basename(path), parentId, room.space_id);
    const { corpName, indexedDriveRoomName, roomName } = room;
    const encodedName = encodeFileName(item.name);
    // Below a parent with relativePath "a" and relativeIds "1", a file encoded as "x" gets "a" +
    // sep + "x" and "1" + RelativeIdSep. The field name itself stays unencoded.
    return Object.assign(item, {
      corpName,
      indexedDriveRoomName,
      roomName,
      relativePath: parent ? parent.relativePath + sep + encodedName : encodedName,
      relativeIds: parent ? parent.relativeIds + FileItem.RelativeIdSep : "",
    });
  }

  /** The same without names of space and company and without a place in the drive folder. */
  newCreateUploadFileItem(path: string, size: string, name: string, parentId: string, spaceId: string): FileItem {
    const { corpId, vid, nickname } = this.member;
    // Seconds with a fraction: 1500 milliseconds become 1.5.
    const now = Date.now() / 1000;
    return Object.assign(new FileItem(), {
      corpId,
      father_id: parentId,
      space_id: spaceId,
      uploadFilePath: path,
      transformState: TransformState.Uploading,
      versionState: VersionState.Not_Synced_Upload,
      file_type: uploadPlaceholderType,
      name,
      file_status: Vldiskfilecomm_ObjectStatus.kObjectLive,
      ctime: now,
      mtime: now,
      oper_type: Vldiskfilecomm_OpType.kOpUpload,
      creater_vid: vid,
      creater_name: nickname,
      size,
      uploadSize: size,
    });
  }

  /** Fills what a row repeats of its space and company, and the sort key. */
  async fillRedundantFieldsWithRoomInfo(
    row: FileItem,
    room: RoomItem | null,
    { name }: Pick<Vorlix_FileInfo, "name">,
  ): Promise<void> {
    // With null the row keeps what it has of these five fields.
    if (room) {
      const { corpId, space_id, corpName, roomName, indexedDriveRoomName } = room;
      Object.assign(row, { corpId, space_id, corpName, roomName, indexedDriveRoomName });
    }
    // An empty encodedCorpName falls back to the encoded plain name, because of ||. If the company
    // is not found the name stays empty, so a later call asks again.
    if (row.corpName === "") {
      const corp = await this.tables.corps.getCorpByCorpId(this.member.corpId);
      row.corpName = corp ? corp.encodedCorpName || encodeFileName(corp.name) : "";
    }
    row.newSortedFilename = StringUtils.encodeAlphanumeric(name);
    // Replaces whatever version state the row came with.
    if (row.isLettrioType()) row.versionState = VersionState.Synced_UpToDate;
  }

  async fillRedundantFields(row: FileItem, spaceId: string, record: Pick<Vorlix_FileInfo, "name">): Promise<void> {
    await this.fillRedundantFieldsWithRoomInfo(row, await this.tables.rooms.getRoomByRoomId(spaceId), record);
  }
}
