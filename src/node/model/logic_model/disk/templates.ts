import { Vlformcomm_FormStatus, Vorlix_DocTplMgrFunc } from "@/common/wire/documents";
import { Vlformcomm_FormQuestion } from "@/node/model/logic_model/formcomm";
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
} from "@/node/model/logic_model/record";

export class Vorlix_DocTplMgrReq extends defineRecord({
  func: enumeration(Vorlix_DocTplMgrFunc.kOpenTplList),
  vid: int64(),
  corp_id: int64(),
}) {}

/** A template for online documents. The last fields are those of a form. */
class Vorlix_DocTplItem extends defineRecord({
  tpl_id: text(),
  type: int32(),
  tpl_name: text(),
  thumbnail: text(),
  order: int64(),
  cata: text(),
  open_time: int64(),
  cata_order: int64(),
  tpl_lang: text(),
  mobile_thumbnail: text(),
  title: text(),
  desc: text(),
  enable_student_key: boolean(),
  status: enumeration(Vlformcomm_FormStatus.kFormUnknown),
  question: nested(Vlformcomm_FormQuestion),
  note: text(),
  /** 1 the maker's, 2 the company's, 3 the member's own. */
  user_level: optional(int32()),
}) {}

/** A category of templates. */
class Vorlix_ClsDocTplItem extends defineRecord({
  cata: text(),
  cata_order: int64(),
  tpl_item: listOf(Vorlix_DocTplItem),
}) {}

class Vorlix_DocTplMgrRsp extends defineRecord({
  tpl_open_item: listOf(Vorlix_DocTplItem),
  tpl_word_item: listOf(Vorlix_ClsDocTplItem),
  tpl_excel_item: listOf(Vorlix_ClsDocTplItem),
  tpl_form_item: listOf(Vorlix_ClsDocTplItem),
}) {}

/** `func` 1 lists all templates, 2 renames one, 3 deletes it. */
export class Vorlix_TplMgrReq extends defineRecord({
  func: int32(1),
  vid: int64(),
  corp_id: int64(),
  tpl_id: text(),
  name: text(),
}) {}

class Vorlix_TplMgrRsp extends defineRecord({
  tpl_info_all: listOf(Vorlix_DocTplItem),
  tpl_info_custom: listOf(Vorlix_DocTplItem),
}) {}

export const templateEndpoints = {
  doctplmgr: defineEndpoint<Vorlix_DocTplMgrReq, Vorlix_DocTplMgrRsp>("disk/doctplmgr", Vorlix_DocTplMgrRsp),
  tplmgr: defineEndpoint<Vorlix_TplMgrReq, Vorlix_TplMgrRsp>("doc/tplmgr", Vorlix_TplMgrRsp),
};
