import {
  Vorlix_AddrMemberMgrFunc,
  Vorlix_ArchNodeFunc,
  Vorlix_ListFunc,
  Vorlix_PartyFunc,
  Vorlix_PartyReturnType,
} from "@/common/wire/directory";
import { Vorlix_Member } from "@/node/model/logic_model/diskcomm";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import {
  Hxcorplogic_ArchNode,
  Hxcorplogic_GetArchChangeResp,
  HXCORPLOGIC_GetArchNodeDataRsp,
} from "@/node/model/logic_model/hxcorplogic";
import {
  boolean,
  defineRecord,
  enumeration,
  int32,
  int64,
  listOf,
  nested,
  text,
  texts,
  type RecordType,
  type Sendable,
} from "@/node/model/logic_model/record";

interface Vorlix_Party extends Sendable {
  remark: string;
  label: string;
  partyid: string;
  parent_partyid: string;
  member: Vorlix_Member;
  children: Vorlix_Party[];
  id: string;
  member_num: number;
}

/** A department with those below it. */
const Vorlix_Party: RecordType<Vorlix_Party> = defineRecord({
  remark: text(),
  label: text(),
  partyid: int64(),
  parent_partyid: int64(),
  member: nested(Vorlix_Member),
  children: listOf((): RecordType<Vorlix_Party> => Vorlix_Party),
  id: text(),
  member_num: int32(),
});

export class Vorlix_ArchNodeList extends defineRecord({
  nodes: listOf(Hxcorplogic_ArchNode),
}) {}

export class Vorlix_PartyReq extends defineRecord({
  func: enumeration(Vorlix_PartyFunc.kPartyTree),
  corpid: int64(),
  vid: int64(),
  cli_version: text(),
  limit: int32(),
  no_fast_reject: boolean(),
  node_list: listOf(Hxcorplogic_ArchNode),
  is_simplified: boolean(),
  /** The nodes come compressed in `node_list_gzip`. */
  use_gzip: boolean(),
  node_list_gzip: text(),
  arch_node_list: nested(Vorlix_ArchNodeList),
  return_type: enumeration(Vorlix_PartyReturnType.kReturnJson),
}) {}

class Vorlix_PartyRsp extends defineRecord({
  root_party: nested(Vorlix_Party),
  get_change_resp: nested(Hxcorplogic_GetArchChangeResp),
  get_data_resp: nested(HXCORPLOGIC_GetArchNodeDataRsp),
}) {}

/** Posted without an endpoint function: the reply is no JSON. */
export class Vorlix_ArchNodeReq extends defineRecord({
  func: enumeration(Vorlix_ArchNodeFunc.kArchNodeByPb),
  corpid: int64(),
  vid: int64(),
  data: text(),
}) {}

export class Vorlix_ListReq extends defineRecord({
  func: enumeration(Vorlix_ListFunc.kListTkFriend),
  corpid: int64(),
  vid: int64(),
  search_key: text(),
}) {}

class Vorlix_TkFriend extends defineRecord({
  unionid: text(),
  name: text(),
  avatar: text(),
}) {}

class Vorlix_TkFriendList extends defineRecord({
  items: listOf(Vorlix_TkFriend),
}) {}

export class Vorlix_ListRsp extends defineRecord({
  tkfriend_list: nested(Vorlix_TkFriendList),
}) {}

export class Vorlix_AddrMemberMgrReq extends defineRecord({
  func: enumeration(Vorlix_AddrMemberMgrFunc.kInviteTkFriend),
  corpid: int64(),
  corp_id: int64(),
  vid: int64(),
  invite_unionid: texts(),
}) {}

export class Vorlix_AddrMemberMgrRsp extends defineRecord({}, { keepsUnknown: true }) {}

/** The company directory. */
export const diskaddr = {
  party: defineEndpoint<Vorlix_PartyReq, Vorlix_PartyRsp>("diskaddr/party", Vorlix_PartyRsp),
  list: defineEndpoint<Vorlix_ListReq, Vorlix_ListRsp>("diskaddr/list", Vorlix_ListRsp),
  member_mgr: defineEndpoint<Vorlix_AddrMemberMgrReq, Vorlix_AddrMemberMgrRsp>("diskaddr/member_mgr", Vorlix_AddrMemberMgrRsp),
};
