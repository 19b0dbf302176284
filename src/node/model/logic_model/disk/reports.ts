import { Vorlix_AdminLogType } from "@/common/wire/account";
import { Vldiskfilecomm_OpType, Vorlix_ReportForwardType } from "@/common/wire/files";
import { Vorlix_MsgListFunc, Vorlix_MsgMgrFunc } from "@/common/wire/messages";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, listOf, text } from "@/node/model/logic_model/record";

/** An entry of the company's operation log. */
export class Vorlix_ReportAdminLogReq extends defineRecord({
  vid: int64(),
  corp_id: int64(),
  log_type: enumeration(Vorlix_AdminLogType.kAdminLogWakeUp),
  file_id: text(),
  doc_id: text(),
}) {}

class Vorlix_ReportAdminLogRsp extends defineRecord({}) {}

export class Vorlix_ReportForwardReq extends defineRecord({
  type: enumeration(Vorlix_ReportForwardType.kForwardDocToHalyx),
  doc_id: text(),
  doc_title: text(),
  vid: int64(),
  share_code: text(),
}) {}

class Vorlix_ReportForwardRsp extends defineRecord({}) {}

export class Vorlix_MsgListReq extends defineRecord({
  func: enumeration(Vorlix_MsgListFunc.kGetMsgRedPointOnly),
  corp_id: int64(),
  room_ids: text(),
}) {}

/** What a colleague has done in a space. */
class Vorlix_SpaceMsg extends defineRecord({
  space_id: text(),
  /** Seconds since the epoch. */
  msg_time: int32(),
  type: enumeration(Vldiskfilecomm_OpType.kOpUnknow),
  vid: int64(),
  name: text(),
  file_id: text(),
  file_name: text(),
  is_read: boolean(),
}) {}

export class Vorlix_MsgListRsp extends defineRecord({
  /** Unread messages. */
  red_point: int32(),
  /** Newest first. */
  msg_list: listOf(Vorlix_SpaceMsg),
}) {}

export class Vorlix_MsgMgrReq extends defineRecord({
  func: enumeration(Vorlix_MsgMgrFunc.kMsgMarkReadAll),
  corp_id: int64(),
  room_id: text(),
}) {}

class Vorlix_MsgMgrRsp extends defineRecord({}) {}

export const reportEndpoints = {
  reportadminlog: defineEndpoint<Vorlix_ReportAdminLogReq, Vorlix_ReportAdminLogRsp>(
    "disk/reportadminlog",
    Vorlix_ReportAdminLogRsp,
  ),
  reportforward: defineEndpoint<Vorlix_ReportForwardReq, Vorlix_ReportForwardRsp>("disk/reportforward", Vorlix_ReportForwardRsp),
  msglist: defineEndpoint<Vorlix_MsgListReq, Vorlix_MsgListRsp>("disk/msglist", Vorlix_MsgListRsp),
  msgmgr: defineEndpoint<Vorlix_MsgMgrReq, Vorlix_MsgMgrRsp>("disk/msgmgr", Vorlix_MsgMgrRsp),
};
