import { Vorlix_FilehubFunc, Vorlix_MyFilesFunc } from "@/common/wire/fileServices";
import {
  Vldiskfilecomm_OpType,
  Vorlix_DownloadFunc,
  Vorlix_FileCreateFunc,
  Vorlix_GetFileLocationFunc,
  Vorlix_NewFileMgrFunc,
  Vorlix_ReportAddrFunc,
  Vorlix_ReturnType,
} from "@/common/wire/files";
import { Vldiskfilecomm_DocPathInfo, Vldiskfilecomm_IpAddPort, Vorlix_FileInfo } from "@/node/model/logic_model/diskcomm";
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

export class Vorlix_NewFileMgrReq extends defineRecord({
  func: enumeration(Vorlix_NewFileMgrFunc.kGetFileListWithSpace),
  vid: int64(),
  corp_id: int64(),
  space_id: text(),
  /** The space's id at its top. */
  father_id: text(),
  file_id: text(),
  file_ids: texts(),
  doc_id: text(),
  /** The last known state of a list; 0 asks for all of it. */
  seq: int32(),
  start: int32(),
  limit: int32(),
  return_recent_files: boolean(),
  /** The ids that the client knows in a folder, as Base64 text. */
  incremental: text(),
  /** Nobody waits for the answer. */
  bg_call: boolean(),
  new_name: text(),
  star: boolean(),
  async: boolean(),
  /** Milliseconds. */
  timestamp: int32(),
  replace: boolean(),
}) {}

/** Something that a member did with a file. */
class Vorlix_CgiOperRecord extends defineRecord(
  {
    oper_vid: int64(),
    oper_type: int32(),
    file_name: text(),
    file_id: text(),
    store_id: text(),
    oper_time: int32(),
    file_size: int64(),
    father_name: text(),
    share_auth: anything(),
    oper_avatar: text(),
    oper_name: text(),
    ver: int32(),
    content: text(),
    param_json: text(),
    oper_corp_name: text(),
    oper_is_personal: boolean(),
    id_type: int32(),
  },
  { keepsUnknown: true },
) {}

export class Vorlix_NewFileMgrRsp extends defineRecord({
  files: listOf(Vorlix_FileInfo),
  /** Of a folder's list: entries that belong to the member alone. */
  self_files: listOf(Vorlix_FileInfo),
  file: optional(nested(Vorlix_FileInfo)),
  seq: int32(),
  /** Of a copy or move that goes on at the server. */
  task_id: text(),
  scheme_code: text(),
  // One entry a requested file.
  hx_store_id: texts(),
  file_forward_infos: anything(),
  cgi_oper_record_list: listOf(Vorlix_CgiOperRecord),
  restore_path: text(),
  father_delete: boolean(),
  // From the space down to the file.
  father_name: texts(),
  father_id: texts(),
  doc_path_list: nested(Vldiskfilecomm_DocPathInfo),
  // Of a permanent deletion: items without the right to it, deleted ones, all.
  no_auth_cnt: int32(),
  affected: int32(),
  req_cnt: int32(),
}) {}

export class Vorlix_FileCreateReq extends defineRecord({
  func: enumeration(Vorlix_FileCreateFunc.kNewCreateDir),
  vid: int64(),
  corp_id: int64(),
  space_id: text(),
  father_id: text(),
  name: text(),
  /** Seconds. */
  timestamp: int32(),
  tpl_id: text(),
  size: int64(),
  sha: text(),
  md5: text(),
  encry_size: int64(),
  encry_key: text(),
  store_id: text(),
  file_id: text(),
  batch_upload: boolean(),
  // A new version of a file that was made from the one named here.
  update: boolean(),
  update_file_id: text(),
  update_store_id: text(),
  update_conflict_bg: boolean(),
}) {}

/** An online document made from a template. */
export class Vorlix_CreateDocByTplReq extends defineRecord({
  /** Whose template it is. */
  func: int32(),
  vid: int64(),
  corp_id: int64(),
  father_id: text(),
  space_id: text(),
  name: text(),
  /** Seconds. */
  timestamp: int32(),
  /** The template. */
  doc_id: text(),
}) {}

export class Vorlix_FileCreateRsp extends defineRecord({
  new_file_2: optional(nested(Vorlix_FileInfo)),
  /** The document made from a template. */
  item: optional(nested(Vorlix_FileInfo)),
  doc_path: text(),
  // Where the content of a new file goes.
  dns: text(),
  url: text(),
  key: text(),
  store_id: text(),
  is_exist: boolean(),
  /** The server has a newer version than the one that was changed: it keeps both. */
  update_conflict: boolean(),
  conflict_file_2: optional(nested(Vorlix_FileInfo)),
}) {}

export class Vorlix_QueryTaskResultReq extends defineRecord({
  vid: int64(),
  corp_id: int64(),
  task_id: text(),
}) {}

