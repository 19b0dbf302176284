import { Vorlix_ListFunc } from "@/common/wire/messages";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { defineRecord, enumeration, int32, int64 } from "@/node/model/logic_model/record";

export class Vorlix_ListReq extends defineRecord({
  func: enumeration(Vorlix_ListFunc.kSyncMsgsByMtime),
  mtime: int32(),
  vid: int64(),
  start: int32(),
  limit: int32(),
}) {}

export class Vorlix_ListRsp extends defineRecord({}) {}

export const msg = {
  list: defineEndpoint<Vorlix_ListReq, Vorlix_ListRsp>("msg/list", Vorlix_ListRsp),
};
