/*
 * English for signing in through Halyx: the welcome, the progress, and the reasons why a session
 * ended or could not begin. The keys are whole Chinese texts, so a text reworded in the code needs
 * its key changed here too.
 */
import type { signIn as sameKeys } from "@/common/texts/zh-TW/signIn";

/**
 * A key that the zh-TW table has and this one lacks fails the type check. Only the type is
 * imported, so this file loads no zh-TW text at run time.
 */
export const signIn: Record<keyof typeof sameKeys, string> = {
  欢迎使用Nimbra: "Welcome to Nimbra",
  "请先打开并登录Halyx，Nimbra将使用同一帐号": "Open Halyx and sign in there. Nimbra uses the same account.",
  当前企业尚未开通Nimbra: "Nimbra is not enabled for your organization",
  请联系企业管理员开通后重试: "Ask your administrator to enable it, then retry.",
  登录Halyx: "Sign in with Halyx",
  "正在登录...": "Signing in...",
  当前网络不可用: "Network unavailable",
  "新的Halyx帐号已登录，请重新登录": "Another Halyx account has signed in. Sign in again.",
  本设备已被强制退出: "This device has been signed out",
  企业已被解散: "The organization has been disbanded",
  你已被管理员禁用登录: "Your administrator has disabled your sign-in",
  你已被管理员移出企业: "Your administrator has removed you from the organization",
  "登录信息已过期，请重新登录": "Your session has expired. Sign in again.",
  "你已退出Halyx，请重新登录": "You have signed out of Halyx. Sign in again.",
  "登录失败，系统证书已过期": "Sign-in failed: the system certificate has expired",
  "数据库文件已被损坏，请重新登录": "The database file is damaged. Sign in again.",
  "通讯录数据库校验不通过，请重新登录": "The directory database failed its check. Sign in again.",
  网络代理连接失败: "Connection to the proxy failed",
  "未加入任何企业，请重新登录": "You are not in any organization. Sign in again.",
  Halyx授权登录失败: "Sign-in through Halyx failed",
};
