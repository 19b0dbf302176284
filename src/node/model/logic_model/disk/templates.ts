import { Vlformcomm_FormStatus, Vorlix_DocTplMgrFunc } from "@/common/wire/documents";
import { Vlformcomm_FormQuestion } from "@/node/model/logic_model/formcomm";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, listOf, nested, text } from "@/node/model/logic_model/record";

export class Vorlix_DocTplMgrReq extends defineRecord({
  func: enumeration(Vorlix_DocTplMgrFunc.kOpenTplList),
  vid: int64(),
  corp_id: int64(),
}) {}

/** A template for online documents. The last fields are those of a form. */
export class Vorlix_DocTplItem extends defineRecord({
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
}) {}

/** A category of templates. */
export class Vorlix_ClsDocTplItem extends defineRecord({
  cata: text(),
  cata_order: int64(),
  tpl_item: listOf(Vorlix_DocTplItem),
}) {}

export class Vorlix_DocTplMgrRsp extends defineRecord({
  tpl_open_item: listOf(Vorlix_DocTplItem),
  tpl_word_item: listOf(Vorlix_ClsDocTplItem),
  tpl_excel_item: listOf(Vorlix_ClsDocTplItem),
  tpl_form_item: listOf(Vorlix_ClsDocTplItem),
}) {}

export const templateEndpoints = {
  doctplmgr: defineEndpoint<Vorlix_DocTplMgrReq, Vorlix_DocTplMgrRsp>("disk/doctplmgr", Vorlix_DocTplMgrRsp),
};
