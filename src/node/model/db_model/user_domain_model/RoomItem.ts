import { join } from "node:path";
import { VersionState } from "@/common/constants/fileItem";
import { reportRoomId } from "@/common/packageFacts";
import { SpaceType, Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import { parseRawJson, readRawJson } from "@/node/model/db_model/user_domain_model/rawJson";
import { fillRemoteFields } from "@/node/model/db_model/user_domain_model/remoteFields";
import { Vorlix_AuthList, type Vorlix_SpaceInfo } from "@/node/model/logic_model/disk/spaces";
import { Vldiskfilecomm_UserRoleInfo } from "@/node/model/logic_model/diskcomm";

/** What the server says of a space. The names are the server's. */
class RoomItemRemoteFields {
  id = 0;
  seq_id = "";
  space_id = "";
  type: number = SpaceType.spaceUnknow;
  name = "";
  creater_vid = "";
  creater_name = "";
  auth_list_raw_json = "";
  size = "";
  ctime = 0;
  mtime = 0;
  space_status = 0;
  icon_url = "";
  sticky_time = 0;
  file_cnt = "";
  top_pos = 0;
  pos = 0;
  extern_share = false;
  share_corp_cnt = 0;
  create_corp_id = "";
  role_info_raw_json = "";
  /** Its notices are muted. */
  shield = false;
}

const remoteDefaults = new RoomItemRemoteFields();
const remoteFields = Object.keys(remoteDefaults) as Array<keyof RoomItemRemoteFields>;

/** What this machine knows of the space. */
export class RoomItemLocalFields extends RoomItemRemoteFields {
  local_id?: number = undefined;
  corpId = "";
  /** The folders of company and space below the drive folder. */
  corpName = "";
  indexedDriveRoomName = "";
  /** Sequence of the last incremental listing; 0 when there was none. */
  fetchSeq = 0;
  dirReqSequence = 0;
  isEmptyRoom = false;
  operatorAuth: number = Vldiskfilecomm_AuthType.kUnknowAuth;
  viewType = "list";
  statIno = "";
  sortType = "";
  hasFetched = false;
  /** Separated by commas. */
  hiddenAnnounceDirectoryIds = "";
  /** Listed folder by folder, because it is big. */
  pageRequest = false;
  versionState: number = VersionState.Not_Synced_Download;
  shareUrl = "";
}

/** Above this many entries a space is listed folder by folder. */
const mostListedWhole = 500;

/** One space of one of the account's companies. */
export class RoomItem extends RoomItemLocalFields {
  /** Its files are the program's own affair: they get no folder, and windows hear nothing of them. */
  static readonly ReportRoomId: string = reportRoomId;

  get roomInfo(): RoomItemRemoteFields {
    return Object.fromEntries(remoteFields.map((name) => [name, this[name]])) as unknown as RoomItemRemoteFields;
  }

  get roomId(): string {
    return this.space_id;
  }

  set roomId(id: string) {
    this.space_id = id;
  }

  get roomName(): string {
    return this.name;
  }

  set roomName(name: string) {
    this.name = name;
  }

  /** Below the drive folder. Empty while one of its folder names is not known: the rest would be the folder of the whole company. */
  get drivePath(): string {
    const parts = [this.corpName, this.indexedDriveRoomName];
    return parts.includes("") ? "" : join(...parts);
  }

  get auth_list(): Vorlix_AuthList | null {
    return readRawJson(this, "auth_list", Vorlix_AuthList, this.auth_list_raw_json);
  }

  get role_info(): Vldiskfilecomm_UserRoleInfo | null {
    return readRawJson(this, "role_info", Vldiskfilecomm_UserRoleInfo, this.role_info_raw_json);
  }

  /** A record of the caller's own, who may change it. It fails when the text can't be read. */
  get_memory_model_of_auth_list(): Vorlix_AuthList {
    return parseRawJson(Vorlix_AuthList, this.auth_list_raw_json);
  }

  get_memory_model_of_role_info(): Vldiskfilecomm_UserRoleInfo {
    return parseRawJson(Vldiskfilecomm_UserRoleInfo, this.role_info_raw_json);
  }

  set_auth_list_raw_json_from_memory_model(list: Vorlix_AuthList): void {
    this.auth_list_raw_json = Vorlix_AuthList.bigIntSafeJsonStringify(list);
  }

  set_role_info_raw_json_from_memory_model(role: Vldiskfilecomm_UserRoleInfo): void {
    this.role_info_raw_json = Vldiskfilecomm_UserRoleInfo.bigIntSafeJsonStringify(role);
  }

  isReadOnly(): boolean {
    const { kManage, kEdit } = Vldiskfilecomm_AuthType;
    return this.operatorAuth !== kManage && this.operatorAuth !== kEdit;
  }

  canDownload(): boolean {
    return !this.isReadOnly() || this.operatorAuth === Vldiskfilecomm_AuthType.kDownload;
  }

  isPageRequest(): boolean {
    return this.pageRequest;
  }

  isTrashRoom(): boolean {
    return this.type === SpaceType.spaceRecycle;
  }

  isPersonalRoom(): boolean {
    return this.type === SpaceType.spaceSelf;
  }

  isLettrioRoom(): boolean {
    return this.type === SpaceType.spaceDocCreate || this.type === SpaceType.spaceDocOpen;
  }

  isBigDataRoom(): boolean {
    return !this.isLettrioRoom() && this.roomFileCount() > mostListedWhole;
  }

  roomFileCount(): number {
    return Number.parseInt(this.file_cnt, 10) || 0;
  }

  /** Takes over all that the server's record has of the row's columns. Short replies leave out the members and the role. */
  fillValueFromMemoryModel(record: Partial<Vorlix_SpaceInfo>): void {
    fillRemoteFields<RoomItemRemoteFields>(this, remoteDefaults, record);
    if (record.auth_list) this.set_auth_list_raw_json_from_memory_model(record.auth_list);
    if (record.role_info) this.set_role_info_raw_json_from_memory_model(record.role_info);
  }
}
