import { join, sep } from "node:path";
import {
  relativeIdSeparator,
  SyncFlag,
  TransformState,
  TransformSubState,
  VersionAction,
  VersionState,
} from "@/common/constants/fileItem";
import type { FileRow } from "@/common/contract/fileRow";
import { Logger } from "@/common/logsink";
import { Vldiskfilecomm_EntryType, Vldiskfilecomm_OpType } from "@/common/wire/files";
import { OperationCodes } from "@/common/wire/spaces";
import { isKnownDigest } from "@/node/lib/isKnownDigest";
import {
  hasArrived,
  hasWholeVersion,
  isComingDown,
  isFileRow,
  isGoingUp,
  isInTransfer,
  isNewFile,
} from "@/node/model/db_model/user_domain_model/fileRules";
import { readRawJson } from "@/node/model/db_model/user_domain_model/rawJson";
import { fillRemoteFields } from "@/node/model/db_model/user_domain_model/remoteFields";
import {
  Vldiskfilecomm_DocPathInfo,
  Vldiskfilecomm_ShareAuthInfo,
  Vldiskfilecomm_UserRoleInfo,
  type Vorlix_FileInfo,
} from "@/node/model/logic_model/diskcomm";

const log = new Logger("node/model/FileItem");

/** What the server says of an entry. The names are the server's. */
export class FileItemRemoteFields {
  id = 0;
  seq_id = "";
  file_id = "";
  /** Empty for folders and for files without content. */
  store_id = "";
  space_id = "";
  /** The space's id for an entry at its root. */
  father_id = "";
  name = "";
  /** Sizes are decimal texts, so that none is rounded. */
  size = "";
  ctime = 0;
  mtime = 0;
  file_type = 0;
  store_type = 0;
  file_status = 0;
  creater_vid = "";
  creater_name = "";
  sha = "";
  md5 = "";
  update_vid = "";
  history_cnt = 0;
  total_size = "";
  star = false;
  thumb = "";
  thumb_big = "";
  oper_type = 0;
  oper_time = 0;
  recycle_del_vid = "";
  recycle_ori_space_id = "";
  update_name = "";
  share = false;
  doc_id = "";
  doc_url = "";
  share_code = "";
  open_time = 0;
  flag = 0;
  use_by_external = false;
  doc_path_list_raw_json = "";
  share_auth_raw_json = "";
  expire_time = 0;
  special_type = 0;
  width = 0;
  height = 0;
  orientation = 1;
  encry_key = "";
  encry_size = 0;

  static getAllFields(): ReadonlyArray<keyof FileItemRemoteFields> {
    return remoteFields;
  }
}

const remoteDefaults = new FileItemRemoteFields();
const remoteFields = Object.keys(remoteDefaults) as Array<keyof FileItemRemoteFields>;

/** What this machine knows of the entry. */
export class FileItemLocalFields extends FileItemRemoteFields {
  local_id?: number = undefined;
  transformState: number = TransformState.Idle;
  transformSubState: number = TransformSubState.Idle;
  versionState: number = VersionState.Not_Synced_Download;
  syncByteCount = 0;
  corpId = "";
  roomName = "";
  /** By this names are sorted, so that 2 comes before 10. */
  newSortedFilename = "";
  /** The folders of space and company below the drive folder. */
  indexedDriveRoomName = "";
  corpName = "";
  thumbUrl = "";
  /** The names from the top of the space down to the entry, as on the disk; empty while not known. */
  relativePath = "";
  /** The ids of the same chain. */
  relativeIds = "";
  /**
   * What the copy on this machine was when it and the server's file were last equal: where it lies below the space's folder, its time
   * in milliseconds, size, digest and version on the server. An empty `diskPath` means that there is no copy here; `baseStoreId`
   * outlives the copy.
   */
  diskPath = "";
  localBaseMTime = "";
  baseSize = "";
  baseMD5 = "";
  baseStoreId = "";
  uploadDomain = "";
  uploadFileKey = "";
  uploadFileId = "";
  uploadMD5 = "";
  uploadSHA = "";
  uploadFilePath = "";
  uploadSize = "";
  /** State of the local file when its upload began, as JSON text. */
  uploadSource = "";
  /** The version that the member has chosen to replace by this upload. */
  replacedStoreId = "";
  transmitTime = 0;
  transmitErrorCode = 0;
  isSaveAs = 0;
  saveAsPath = "";
  /** Identity of the local file or folder: its inode number. */
  statIno = "";
  /** 1 once the server has listed the folder's children. */
  listChildEver = 0;
  dirReqSequence = 0;
  role_info_raw_json = "";
  syncFlag = 0;
  imageResolution = "";
}

export type FileColumn = keyof FileItemLocalFields;

