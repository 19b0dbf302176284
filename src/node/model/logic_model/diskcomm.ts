import { Vldiskacctcomm_VlDiskCliType } from "@/common/wire/account";
import {
  Vldiskfilecomm_EntryType,
  Vldiskfilecomm_ObjectStatus,
  Vldiskfilecomm_OpType,
  Vldiskfilecomm_SpecialFileType,
  Vldiskfilecomm_StoreType,
} from "@/common/wire/files";
import { RoleCodes, Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import {
  boolean,
  defineRecord,
  enumeration,
  int32,
  int64,
  listOf,
  nested,
  numbers,
  optional,
  text,
  texts,
  type RecordType,
  type Sendable,
} from "@/node/model/logic_model/record";

// Records that several groups share.

/** A member as the company directory describes them. */
export class Vorlix_Member extends defineRecord({
  vid: int64(),
  icon_url: text(),
  gender: int32(),
  partyid: int64(),
  name: text(),
  disp_order: int64(),
  email: text(),
  telephone: text(),
  position: text(),
  mobile: text(),
  location: text(),
  english_name: text(),
  job_title: text(),
  job: text(),
  seat: text(),
  fax: text(),
  secretary: text(),
  department: text(),
  main_partyid: int64(),
  corpid: int64(),
  vorlix_uin: int32(),
  attr: int64(),
  attr2: int64(),
}) {}

class Vldiskfilecomm_FilePathPair extends defineRecord({
  id: text(),
  name: text(),
}) {}

/** One path, from the space down to the item itself. */
class Vldiskfilecomm_FilePathItem extends defineRecord({
  pair_items: listOf(Vldiskfilecomm_FilePathPair),
}) {}

/** Where an online document lies in the drive. */
export class Vldiskfilecomm_DocPathInfo extends defineRecord({
  items: listOf(Vldiskfilecomm_FilePathItem),
  time: int32(),
}) {}

/** One entry of a member list: a member, a department or a group, with its right. */
export class Vldiskfilecomm_AuthInfo extends defineRecord(
  {
    id: int64(),
    type: enumeration(RoleCodes.kRoleNobody),
    auth: enumeration(Vldiskfilecomm_AuthType.kUnknowAuth),
    // Members from outside.
    circle_id: optional(int64()),
    group_id: optional(int64()),
    group_party_id: optional(int64()),
    // Only the server fills these.
    from_vid: optional(int64()),
    corp_id: optional(int64()),
    extern_corp_id: optional(int64()),
    circle_corp_id: optional(int64()),
    group_corp_id: optional(int64()),
    is_xid: optional(boolean()),
    corp_name: optional(text()),
    party_name: optional(text()),
  },
  { keepsUnknown: true },
) {}

/** Members with a right of their own, by the list in which the permission dialog shows them. */
class Vldiskfilecomm_ExtraAuthList extends defineRecord({
  vid_list: listOf(Vldiskfilecomm_AuthInfo),
  party_list: listOf(Vldiskfilecomm_AuthInfo),
  room_list: listOf(Vldiskfilecomm_AuthInfo),
  tk_list: listOf(Vldiskfilecomm_AuthInfo),
  inner_vid_list: listOf(Vldiskfilecomm_AuthInfo),
  external_vid_list: listOf(Vldiskfilecomm_AuthInfo),
}) {}

class Vldiskfilecomm_CoAuthList extends defineRecord({
  items: listOf(Vldiskfilecomm_AuthInfo),
  quit_vid: texts(),
}) {}

/** The rights that a file has from the folder or space above it. */
class Vldiskfilecomm_FatherAuthInfo extends defineRecord({
  inherit: boolean(),
  name: text(),
  from_space: boolean(),
  co_auth_list: nested(Vldiskfilecomm_CoAuthList),
}) {}

/** Who may open a file, and with what right. A list of files brings only some of it; everything is kept as it comes. */
export class Vldiskfilecomm_ShareAuthInfo extends defineRecord(
  {
    creater_vid: optional(int64()),
    father_auth_info: optional(nested(Vldiskfilecomm_FatherAuthInfo)),
    extra_auth_list: optional(nested(Vldiskfilecomm_ExtraAuthList)),
  },
  { keepsUnknown: true },
) {}

/** A file or folder. */
export class Vorlix_FileInfo extends defineRecord({
  id: int32(),
  seq_id: int64(),
  file_id: text(),
  store_id: text(),
  space_id: text(),
  /** The space's id at its top. */
  father_id: text(),
  name: text(),
  size: int64(),
  ctime: int32(),
  mtime: int32(),
  file_type: enumeration(Vldiskfilecomm_EntryType.kEntryUnknow),
  store_type: enumeration(Vldiskfilecomm_StoreType.kStoreNormal),
  file_status: enumeration(Vldiskfilecomm_ObjectStatus.kObjectUnknown),
  creater_vid: int64(),
  creater_name: text(),
  sha: text(),
  md5: text(),
  update_vid: int64(),
  history_cnt: int32(),
  total_size: int64(),
  star: boolean(),
  thumb: text(),
  oper_type: enumeration(Vldiskfilecomm_OpType.kOpUnknow),
  oper_time: int32(),
  recycle_del_vid: int64(),
  recycle_ori_space_id: text(),
  update_name: text(),
  share: boolean(),
  doc_id: text(),
  doc_url: text(),
  share_code: text(),
  open_time: int32(),
  flag: int32(),
  use_by_external: boolean(),
  doc_path_list: nested(Vldiskfilecomm_DocPathInfo),
  share_auth: nested(Vldiskfilecomm_ShareAuthInfo),
  expire_time: int32(),
  special_type: enumeration(Vldiskfilecomm_SpecialFileType.kNormalFile),
  encry_key: text(),
  encry_size: int64(),
}) {}

export class Vldiskacctcomm_MsgNotify extends defineRecord({
  msg_type: int32(),
  enable_notify: boolean(),
}) {}

export class Vldiskacctcomm_UserSetting extends defineRecord({
  cli: enumeration(Vldiskacctcomm_VlDiskCliType.kCliTypeComm),
  auto_start: boolean(),
  auto_login: boolean(),
  storage_path: text(),
  upload_notify: boolean(),
  message_notify: listOf(Vldiskacctcomm_MsgNotify),
  version: int32(),
  show_in_finder: boolean(),
}) {}

export class Vldiskfilecomm_AuthList extends defineRecord({
  info: listOf(Vldiskfilecomm_AuthInfo),
  quit_vid: texts(),
  version: int32(),
  secure_flag: int64(),
  share_url_no_approve_default_auth: int32(2),
  quit_party_id: texts(),
}) {}

export class Vldiskfilecomm_SecureSetting extends defineRecord({
  enable_watermark: boolean(),
  enable_watermark_admin: boolean(),
  add_member_only_admin: boolean(),
  enable_share_url: boolean(true),
  share_url_no_approve: boolean(),
  share_url_no_approve_default_auth: int32(),
}) {}

class Vldiskfilecomm_Role extends defineRecord({
  type: int32(),
  auth: int32(),
}) {}

/** What the member may do in a space or with a file. */
export class Vldiskfilecomm_UserRoleInfo extends defineRecord({
  role: nested(Vldiskfilecomm_Role),
  allow_operations: numbers(),
}) {}

interface Vldiskfilecomm_DirTree extends Sendable {
  req_id: string;
  name: string;
  sub_dir: Vldiskfilecomm_DirTree[];
  top_node: boolean;
  timestamp: string;
}

/** The folders of an upload, sent ahead of its files. */
const Vldiskfilecomm_DirTree: RecordType<Vldiskfilecomm_DirTree> = defineRecord({
  req_id: text(),
  name: text(),
  sub_dir: listOf((): RecordType<Vldiskfilecomm_DirTree> => Vldiskfilecomm_DirTree),
  top_node: boolean(),
  timestamp: int64(),
});

/** Another device of the network that holds files. */
export class Vldiskfilecomm_IpAddPort extends defineRecord({
  ip: text(),
  port: int32(),
  mac: text(),
}) {}
