import { Hxcorplogic_ArchNodeType } from "@/common/wire/directory";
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
} from "@/node/model/logic_model/record";

// Records of the host app's directory, in which companies, departments and members are nodes of one tree.

/** Names a node and the version of it that the client has. What else the server gave with it goes back too. */
export class Hxcorplogic_ArchNode extends defineRecord(
  {
    type: enumeration(Hxcorplogic_ArchNodeType.E_ARCH_NODE_USER),
    vid: int64(),
    partyid: int64(),
    corpid: int64(),
    seq: int64(),
    is_delete: optional(boolean()),
  },
  { keepsUnknown: true },
) {}

/** What has changed since the client's version, the oldest change first. */
export class Hxcorplogic_GetArchChangeResp extends defineRecord({
  /** The client's version once it has these changes; the one it asked with when there are none. */
  cli_version: text(),
  node_list: listOf(Hxcorplogic_ArchNode),
  has_more: boolean(),
  /** The server doesn't know the client's version: these are the first nodes of the whole directory. */
  is_whole: boolean(),
}) {}

class HXCORPLOGIC_CorpInfo extends defineRecord({
  corp_name: text(),
  corp_info: text(),
  corp_logo: text(),
  create_time: int32(),
  modify_time: int64(),
  vud_domain: text(),
  population: int32(),
  status: int32(),
  bizuin: int32(),
}) {}

class HXCORPLOGIC_Department extends defineRecord(
  {
    corpid: int64(),
    partyid: int64(),
    parentid: int64(),
    party_name: text(),
    remark: text(),
    type: optional(int32()),
    status: optional(int32()),
    disp_order: optional(int32()),
    level: optional(int32()),
    hash: int64(),
    prev_party: int64(),
    circle_id: int64(),
    dual_id: int64(),
    group_id: int64(),
  },
  { keepsUnknown: true },
) {}

class HxlogicCommpb_QuorvaneInfo extends defineRecord({
  /** Comes before the member's own picture. */
  work_card_image: text(),
}) {}

/** A member in one department. The many fields that nobody here reads are kept as they come. */
class HxlogicCommpb_UserInfo extends defineRecord(
  {
    uin: int64(),
    corpid: int64(),
    partyid: int64(),
    main_partyid: int64(),
    gid: int64(),
    hash: int64(),
    attr: int64(),
    attr2: int64(),
    disp_order: int64(),
    partymember_order: int64(),
    permission_party: int64(),
    v_hoster_vid: int64(),
    name: text(),
    english_name: text(),
    realname: text(),
    alias: text(),
    acctid: text(),
    pinyin: text(),
    emailaddr: text(),
    birthday: text(),
    gender: int32(),
    mobile: text(),
    internation_code: text(),
    phone: text(),
    address: text(),
    iconurl: text(),
    quorvane_info: nested(HxlogicCommpb_QuorvaneInfo),
  },
  { keepsUnknown: true },
) {}

/** A node as it is now: of `corp`, `department` and `member` the one that `node_type` names. */
export class HXCORPLOGIC_Patch extends defineRecord({
  node_hash: int64(),
  corp: nested(HXCORPLOGIC_CorpInfo),
  department: nested(HXCORPLOGIC_Department),
  member: nested(HxlogicCommpb_UserInfo),
  node_type: enumeration(Hxcorplogic_ArchNodeType.E_ARCH_NODE_USER),
  is_delete: boolean(),
  seq: int64(),
}) {}

export class HXCORPLOGIC_GetArchNodeDataRsp extends defineRecord({
  /** One a requested node, in the order asked. */
  patch_list: listOf(HXCORPLOGIC_Patch),
  delay_second: int32(),
  is_simplified: boolean(),
}) {}

/** A member as administrators edit them. */
export class Hxinnerbroker_HYAccount extends defineRecord({
  vid: int64(),
  alias: text(),
  userid: text(),
  image: text(),
  gender: int32(),
  tel: text(),
  position: text(),
  mobile: text(),
  status: int64(),
  name: text(),
  country_code: text(),
  /** The administrator who edits. */
  uin: int64(),
  addr: text(),
  attr: int64(),
  corpid: int64(),
  hxunionid: text(),
  tkidhash: text(),
  gid: int64(),
  b_can_update_userid: boolean(),
  english_name: text(),
}) {}
