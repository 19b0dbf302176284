import { FromType, ProductType } from "@/common/wire/driveService";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int64, text } from "@/node/model/logic_model/record";

export type Vorlix_LoginReq = InstanceType<typeof Vorlix_LoginReq>;
export const Vorlix_LoginReq = defineRecord({
  product: enumeration(ProductType.kUnknowProduct),
  from: enumeration(FromType.kUnknowFrom),
  vid: int64(),
  st: text(),
  /** "<code>|<vcode>" of the host app. */
  code: text(),
  appid: text(),
  corpid: int64(),
  pwd: text(),
  redirect_url: text(),
  platform: text(),
  token: text(),
  /** Asks for a token for later sign-ins, which comes back in `pwd`. */
  need_pwd: boolean(),
});

export type Vorlix_LoginRsp = InstanceType<typeof Vorlix_LoginRsp>;
export const Vorlix_LoginRsp = defineRecord({
  uin: int64(),
  vid: int64(),
  corp_id: int64(),
  sid: text(),
  skey: text(),
  ticket_key: text(),
  pwd: text(),
  hxticket: text(),
  is_personal_corp: boolean(),
  /** The same as `corp_id`, which older servers send instead. */
  corpid: int64(),
  vluin: int64(),
});

/** The endpoints that open and renew sessions. */
export const disklogin = {
  login: defineEndpoint<Vorlix_LoginReq, Vorlix_LoginRsp>("disklogin/login", Vorlix_LoginRsp),
};
