/*
 * Declares the records for reading, setting, pushing and marking the announcement of a space, and
 * ties each request to its reply under a path of its own. Most requests are put together from
 * shared field tables. The `content` fields pass text through unchanged, so the records themselves
 * do no Base64 coding.
 */
import { Vorlix_WhiteBoardFunc } from "@/common/wire/spaces";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, nested, text, texts } from "@/node/model/logic_model/record";

/**
 * Spread into four requests. Empty `corp_id` and `vid` are left out when sent, but an empty
 * `file_id` or `space_id` travels as empty text.
 */
const board = {
  type: enumeration(Vorlix_WhiteBoardFunc.kSpaceWhiteBoard),
  corp_id: int64(),
  vid: int64(),
  file_id: text(),
  space_id: text(),
};
/** Unless it is set, `content` travels as Base64 of its UTF-8, both ways. */
const encoding = { notUseBase64: boolean() };

/** What the server counts of a new announcement. */
export class Vorlix_SpaceNoticePublishMsg extends defineRecord({
  content_has_at: int32(),
  content_has_attach: int32(),
  publish_is_manager: int32(),
  folder_name: text(),
  folder_id: text(),
  folder_depth: int32(),
  space_name: text(),
}) {}

/**
 * `notUseBase64` is sent even when unset, as false.
 */
export class Vorlix_GetWhiteBoardReq extends defineRecord({ ...board, ...encoding }) {}
class Vorlix_GetWhiteBoardRsp extends defineRecord({ content: text(), vid: int64(), time: int32() }) {}

/**
 * `oss_msg` is never missing: unless the caller fills it, zeros and empty texts are sent.
 */
export class Vorlix_SetWhiteBoardReq extends defineRecord({
  ...board,
  ...encoding,
  content: text(),
  oss_msg: nested(Vorlix_SpaceNoticePublishMsg),
}) {}
class Vorlix_SetWhiteBoardRsp extends defineRecord({ res: int32() }) {}

/**
 * This has `content` but not the `notUseBase64` switch. The ids in both lists are sent as the
 * texts given, unlike `vid`, which becomes a BigInt.
 */
export class Vorlix_PushWhiteBoardReq extends defineRecord({
  ...board,
  push_vids: texts(),
  subtitle: text(),
  content: text(),
  jump_url: text(),
  push_all: boolean(),
  no_push_vids: texts(),
}) {}

/**
 * Four endpoints take this same request, so only the path tells asking for the read record,
 * setting it, notifying and listing members apart.
 */
export class Vorlix_NotifyWhiteBoardReq extends defineRecord(board) {}
/**
 * The key must keep this spelling: under another name the value would not be found and would read
 * as false.
 */
class Vorlix_ReadRecordRsp extends defineRecord({ has_readed: boolean() }) {}
class Vorlix_SpaceMemberListRsp extends defineRecord({ vids: texts() }) {}
/**
 * An empty table drops whatever keys a reply has.
 */
class EmptyRsp extends defineRecord({}) {}

export class Vorlix_UploadImgReq extends defineRecord({ corp_id: int64(), vid: int64(), img: text() }) {}
class Vorlix_UploadImgRsp extends defineRecord({ url: text() }) {}

/** Announcements of spaces. */
export const whiteboard = {
  getwhiteboard: defineEndpoint<Vorlix_GetWhiteBoardReq, Vorlix_GetWhiteBoardRsp>(
    "whiteboard/getwhiteboard",
    Vorlix_GetWhiteBoardRsp,
  ),
  setwhiteboard: defineEndpoint<Vorlix_SetWhiteBoardReq, Vorlix_SetWhiteBoardRsp>(
    "whiteboard/setwhiteboard",
    Vorlix_SetWhiteBoardRsp,
  ),
  getreadrecord: defineEndpoint<Vorlix_NotifyWhiteBoardReq, Vorlix_ReadRecordRsp>(
    "whiteboard/getreadrecord",
    Vorlix_ReadRecordRsp,
  ),
  setreadrecord: defineEndpoint<Vorlix_NotifyWhiteBoardReq, EmptyRsp>("whiteboard/setreadrecord", EmptyRsp),
  pushwhiteboard: defineEndpoint<Vorlix_PushWhiteBoardReq, EmptyRsp>("whiteboard/pushwhiteboard", EmptyRsp),
  notifywhiteboard: defineEndpoint<Vorlix_NotifyWhiteBoardReq, EmptyRsp>("whiteboard/notifywhiteboard", EmptyRsp),
  getspacememberlist: defineEndpoint<Vorlix_NotifyWhiteBoardReq, Vorlix_SpaceMemberListRsp>(
    "whiteboard/getspacememberlist",
    Vorlix_SpaceMemberListRsp,
  ),
  uploadimg: defineEndpoint<Vorlix_UploadImgReq, Vorlix_UploadImgRsp>("whiteboard/uploadimg", Vorlix_UploadImgRsp),
};
