import {
  Vorlix_ActiveFunc,
  Vorlix_ContactUsFunc,
  Vorlix_MemberMgrFunc,
  Vorlix_MoveOperation,
  Vorlix_PartyMgrFunc,
  Vorlix_SmsCodeType,
} from "@/common/wire/directory";
import { Vorlix_FromType } from "@/common/wire/documents";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { HXCORPLOGIC_Patch, Hxinnerbroker_HYAccount } from "@/node/model/logic_model/hxcorplogic";
import { boolean, defineRecord, enumeration, int32, int64, listOf, nested, text, texts } from "@/node/model/logic_model/record";

export class Vorlix_MemberMgrReq extends defineRecord({
  func: enumeration(Vorlix_MemberMgrFunc.kAddMember),
  corp_id: int64(),
  /** The administrator who acts. */
  vid: int64(),
  account: nested(Hxinnerbroker_HYAccount),
  party_ids: texts(),
  /** Members to delete. */
  vids: texts(),
  /** The member to refresh. */
  get_vid: int64(),
  op: enumeration(Vorlix_MoveOperation.kMoveUp),
  party_id: int64(),
}) {}

class Vorlix_MemberMgrRsp extends defineRecord({
  vid: int64(),
  del_vids: texts(),
  del_party_ids: texts(),
  patch_list: listOf(HXCORPLOGIC_Patch),
}) {}

export class Vorlix_PartyMgrReq extends defineRecord({
  func: enumeration(Vorlix_PartyMgrFunc.kAddParty),
  corp_id: int64(),
  /** The administrator who acts. */
  vid: int64(),
  party_name: text(),
  /** Departments to delete. */
  party_ids: texts(),
  party_id: int64(),
  parent_party_id: int64(),
  op: enumeration(Vorlix_MoveOperation.kMoveUp),
}) {}

class Vorlix_PartyMgrRsp extends defineRecord({
  party_id: int64(),
  patch_list: listOf(HXCORPLOGIC_Patch),
}) {}

export class Vorlix_CheckAuthReq extends defineRecord({
  vid: int64(),
  corp_id: int64(),
}) {}

class Vorlix_CheckAuthRsp extends defineRecord({
  is_manager: int32(),
  is_diskcorp: boolean(),
  is_partner: boolean(),
  is_sub_admin: int32(),
}) {}

export class Vorlix_GetSettingReq extends defineRecord({
  corpid: int64(),
  vid: int64(),
}) {}

/** How the company has set up its drive. */
export class Vorlix_GetSettingRsp extends defineRecord({
  disk_open: boolean(),
  staff_space: boolean(),
  personal_space: boolean(),
  max_personal_capacity: int32(),
  corp_capacity: int32(),
  halyx_active: boolean(),
  file_share_ban: boolean(),
  file_share_external: boolean(),
  max_personal_capacity_size_type: int32(),
  cur_corp_capacity: int64(),
}) {}

export class Vorlix_ActiveReq extends defineRecord({
  func: enumeration(Vorlix_ActiveFunc.kGetProfileInfo),
  corpid: int64(),
  vid: int64(),
  name: text(),
}) {}

class Vorlix_ActiveRsp extends defineRecord({
  name: text(),
}) {}

export class Vorlix_SmsCodeReq extends defineRecord({
  phone: text(),
  country_code: text(),
  type: enumeration(Vorlix_SmsCodeType.kVlDiskRegisterCorp),
}) {}

export class Vorlix_SmsCodeRsp extends defineRecord({
  code: text(),
}) {}

/** Binds the phone to the account, with the code that was sent to it. */
export class Vorlix_BindMobileReq extends defineRecord({
  phone: text(),
  country_code: text(),
  code: text(),
}) {}

class Vorlix_BindMobileRsp extends defineRecord({}) {}

export class Vorlix_GetTokenReq extends defineRecord({
  corp_id: int64(),
  vid: int64(),
  from: enumeration(Vorlix_FromType.kPc),
}) {}

export class Vorlix_GetTokenRsp extends defineRecord({
  /** Opens the company's administration console once. */
  st: text(),
}) {}

export class Vorlix_ContactUsReq extends defineRecord({
  corp_id: int64(),
  vid: int64(),
  func: enumeration(Vorlix_ContactUsFunc.kContactUsAdmin),
}) {}

export class Vorlix_ContactUsRsp extends defineRecord({
  room_name: text(),
  room_id: int64(),
  str_room_id: text(),
  is_first_time: boolean(),
  feedback_url: text(),
}) {}

export class Vorlix_InviteReq extends defineRecord({
  corpid: int64(),
  vid: int64(),
}) {}

/** Whoever opens it joins the company. */
export class Vorlix_InviteRsp extends defineRecord({
  invite_url: text(),
  /** A picture of the same. */
  invite_qrcode_url: text(),
}) {}

/** The company's administration. */
export const diskmng = {
  invite: defineEndpoint<Vorlix_InviteReq, Vorlix_InviteRsp>("diskmng/invite", Vorlix_InviteRsp),
  membermgr: defineEndpoint<Vorlix_MemberMgrReq, Vorlix_MemberMgrRsp>("diskmng/membermgr", Vorlix_MemberMgrRsp),
  partymgr: defineEndpoint<Vorlix_PartyMgrReq, Vorlix_PartyMgrRsp>("diskmng/partymgr", Vorlix_PartyMgrRsp),
  checkauth: defineEndpoint<Vorlix_CheckAuthReq, Vorlix_CheckAuthRsp>("diskmng/checkauth", Vorlix_CheckAuthRsp),
  getsetting: defineEndpoint<Vorlix_GetSettingReq, Vorlix_GetSettingRsp>("diskmng/getsetting", Vorlix_GetSettingRsp),
  active: defineEndpoint<Vorlix_ActiveReq, Vorlix_ActiveRsp>("diskmng/active", Vorlix_ActiveRsp),
  smscode: defineEndpoint<Vorlix_SmsCodeReq, Vorlix_SmsCodeRsp>("diskmng/smscode", Vorlix_SmsCodeRsp),
  bindmobile: defineEndpoint<Vorlix_BindMobileReq, Vorlix_BindMobileRsp>("diskmng/bindmobile", Vorlix_BindMobileRsp),
  gettoken: defineEndpoint<Vorlix_GetTokenReq, Vorlix_GetTokenRsp>("diskmng/gettoken", Vorlix_GetTokenRsp),
  contactus: defineEndpoint<Vorlix_ContactUsReq, Vorlix_ContactUsRsp>("diskmng/contactus", Vorlix_ContactUsRsp),
};