/** What is known of a file's transfer while none runs. Transfers alone write it. */
type TransferColumn =
  | Extract<FileColumn, `transform${string}` | `transmit${string}` | `upload${string}`>
  | "syncByteCount"
  | "replacedStoreId"
  | "isSaveAs"
  | "saveAsPath";
/** What everybody may write. */
export type PlainColumn = Exclude<FileColumn, TransferColumn>;

const stateColumns = ["versionState", "transformState", "transformSubState"] as const;
type StateColumn = (typeof stateColumns)[number];

/** What is known of the copy on this machine. It is written together or not at all. */
export const baseColumns = ["diskPath", "statIno", "localBaseMTime", "baseSize", "baseMD5", "baseStoreId"] as const;
export type FileBase = Pick<FileItemLocalFields, (typeof baseColumns)[number]>;

/** A row that was read for pages. */
export type ListedFile = Pick<FileItem, keyof FileRow | "newSortedFilename" | "toJSON">;

/** One file, folder, online document, upload placeholder or save-as copy. */
export class FileItem extends FileItemLocalFields {
  static readonly TransformState = TransformState;
  static readonly TransformSubState = TransformSubState;
  static readonly VersionState = VersionState;
  static readonly VersionAction = VersionAction;
  static readonly SyncFlag = SyncFlag;
  /** Sorts below every character of an id: else the subtree of folder "A" would take in its neighbour "A1". */
  static readonly RelativeIdSep = relativeIdSeparator;
  static readonly SaveAs_File_Status = 100;

  /** Of a new online document: its place in the drive, by names. */
  doc_path = "";
  // Of an entry in the list of recent files.
  isRecentFile = false;
  recentOperateType: number = Vldiskfilecomm_OpType.kOpUnknow;
  recentOperateTime = 0;

  #changed: readonly StateColumn[] = [];

  get fileRemoteId(): string {
    return this.file_id;
  }

  /** What pages get. The whole row would take them and this process several times as long, and has keys that are not theirs. */
  toJSON(): FileRow {
    return {
      local_id: this.local_id,
      file_id: this.file_id,
      store_id: this.store_id,
      father_id: this.father_id,
      space_id: this.space_id,
      corpId: this.corpId,
      roomName: this.roomName,
      name: this.name,
      file_type: this.file_type,
      file_status: this.file_status,
      flag: this.flag,
      size: this.size,
      total_size: this.total_size,
      history_cnt: this.history_cnt,
      mtime: this.mtime,
      ctime: this.ctime,
      open_time: this.open_time,
      creater_vid: this.creater_vid,
      creater_name: this.creater_name,
      update_vid: this.update_vid,
      update_name: this.update_name,
      oper_type: this.oper_type,
      oper_time: this.oper_time,
      star: this.star,
      share: this.share,
      use_by_external: this.use_by_external,
      thumb: this.thumb,
      thumb_big: this.thumb_big,
      width: this.width,
      height: this.height,
      orientation: this.orientation,
      imageResolution: this.imageResolution,
      doc_id: this.doc_id,
      doc_url: this.doc_url,
      doc_path: this.doc_path || undefined,
      doc_path_list_raw_json: this.doc_path_list_raw_json,
      share_code: this.share_code,
      share_auth_raw_json: this.share_auth_raw_json,
      role_info_raw_json: this.role_info_raw_json,
      versionState: this.versionState,
      transformState: this.transformState,
      transformSubState: this.transformSubState,
      syncByteCount: this.syncByteCount,
      transmitErrorCode: this.transmitErrorCode,
      isSaveAs: this.isSaveAs,
      relativeIds: this.relativeIds,
      relativePath: this.relativePath,
      isRecentFile: this.isRecentFile,
      recentOperateType: this.recentOperateType,
      recentOperateTime: this.recentOperateTime,
    };
  }

  get parentId(): string {
    return this.father_id;
  }

  set parentId(id: string) {
    this.father_id = id;
  }

  /** Below the drive folder. Empty while its place is not known: a part of the path would be the folder of the whole space or company. */
  get drivePath(): string {
    const parts = [this.corpName, this.indexedDriveRoomName, this.relativePath];
    return parts.includes("") ? "" : join(...parts);
  }

  /** The same of the copy on this machine, which may not have followed yet. Empty when there is none. */
  get copyDrivePath(): string {
    const parts = [this.corpName, this.indexedDriveRoomName, this.diskPath];
    return parts.includes("") ? "" : join(...parts);
  }

  get allParentIds(): string[] {
    return this.relativeIds === "" ? [] : this.relativeIds.split(FileItem.RelativeIdSep);
  }

  /** As on the disk. */
  get allParentNames(): string[] {
    return this.relativePath === "" ? [] : this.relativePath.split(sep);
  }

  get role_info(): Vldiskfilecomm_UserRoleInfo | null {
    return readRawJson(this, "role_info", Vldiskfilecomm_UserRoleInfo, this.role_info_raw_json);
  }

