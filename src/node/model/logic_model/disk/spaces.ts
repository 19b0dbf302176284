import { SpaceType, Vldiskfilecomm_AuthType, Vorlix_SpaceMgrFunc } from "@/common/wire/spaces";
import {
  Vldiskfilecomm_AuthInfo,
  Vldiskfilecomm_SecureSetting,
  Vldiskfilecomm_UserRoleInfo,
} from "@/node/model/logic_model/diskcomm";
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

/** The member list of a space. */
export class Vorlix_AuthList extends defineRecord({
  info: listOf(Vldiskfilecomm_AuthInfo),
  /** Members who left. */
  quit_vid: texts(),
  version: int32(),
  secure_setting: nested(Vldiskfilecomm_SecureSetting),
  share_url: text(),
}) {}

export class Vorlix_SpaceMgrReq extends defineRecord({
  func: enumeration(Vorlix_SpaceMgrFunc.kGetSpaceList),
  vid: int64(),
  corp_id: int64(),
  name: text(),
  space_id: text(),
  auth_list: nested(Vorlix_AuthList),
  /** The entry that a change of the member list is about. */
  user_info: nested(Vldiskfilecomm_AuthInfo),
  seq: int32(),
  space_icon_index: int32(),
  icon_index: int32(),
  sticky: boolean(),
  sort_space_id: texts(),
  sort_top_space_id: texts(),
  is_shield: boolean(),
}) {}

/** A space as the client keeps it. What a short reply leaves out must not replace what is stored. */
export class Vorlix_SpaceInfo extends defineRecord({
  id: int32(),
  seq_id: int64(),
  space_id: text(),
  type: enumeration(SpaceType.spaceUnknow),
  name: text(),
  creater_vid: int64(),
  creater_name: text(),
  auth_list: optional(nested(Vorlix_AuthList)),
  size: int64(),
  ctime: int32(),
  mtime: int32(),
  space_status: int32(),
  icon_url: text(),
  sticky_time: int32(),
  file_cnt: int64(),
  top_pos: int32(),
  pos: int32(),
  extern_share: boolean(),
  share_corp_cnt: int32(),
  create_corp_id: int64(),
  role_info: optional(nested(Vldiskfilecomm_UserRoleInfo)),
  shield: boolean(),
}) {}

/** What the server tells everybody about a space. */
class Vldiskfilecomm_SpaceInfo extends defineRecord({}, { keepsUnknown: true }) {}

/** A space as the asking member sees it. */
export class Vorlix_MySpaceInfo extends defineRecord({
  info: nested(Vldiskfilecomm_SpaceInfo),
  auth: enumeration(Vldiskfilecomm_AuthType.kUnknowAuth),
  cinfo: nested(Vorlix_SpaceInfo),
  share_url: text(),
}) {}

export class Vorlix_SpaceMgrRsp extends defineRecord({
  space_list: listOf(Vorlix_MySpaceInfo),
  space: nested(Vorlix_MySpaceInfo),
  space_info: nested(Vldiskfilecomm_SpaceInfo),
  /** Only after a change of the list. */
  new_auth_list: optional(nested(Vorlix_AuthList)),
  seq: int32(),
  notify_add_member: boolean(true),
  /** The operation can fail although the request has succeeded. */
  err_code: int32(),
}) {}

export const spaceEndpoints = {
  spacemgr: defineEndpoint<Vorlix_SpaceMgrReq, Vorlix_SpaceMgrRsp>("disk/spacemgr", Vorlix_SpaceMgrRsp),
};
