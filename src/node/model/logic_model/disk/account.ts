import {
  Vldiskacctcomm_VlDiskCliType,
  Vorlix_GetInfoFunc,
  Vorlix_HomeFunc,
  Vorlix_PopUpCloseType,
  Vorlix_PopUpEffectApp,
  Vorlix_PopUpEffectTime,
  Vorlix_PopUpType,
  Vorlix_UserSettingFunc,
} from "@/common/wire/account";
import { Vorlix_ConfigFunc } from "@/common/wire/fileServices";
import { Vorlix_LogoutFunc } from "@/common/wire/session";
import { Vldiskacctcomm_UserSetting, Vorlix_Member } from "@/node/model/logic_model/diskcomm";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import {
  anything,
  boolean,
  defineRecord,
  enumeration,
  int32,
  int64,
  listOf,
  nested,
  optional,
  text,
  texts,
} from "@/node/model/logic_model/record";

export class Vorlix_HomeReq extends defineRecord({
  func: enumeration(Vorlix_HomeFunc.kGetBriefInfo),
  corpid: int64(),
  vid: int64(),
  seq: int32(),
  wakeup: boolean(),
}) {}

/** The account with its profile, whose further fields are kept. */
class Vorlix_Account extends defineRecord(
  { uin: int64(), nickname: text(), avatar: text(), mobile: text() },
  { keepsUnknown: true },
) {}

export class Vorlix_CorpInfo extends defineRecord({
  name: text(),
  corpid: int64(),
  /** The account's member id in that company. */
  vid: int64(),
  logo: text(),
  acct_type: int32(),
  is_personal_corp: boolean(),
}) {}

export class Vorlix_HomeRsp extends defineRecord({
  account: optional(nested(Vorlix_Account)),
  corp_list: listOf(Vorlix_CorpInfo),
  /** Opens the store of the company's directory. */
  ukey: text(),
}) {}

export class Vorlix_GetCorpStatisticReq extends defineRecord({
  corp_id: int64(),
  vid: int64(),
}) {}

/** What a server does not tell stays as it is known. */
export class Vorlix_GetCorpStatisticRsp extends defineRecord({
  self_space_capacity: optional(int64()),
  max_self_capacity: optional(int64()),
  cur_corp_capacity: optional(int64()),
  max_corp_capacity: optional(int64()),
  doc_default_path: optional(text()),
  filehub_path: optional(text()),
  /** Seconds. */
  filehub_expire_time: optional(int32()),
  acct_type: optional(int32()),
  rest_capacity_all: optional(int64()),
  rest_capacity_free: optional(int64()),
  rest_capacity_vip: optional(int64()),
  is_vip: optional(boolean()),
  vip_expired: optional(boolean()),
  capacity_unlimited: optional(boolean()),
  user_total_capacity: optional(int64()),
}) {}

export class Vorlix_UserSettingReq extends defineRecord({
  func: enumeration(Vorlix_UserSettingFunc.kGetUserSetting),
  cli: enumeration(Vldiskacctcomm_VlDiskCliType.kCliTypeComm),
  version: int32(),
  setting: nested(Vldiskacctcomm_UserSetting),
  has_show_guide_tips: boolean(),
  corp_id: int64(),
}) {}

export class Vorlix_UserSettingRsp extends defineRecord({
  setting: nested(Vldiskacctcomm_UserSetting),
  version: int32(),
}) {}

/** JSON texts, one a pinned file. */
export class Vorlix_DocTopInfo extends defineRecord({
  file_id: texts(),
}) {}

export class Vorlix_DocTopInfoReq extends defineRecord({
  vid: int64(),
  corp_id: int64(),
  func: enumeration(Vorlix_UserSettingFunc.kGetDocTopInfo),
  doc_top_info: optional(nested(Vorlix_DocTopInfo)),
}) {}

class Vorlix_DocTopInfoRsp extends defineRecord({
  doc_top_info: optional(nested(Vorlix_DocTopInfo)),
}) {}

export class Vorlix_GetInfoReq extends defineRecord({
  func: enumeration(Vorlix_GetInfoFunc.kGetIcon),
  vid: int64(),
  corpid: int64(),
  vids: texts(),
}) {}

export class Vorlix_GetInfoRsp extends defineRecord({
  members: listOf(Vorlix_Member),
  key: text(),
}) {}

/** The sign-in group has one of the same name that can't name the token to forget. */
export class Vorlix_LogoutReq extends defineRecord({
  func: enumeration(Vorlix_LogoutFunc.kLogoutApp),
  corpid: int64(),
  vid: int64(),
  /** The stored sign-in token, which the server then forgets. */
  pwd: text(),
  redirect_url: text(),
}) {}

class Vorlix_LogoutRsp extends defineRecord({}) {}

export class Vorlix_GetConfigReq extends defineRecord({
  func: enumeration(Vorlix_ConfigFunc.kGetConfig),
  vid: int64(),
  corp_id: int64(),
  task_ids: texts(),
  /** Closed notices count as seen too. */
  need_report: boolean(),
  /** The notices were seen and stay on view. */
  only_report: boolean(),
}) {}

/** A notice of the maker's. */
export class Vorlix_GetConfigRsp_PopUp extends defineRecord(
  {
    task_id: text(),
    vid: int64(),
    type: enumeration(Vorlix_PopUpType.kBannerPopUp),
    effect_app: enumeration(Vorlix_PopUpEffectApp.kBothDriveAndDoc),
    close_type: enumeration(Vorlix_PopUpCloseType.kCanNotClose),
    effect_time: enumeration(Vorlix_PopUpEffectTime.kOnceExposure),
  },
  { keepsUnknown: true },
) {}

class Vorlix_SpaceIcon extends defineRecord({
  index: int32(),
  icon_url: text(),
}) {}

export class Vorlix_GetConfigRsp extends defineRecord({
  canCreateSpace: boolean(),
  report_log: boolean(),
  reportLogDay: int32(),
  reportDb: boolean(),
  /** Named as the pages read it. */
  service_config: anything(),
  pop_ups: listOf(Vorlix_GetConfigRsp_PopUp),
  icon_list: listOf(Vorlix_SpaceIcon),
  /** Large files may come from other devices of the network. */
  p2p: boolean(),
}) {}

export const accountEndpoints = {
  getconfig: defineEndpoint<Vorlix_GetConfigReq, Vorlix_GetConfigRsp>("disk/getconfig", Vorlix_GetConfigRsp),
  home: defineEndpoint<Vorlix_HomeReq, Vorlix_HomeRsp>("disk/home", Vorlix_HomeRsp),
  getcorpstatistic: defineEndpoint<Vorlix_GetCorpStatisticReq, Vorlix_GetCorpStatisticRsp>(
    "disk/getcorpstatistic",
    Vorlix_GetCorpStatisticRsp,
  ),
  usersetting: defineEndpoint<Vorlix_UserSettingReq, Vorlix_UserSettingRsp>("disk/usersetting", Vorlix_UserSettingRsp),
  /** The list of pinned files, at the same address. */
  doctopinfo: defineEndpoint<Vorlix_DocTopInfoReq, Vorlix_DocTopInfoRsp>("disk/usersetting", Vorlix_DocTopInfoRsp),
  getinfo: defineEndpoint<Vorlix_GetInfoReq, Vorlix_GetInfoRsp>("disk/getinfo", Vorlix_GetInfoRsp),
  logout: defineEndpoint<Vorlix_LogoutReq, Vorlix_LogoutRsp>("disk/logout", Vorlix_LogoutRsp),
};
