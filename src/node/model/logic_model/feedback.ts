/*
 * Declares the records with which feedback and support messages are listed, added and given files,
 * and ties each request class to its reply in one endpoint table. Three of the four entries share
 * a path and a request class, so `func` in the request has to say what is wanted; a request built
 * without it holds `kGetFeedbackList`, whichever entry it is passed to.
 */
import { FeedbackFileType, FeedbackFunction, SupportContent, Vorlix_FeedbackFunc } from "@/common/wire/feedback";
import { feedbackPath } from "@/common/wire/reports";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, listOf, nested, text, texts } from "@/node/model/logic_model/record";

/**
 * Spread into both the request and the listed feedback, so a field added or renamed here changes
 * what is sent as well as what is read.
 */
const feedbackFields = {
  /** In seconds. */
  bug_time: int32(),
  content: text(),
  is_recurrent: boolean(),
  function_id: enumeration(FeedbackFunction.nimbra),
  images: texts(),
};

/**
 * With only `vid: "12"` set, `corp_id` and `after` are left out because empty ids are not sent,
 * while `bug_time: 0`, `content: ""` and the other defaults do travel.
 */
export class Vorlix_FeedbackMgrReq extends defineRecord({
  func: enumeration(Vorlix_FeedbackFunc.kGetFeedbackList),
  corp_id: int64(),
  vid: int64(),
  ...feedbackFields,
  content_type: enumeration(SupportContent.text),
  /** The id of a message. */
  after: int64(),
}) {}

class Vorlix_Feedback extends defineRecord({ id: int64(), ...feedbackFields }) {}

class Vorlix_FeedbackListRsp extends defineRecord({ msgs: listOf(Vorlix_Feedback) }) {}

class Vorlix_SupportMessage extends defineRecord({
  id: int64(),
  /** In seconds. */
  time: int32(),
  content: text(),
  content_type: enumeration(SupportContent.text),
  msg_type: int32(),
  deal_user: text(),
  deal_status: int32(),
  pid: int64(),
  image_url: text(),
}) {}

class Vorlix_SupportListRsp extends defineRecord({ msgs: listOf(Vorlix_SupportMessage), unread: int32() }) {}

class Vorlix_FeedbackAddRsp extends defineRecord({ id: int64() }) {}

/**
 * The keys are wire names: the company is `corpid` here but `corp_id` in the manager request, so
 * the two can't share a table.
 */
export class Vorlix_FeedbackFileBase extends defineRecord({
  product_id: int32(1),
  function_id: int32(1),
  corpid: int64(),
  vid: int64(),
  cli_type: int32(),
  ver: text(),
  device_info: text(),
  file_type: enumeration(FeedbackFileType.picture),
}) {}

/**
 * `base` starts as a full record of defaults, so it is sent even when the caller sets none of it.
 */
export class Vorlix_FeedbackFileReq extends defineRecord({
  /** Base64. */
  file_content: text(),
  file_name: text(),
  base: nested(Vorlix_FeedbackFileBase),
}) {}

class Vorlix_FeedbackFileRsp extends defineRecord({ url: text() }) {}

const mgrPath = "feedback/feedbackmgr";

/** Where members reach the maker's support. */
export const feedback = {
  list: defineEndpoint<Vorlix_FeedbackMgrReq, Vorlix_FeedbackListRsp>(mgrPath, Vorlix_FeedbackListRsp),
  messages: defineEndpoint<Vorlix_FeedbackMgrReq, Vorlix_SupportListRsp>(mgrPath, Vorlix_SupportListRsp),
  add: defineEndpoint<Vorlix_FeedbackMgrReq, Vorlix_FeedbackAddRsp>(mgrPath, Vorlix_FeedbackAddRsp),
  upload: defineEndpoint<Vorlix_FeedbackFileReq, Vorlix_FeedbackFileRsp>(feedbackPath.slice(1), Vorlix_FeedbackFileRsp),
};