export class Vorlix_QueryTaskResultRsp extends defineRecord({
  finish: boolean(),
  err_code: int32(),
  files: listOf(Vorlix_FileInfo),
  ctime: int32(),
  etime: int32(),
  affected: int32(),
  copy_fail_files: listOf(Vorlix_FileInfo),
}) {}

/** What every app may tell the server with a request; this one leaves it to the headers. */
class VLAppReqBase extends defineRecord({}) {}

export class Vorlix_DownloadReq extends defineRecord({
  vid: int64(),
  corpid: int64(),
  fileid: text(),
  id: text(),
  return_type: enumeration(Vorlix_ReturnType.kReturn302),
  func: enumeration(Vorlix_DownloadFunc.kOldDownload),
  file_id: text(),
  store_id: text(),
  no_add_record: boolean(),
  base: nested(VLAppReqBase),
  file_ids: texts(),
}) {}

/** The address of a content, and the cookie to fetch it with. */
export class Vorlix_DownloadItem extends defineRecord({
  url: text(),
  cookie_name: text(),
  cookie_value: text(),
}) {}

class Vorlix_DownloadRsp extends defineRecord({
  item: nested(Vorlix_DownloadItem),
  /** Of a virus check. */
  flag: int32(),
}) {}

export class Vorlix_GetFileLocationReq extends defineRecord({
  corp_id: int64(),
  vid: int64(),
  file_id: text(),
  func: enumeration(Vorlix_GetFileLocationFunc.kGetIpList),
}) {}

class Vorlix_GetFileLocationRsp extends defineRecord({
  /** Devices that hold the file. */
  net_addr_list: listOf(Vldiskfilecomm_IpAddPort),
  /** Lets this device fetch the file from them. */
  token: text(),
}) {}

export class Vorlix_ReportAddrReq extends defineRecord({
  vid: int64(),
  corp_id: int64(),
  /** This device. */
  net_addr: nested(Vldiskfilecomm_IpAddPort),
  func: enumeration(Vorlix_ReportAddrFunc.kReportAddr),
  file_id: text(),
  file_ids: texts(),
}) {}

class Vorlix_ReportAddrRsp extends defineRecord({}) {}

/** A member's recent and starred files. */
export class Vorlix_MyFilesReq extends defineRecord({
  func: enumeration(Vorlix_MyFilesFunc.kGetRecentFiles),
  vid: int64(),
  corp_id: int64(),
  /** 0 asks for all. */
  limit: int32(),
  file_ids: texts(),
  file_id: text(),
  oper_type: enumeration(Vldiskfilecomm_OpType.kOpUnknow),
  store_id: text(),
}) {}

export class Vorlix_MyFilesRsp extends defineRecord({
  files: listOf(Vorlix_FileInfo),
}) {}

/** The folder whose files are deleted after a while. */
export class Vorlix_FilehubReq extends defineRecord({
  func: enumeration(Vorlix_FilehubFunc.kGetExpiringFiles),
  vid: int64(),
  corp_id: int64(),
  /** Seconds. */
  expire_time: int32(),
}) {}

export class Vorlix_FilehubRsp extends defineRecord({
  filehub_expire_files: listOf(Vorlix_FileInfo),
}) {}

export const fileEndpoints = {
  myfiles: defineEndpoint<Vorlix_MyFilesReq, Vorlix_MyFilesRsp>("disk/myfiles", Vorlix_MyFilesRsp),
  filehub: defineEndpoint<Vorlix_FilehubReq, Vorlix_FilehubRsp>("disk/filehub", Vorlix_FilehubRsp),
  newfilemgr: defineEndpoint<Vorlix_NewFileMgrReq, Vorlix_NewFileMgrRsp>("disk/newfilemgr", Vorlix_NewFileMgrRsp),
  filecreate: defineEndpoint<Vorlix_FileCreateReq, Vorlix_FileCreateRsp>("disk/filecreate", Vorlix_FileCreateRsp),
  createDocByDocTpl: defineEndpoint<Vorlix_CreateDocByTplReq, Vorlix_FileCreateRsp>(
    "doc/create_doc_by_doctpl",
    Vorlix_FileCreateRsp,
  ),
  querytaskresult: defineEndpoint<Vorlix_QueryTaskResultReq, Vorlix_QueryTaskResultRsp>(
    "disk/querytaskresult",
    Vorlix_QueryTaskResultRsp,
  ),
  download: defineEndpoint<Vorlix_DownloadReq, Vorlix_DownloadRsp>("disk/download", Vorlix_DownloadRsp),
  getfilelocation: defineEndpoint<Vorlix_GetFileLocationReq, Vorlix_GetFileLocationRsp>(
    "disk/getfilelocation",
    Vorlix_GetFileLocationRsp,
  ),
  reportaddr: defineEndpoint<Vorlix_ReportAddrReq, Vorlix_ReportAddrRsp>("disk/reportaddr", Vorlix_ReportAddrRsp),
};