  get doc_path_list(): Vldiskfilecomm_DocPathInfo | null {
    return readRawJson(this, "doc_path_list", Vldiskfilecomm_DocPathInfo, this.doc_path_list_raw_json);
  }

  get share_auth(): Vldiskfilecomm_ShareAuthInfo | null {
    return readRawJson(this, "share_auth", Vldiskfilecomm_ShareAuthInfo, this.share_auth_raw_json);
  }

  /** Since the row was made or read. Only these columns are written with the state. */
  get changedStates(): readonly StateColumn[] {
    return this.#changed;
  }

  isDirectory(): boolean {
    return this.file_type === Vldiskfilecomm_EntryType.kEntryDir;
  }

  isFile(): boolean {
    return isFileRow.holds(this);
  }

  /** An online document, sheet or form: there is nothing to download. */
  isLettrioType(): boolean {
    return this.file_type >= Vldiskfilecomm_EntryType.kEntryWordV1; // all the later types are such
  }

  isRootItem(): boolean {
    return this.father_id === this.space_id;
  }

  isUploadingFileItem(): boolean {
    return isNewFile.holds(this);
  }

  get isSyncing(): boolean {
    return isInTransfer.holds(this);
  }

  isUploadingFile(): boolean {
    return isGoingUp.holds(this);
  }

  isDownloadingFile(): boolean {
    return isComingDown.holds(this);
  }

  hasArrived(): boolean {
    return hasArrived.holds(this);
  }

  isNeverSync(): boolean {
    return this.versionState === VersionState.Not_Synced_Download || this.versionState === VersionState.Not_Synced_Upload;
  }

  hasEverExisted(): boolean {
    return this.statIno !== "";
  }

  hasFetched(): boolean {
    return this.listChildEver === 1;
  }

  hasRemoteRename({ name }: Pick<Vorlix_FileInfo, "name">): boolean {
    return name !== this.name;
  }

  hasRemoteMove({ father_id, space_id }: Pick<Vorlix_FileInfo, "father_id" | "space_id">): boolean {
    return father_id !== this.father_id || space_id !== this.space_id;
  }

  /** Whether the server's content is another one than that of the copy here when both were last equal. */
  hasRemoteContentChange({ store_id, size, md5 }: Pick<Vorlix_FileInfo, "store_id" | "size" | "md5">): boolean {
    if (store_id === this.baseStoreId) return false;
    const isSameDigest = isKnownDigest(md5) && md5.toLowerCase() === this.baseMD5.toLowerCase();
    return !isSameDigest || size !== this.baseSize;
  }

  /** Where the member's rights are not known the server decides, at the download. */
  canDownload(): boolean {
    return this.role_info?.allow_operations.includes(OperationCodes.kOperation_SpaceFileDownload) ?? true;
  }

  /** Moves the version state when the action starts from it. */
  performVersionAction(action: VersionAction): void {
    const { prewState, nextState } = action;
    if (prewState === this.versionState || prewState === VersionState.MayBeAnyState) {
      this.versionState = nextState;
      this.markChanged("versionState");
    } else if (this.versionState !== nextState) {
      log.error(`Version state error!!!, your current state is ${this.versionState} and you try to perform `, action);
    }
  }

  updateTransformStateAndTransformSubState(state: number | null, subState: number | null): void {
    if (state !== null) {
      this.transformState = state;
      this.markChanged("transformState");
    }
    if (subState !== null) {
      this.transformSubState = subState;
      this.markChanged("transformSubState");
    }
  }

  /** Before the local copy is removed, or taken from the server again. */
  resetUnSync(): void {
    this.performVersionAction(VersionAction.MayBeAnyState_trigger_NotSyncDownload);
    this.updateTransformStateAndTransformSubState(TransformState.Idle, TransformSubState.Idle);
    this.forgetCopy();
  }

  /** Whether its copy was whole and in its place. Only such a one can the member have taken away: any other has not got there yet. */
  hasWholeCopy(): boolean {
    return this.diskPath !== "" && hasWholeVersion.holds(this);
  }

  /** `baseStoreId` stays: it tells from which version a file was made that turns up here. */
  forgetCopy(): void {
    Object.assign(this, { diskPath: "", statIno: "", localBaseMTime: "", baseSize: "", baseMD5: "" });
  }

  /** Takes over all that the server's record has of the row's columns. */
  fillValueFromMemoryModel(record: Vorlix_FileInfo): void {
    fillRemoteFields(this, remoteDefaults, record);
    this.doc_path_list_raw_json = Vldiskfilecomm_DocPathInfo.bigIntSafeJsonStringify(record.doc_path_list);
    this.share_auth_raw_json = Vldiskfilecomm_ShareAuthInfo.bigIntSafeJsonStringify(record.share_auth);
  }

  private markChanged(column: StateColumn): void {
    this.#changed = stateColumns.filter((state) => state === column || this.#changed.includes(state));
  }
}
