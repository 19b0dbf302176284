/** Why the member is here, by the `from` of the page's address, and what he reads. Other values have nothing to explain. */
export const sceneMessages: ReadonlyMap<string, string> = new Map([
  ["switchCompany", "新的Halyx帐号已登录，请重新登录"],
  ["beForcedQuit", "本设备已被强制退出"],
  ["beDisbandedCorp", "企业已被解散"],
  ["beDisabledInContact", "你已被管理员禁用登录"],
  ["beDeletedInContact", "你已被管理员移出企业"],
  ["reLogin", "登录信息已过期，请重新登录"],
  ["loginOut", "你已退出Halyx，请重新登录"],
  ["certificateFail", "登录失败，系统证书已过期"],
  ["wrongClock", "当前设备系统时间异常导致启动失败，可尝试调整至正确时间后再次启动Nimbra"],
  ["beSqliteFileIsBroken", "数据库文件已被损坏，请重新登录"],
  ["checkContactTicketFail", "通讯录数据库校验不通过，请重新登录"],
  ["netWorkError", "网络代理连接失败"],
  ["corpListIsNero", "未加入任何企业，请重新登录"],
  ["followHalyxLoginFail", "Halyx授权登录失败"],
  ["halyxGetVidFail", "Halyx授权登录失败"],
]);

/** These speak of Halyx. Who signs in without it has done it on purpose. */
const halyxScenes = new Set(["loginOut", "switchCompany"]);

export const standaloneSceneMessage = (from: string): string | undefined =>
  halyxScenes.has(from) ? undefined : sceneMessages.get(from);

/** The address with which the page starts over: a message is shown once and not again after a reload. */
export function addressForReload(address: string): string {
  return address
    .replace(/type=(?:fail|success)/g, "")
    .replace(/from=(\w+)/g, (whole, scene: string) => (sceneMessages.has(scene) ? "from=reload" : whole));
}

export function reloadLoginPage(): void {
  const address = addressForReload(location.href);
  if (address === location.href) location.reload();
  else location.assign(address);
}
