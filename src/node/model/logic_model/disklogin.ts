import { Nimbra_FromType, Nimbra_ProductType } from "@/common/wire/session";
import { defineEndpoint } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int64, text } from "@/node/model/logic_model/record";

export class Vorlix_LoginReq extends defineRecord({
  product: enumeration(Nimbra_ProductType.kUnknowProduct),
  from: enumeration(Nimbra_FromType.kUnknowFrom),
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
}) {}

export class Vorlix_LoginRsp extends defineRecord({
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
}) {}

/** Opens and renews sessions. The disk group's record of a sign-out ends them: it names the token to forget. */
export const disklogin = {
  login: defineEndpoint<Vorlix_LoginReq, Vorlix_LoginRsp>("disklogin/login", Vorlix_LoginRsp),
};
