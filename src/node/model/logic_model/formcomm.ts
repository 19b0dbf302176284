/*
 * Describes the questions of a form as records within records; only the outermost is exported, and
 * reading it builds the rest. None of them keeps unknown keys, so what the tables don't name is
 * lost on reading.
 */
import { Vlformcomm_ExceptionQuestionType, Vlformcomm_FormQuestionStatus, Vlformcomm_ReplyType } from "@/common/wire/documents";
import { boolean, defineRecord, enumeration, int32, int64, listOf, nested, text } from "@/node/model/logic_model/record";

/** One of the answers to choose from. */
class Vlformcomm_OptionItem extends defineRecord({
  key: int32(),
  value: text(),
  is_extend: boolean(),
}) {}

/** Where files go that are uploaded as an answer. */
class Vlformcomm_UploadFileInfo extends defineRecord({
  receive_vid: int64(),
  receive_space_id: text(),
  receive_dir_path: text(),
}) {}

/**
 * `upload_file_info` is a record even when the reply has none; an empty `receive_vid` shows that
 * no receiver was given.
 */
class Vlformcomm_FormQuestionItemExt extends defineRecord({
  h5_extend: text(),
  upload_file_info: nested(Vlformcomm_UploadFileInfo),
}) {}

/**
 * The parts stand above because `nested` and `listOf` take the classes while this one is being
 * declared.
 */
class Vlformcomm_FormQuestionItem extends defineRecord({
  question_id: int32(),
  title: text(),
  pos: int32(),
  status: enumeration(Vlformcomm_FormQuestionStatus.kFormQuestionUnknown),
  reply_type: enumeration(Vlformcomm_ReplyType.kReplyUnknown),
  must_reply: boolean(),
  note: text(),
  option_item: listOf(Vlformcomm_OptionItem),
  check_json: text(),
  e_question_type: enumeration(Vlformcomm_ExceptionQuestionType.kEQuestionUnknow),
  ext: nested(Vlformcomm_FormQuestionItemExt),
}) {}

export class Vlformcomm_FormQuestion extends defineRecord({
  items: listOf(Vlformcomm_FormQuestionItem),
}) {}
