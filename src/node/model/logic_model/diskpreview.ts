import { Vorlix_ConvertEngine, Vorlix_FromType, Vorlix_PreviewFunc, Vorlix_ViewFileFunc } from "@/common/wire/documents";
import { defineEndpoint, type RestClient } from "@/node/model/logic_model/endpoint";
import { boolean, defineRecord, enumeration, int64, text } from "@/node/model/logic_model/record";

export class Vorlix_PreviewReq extends defineRecord({
  func: enumeration(Vorlix_PreviewFunc.kPreviewOutHtml),
  from: enumeration(Vorlix_FromType.kWeb),
  vid: int64(),
  corp_id: int64(),
  force: boolean(),
  engine: enumeration(Vorlix_ConvertEngine.kUnknowConvertEngine),
  file_id: text(),
  store_id: text(),
  share_code: text(),
  password: text(),
  thumbnail: boolean(),
}) {}

export class Vorlix_PreviewRsp extends defineRecord({
  /** The page. */
  data: text(),
  key: text(),
  url: text(),
}) {}

class Vorlix_ViewFileReq extends defineRecord({
  func: enumeration(Vorlix_ViewFileFunc.kGetFileByPath),
  from: enumeration(Vorlix_FromType.kWeb),
  vid: int64(),
  corp_id: int64(),
  key: text(),
  path: text(),
  password: text(),
  force: boolean(),
  engine: enumeration(Vorlix_ConvertEngine.kUnknowConvertEngine),
}) {}

class Vorlix_ViewFileRsp extends defineRecord({
  key: text(),
  url: text(),
}) {}

export class Vorlix_ConvertReq extends defineRecord({
  from: enumeration(Vorlix_FromType.kWeb),
  vid: int64(),
  corp_id: int64(),
  file_id: text(),
  store_id: text(),
  share_code: text(),
}) {}

class Vorlix_ConvertRsp extends defineRecord({ data: text() }, { keepsUnknown: true }) {}

/** Files as pages. */
export const diskpreview = {
  /** Answers the reply as it comes, head and body. */
  preview: (client: RestClient, request: Vorlix_PreviewReq) =>
    client.post("diskpreview/preview", request.convertToBigIntSafeJsonObject(), Vorlix_PreviewRsp.restTransformResponse),
  viewfile: defineEndpoint<Vorlix_ViewFileReq, Vorlix_ViewFileRsp>("diskpreview/viewfile", Vorlix_ViewFileRsp),
  convert: defineEndpoint<Vorlix_ConvertReq, Vorlix_ConvertRsp>("diskpreview/convert", Vorlix_ConvertRsp),
};
