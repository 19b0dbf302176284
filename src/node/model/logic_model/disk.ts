/*
 * Describes the requests and answers of three server calls: the account with its companies, the
 * list of spaces, and signing out. Each record is a runtime value made by defineRecord, with a
 * type of the same name taken from its instances. The endpoints at the end join a path with both
 * types and hand over the answer's record as a value.
 */
import { AuthType, HomeFunc, LogoutFunc, SpaceMgrFunc, SpaceType } from "@/common/wire/driveService";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int32, int64, listOf, nested, text } from "@/node/model/logic_model/record";

/**
 * Types and values have separate namespaces, so one import of this name brings both the record and
 * the type of its instances.
 */
export type Vorlix_HomeReq = InstanceType<typeof Vorlix_HomeReq>;
export const Vorlix_HomeReq = defineRecord({
  func: enumeration(HomeFunc.kGetBriefInfo),
  corpid: int64(),
  vid: int64(),
  seq: int32(),
  wakeup: boolean(),
});

/**
 * Stands before the answer that nests it: these constants are evaluated in order as the module
 * loads, and an earlier use would throw.
 */
const Vorlix_Account = defineRecord({
  uin: int64(),
  nickname: text(),
  avatar: text(),
});

const Vorlix_CorpInfo = defineRecord({
  name: text(),
  corpid: int64(),
  /** The account's member id in that company. */
  vid: int64(),
  logo: text(),
  acct_type: int32(),
  is_personal_corp: boolean(),
});

export type Vorlix_HomeRsp = InstanceType<typeof Vorlix_HomeRsp>;
export const Vorlix_HomeRsp = defineRecord({
  account: nested(Vorlix_Account),
  corp_list: listOf(Vorlix_CorpInfo),
});

export type Vorlix_SpaceMgrReq = InstanceType<typeof Vorlix_SpaceMgrReq>;
export const Vorlix_SpaceMgrReq = defineRecord({
  func: enumeration(SpaceMgrFunc.kGetSpaceList),
  vid: int64(),
  corp_id: int64(),
});

const Vorlix_SpaceInfo = defineRecord({
  space_id: text(),
  type: enumeration(SpaceType.unset),
  name: text(),
  mtime: int32(),
  icon_url: text(),
  sticky_time: int32(),
  top_pos: int32(),
  pos: int32(),
  create_corp_id: int64(),
  shield: boolean(),
});

/** A space as the asking member sees it. */
export type Vorlix_MySpaceInfo = InstanceType<typeof Vorlix_MySpaceInfo>;
export const Vorlix_MySpaceInfo = defineRecord({
  auth: enumeration(AuthType.kUnknowAuth),
  cinfo: nested(Vorlix_SpaceInfo),
});

export type Vorlix_SpaceMgrRsp = InstanceType<typeof Vorlix_SpaceMgrRsp>;
export const Vorlix_SpaceMgrRsp = defineRecord({
  space_list: listOf(Vorlix_MySpaceInfo),
});

export type Vorlix_LogoutReq = InstanceType<typeof Vorlix_LogoutReq>;
export const Vorlix_LogoutReq = defineRecord({
  func: enumeration(LogoutFunc.kLogoutApp),
  corpid: int64(),
  vid: int64(),
  /** The stored sign-in token, which the server then forgets. */
  pwd: text(),
  redirect_url: text(),
});

export type Vorlix_LogoutRsp = InstanceType<typeof Vorlix_LogoutRsp>;
/**
 * Has no fields, yet must exist as a value for the endpoint to receive.
 */
export const Vorlix_LogoutRsp = defineRecord({});

/**
 * The request is named only as a type, which is gone at run time; the answer's record is passed as
 * well.
 */
export const disk = {
  home: defineEndpoint<Vorlix_HomeReq, Vorlix_HomeRsp>("disk/home", Vorlix_HomeRsp),
  spacemgr: defineEndpoint<Vorlix_SpaceMgrReq, Vorlix_SpaceMgrRsp>("disk/spacemgr", Vorlix_SpaceMgrRsp),
  logout: defineEndpoint<Vorlix_LogoutReq, Vorlix_LogoutRsp>("disk/logout", Vorlix_LogoutRsp),
};
