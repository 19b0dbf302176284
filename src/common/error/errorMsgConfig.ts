import { DriveResult } from "@/common/wire/results";

/** Codes of failed calls, the same in every process. The negative thousands from -5000 on are ours, the others the server's. */
export const ErrorCode = {
  OutSession: -20002,
  JsonParseParamsError: -5000,
  ModuleNameError: -5001,
  MethodNameError: -5002,
  JsonStringfyResultError: -5003,
  ServiceError: -5004,
  LettrioFileWasDeleted: -5005,
  getDocInfoByShareCodeError: -5006,
  SignedOut: -5007,
  PictureTooLarge: -5010,
  eVLErrKvFail: -5008,
  OutcomeUnknown: -5009,
  /** Without a text in the table: much is asked of Halyx that the member has not begun. */
  HalyxGone: -5011,
  eVLErrDiskOverCapacity: -9003,
  eVLErrDiskBanByMng: -9048,
  eVLErrDiskCargonSvrFail: -28041,
} as const;

const tryLater = "操作失败，请稍候重试";
const systemFailure = "系统失败，请稍候重试";

/** What a member reads for a code. */
export const cn: ReadonlyMap<number, string> = new Map<number, string>([
  [ErrorCode.JsonParseParamsError, tryLater],
  [ErrorCode.ModuleNameError, tryLater],
  [ErrorCode.MethodNameError, tryLater],
  [ErrorCode.JsonStringfyResultError, tryLater],
  [ErrorCode.ServiceError, tryLater],
  [ErrorCode.PictureTooLarge, "图片上传限制10M"],
  [ErrorCode.OutcomeUnknown, "连接中断，操作可能已完成，请确认后再重试"],
  [ErrorCode.LettrioFileWasDeleted, "文档已被删除"],
  [ErrorCode.getDocInfoByShareCodeError, "通过 sharecode 获取文档信息失败"],
  [ErrorCode.SignedOut, "登录信息已过期，请重新登录"],
  [ErrorCode.eVLErrKvFail, tryLater],
  [ErrorCode.eVLErrDiskOverCapacity, "操作失败，企业容量已满"],
  [ErrorCode.eVLErrDiskBanByMng, "系统限制，暂无权限"],
  [ErrorCode.eVLErrDiskCargonSvrFail, tryLater],
  [DriveResult.mobileInUse, "手机已激活，不能修改"],
  [DriveResult.mobileTaken, "手机号已被企业其他成员占用"],
  [DriveResult.emailTaken, "邮箱地址已被企业其他成员占用"],
  [DriveResult.accountTaken, "账号已被企业其他成员占用"],
  [DriveResult.wrongMobile, "请填写正确的手机号"],
  [DriveResult.tooManyMembers, "超过企业限制人数"],
  [DriveResult.departmentNotKept, "内部错误，请稍候重试"],
  [DriveResult.departmentNameTaken, "组织名已存在"],
  [-1, systemFailure],
  [-202, systemFailure],
]);
