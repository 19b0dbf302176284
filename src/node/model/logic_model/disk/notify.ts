import { Vorlix_NotifyCenterFunc } from "@/common/wire/messages";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, listOf, texts } from "@/node/model/logic_model/record";

export class Vorlix_NotifyCenterReq extends defineRecord({
  func: enumeration(Vorlix_NotifyCenterFunc.kGetNotifyList),
  corp_id: int64(),
  vid: int64(),
  before: int64(),
  limit: int32(),
  ids: texts(),
  read_id: int64(),
}) {}

/** A message. Its cards pass through to the page that draws them. */
class Vorlix_NotifyMsg extends defineRecord({ msg_id: int64(), msg_time: int32(), type: int32() }, { keepsUnknown: true }) {}

export class Vorlix_NotifyCenterRsp extends defineRecord({
  /** The oldest first. */
  items: listOf(Vorlix_NotifyMsg),
  has_more: boolean(),
  unread: int32(),
}) {}

export const notifyEndpoints = {
  notifycenter: defineEndpoint<Vorlix_NotifyCenterReq, Vorlix_NotifyCenterRsp>("disk/notifycenter", Vorlix_NotifyCenterRsp),
};
