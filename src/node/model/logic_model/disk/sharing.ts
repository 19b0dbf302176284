import { Vorlix_FileAuthFunc, Vorlix_ShareFunc } from "@/common/wire/fileServices";
import { Vldiskfilecomm_AuthType } from "@/common/wire/spaces";
import {
  Vldiskfilecomm_AuthInfo,
  Vldiskfilecomm_ShareAuthInfo,
  Vldiskfilecomm_UserRoleInfo,
  Vorlix_FileInfo,
} from "@/node/model/logic_model/diskcomm";
import { Vorlix_SpaceInfo } from "@/node/model/logic_model/disk/spaces";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import {
  boolean,
  defineRecord,
  enumeration,
  int32,
  int64,
  listOf,
  nested,
  optional,
  text,
  texts,
} from "@/node/model/logic_model/record";

export class Vorlix_FileAuthReq extends defineRecord({
  func: enumeration(Vorlix_FileAuthFunc.kGetFileAuth),
  vid: int64(),
  corp_id: int64(),
  // One of them.
  file_id: text(),
  doc_id: text(),
  file_ids: texts(),
  /** The permission dialog's JSON text. */
  setting: text(),
  /** Of the `share_auth` from which `setting` was made. */
  mtime: int32(),
  task_id: text(),
  auth: enumeration(Vldiskfilecomm_AuthType.kUnknowAuth),
}) {}

class Vorlix_FileRole extends defineRecord({
  file_id: text(),
  role_info: nested(Vldiskfilecomm_UserRoleInfo),
}) {}

class Vorlix_ConflictAuthList extends defineRecord({
  items: listOf(Vldiskfilecomm_AuthInfo),
}) {}

export class Vorlix_FileAuthRsp extends defineRecord({
  auth: enumeration(Vldiskfilecomm_AuthType.kUnknowAuth),
  can_modify_share_auth: boolean(),
  can_get_share_url: boolean(),
  from_external_corp: boolean(),
  role_list: listOf(Vorlix_FileRole),
  from_share_space: boolean(),
  share_auth: optional(nested(Vldiskfilecomm_ShareAuthInfo)),
  role_info: optional(nested(Vldiskfilecomm_UserRoleInfo)),
  space_info: optional(nested(Vorlix_SpaceInfo)),
  conflict_auth_list: nested(Vorlix_ConflictAuthList),
  notify_add_member: boolean(true),
}) {}

export class Vorlix_ShareReq extends defineRecord({
  func: enumeration(Vorlix_ShareFunc.kGetDocInfo),
  vid: int64(),
  corp_id: int64(),
  share_code: text(),
  doc_id: text(),
  space_id: text(),
  father_id: text(),
  file_id: text(),
  auth: enumeration(Vldiskfilecomm_AuthType.kUnknowAuth),
  file_ids: texts(),
  doc_ids: texts(),
}) {}

/** Somebody who has fetched a shared file. */
class Vorlix_DownRecord extends defineRecord({
  id: int64(),
  down_avatar: text(),
  down_nick: text(),
  down_corp_id: int64(),
  /** To a place of their own in the drive, not to a disk. */
  down_type: boolean(),
  down_time: int32(),
}) {}

class Vorlix_DownList extends defineRecord({
  items: listOf(Vorlix_DownRecord),
}) {}

class Vorlix_ShareUrl extends defineRecord({
  file_id: text(),
  doc_id: text(),
  share_url: text(),
  share_code: text(),
  share_auth: nested(Vldiskfilecomm_ShareAuthInfo),
  form_desc: text(),
}) {}

export class Vorlix_ShareRsp extends defineRecord({
  doc_id: text(),
  doc_title: text(),
  doc_url: text(),
  file: optional(nested(Vorlix_FileInfo)),
  share_auth: optional(nested(Vldiskfilecomm_ShareAuthInfo)),
  down_list: nested(Vorlix_DownList),
  share_urls: listOf(Vorlix_ShareUrl),
}) {}

export const sharingEndpoints = {
  fileauth: defineEndpoint<Vorlix_FileAuthReq, Vorlix_FileAuthRsp>("disk/fileauth", Vorlix_FileAuthRsp),
  share: defineEndpoint<Vorlix_ShareReq, Vorlix_ShareRsp>("disk/share", Vorlix_ShareRsp),
};
