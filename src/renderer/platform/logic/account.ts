/*
 * Gathers what pages ask about the account, the program and the connection to the other app. Facts
 * of the package come from the bridge or the build, current values are read from the shell's
 * published objects, and sign-in actions go by name over `invoke`. Nothing is cached: each reading
 * looks the account up anew. The caller gets the promises as they are and has to handle their
 * failures.
 */
import type { PageBridge } from "@/common/contract/pageBridge";
import type { InvokeClient } from "@/common/invoke";
import { buildInfo } from "@/common/packageFacts";
import type { GetGlobal } from "@/renderer/platform/getGlobal";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/platform/shell/Logic");

/** Who is signed in, and in which program. What answers at once is as the shell has it. */
export function createAccountLogic({ facts }: PageBridge, getGlobal: GetGlobal, invoke: InvokeClient) {
  // A function and not a constant, so that the lookup happens at each use and not when the logic
  // is created.
  const shell = () => getGlobal("mainProcessModule");
  const account = () => shell().loginAccount;
  return {
    getLumiqTime: (): number => getGlobal("mainWindowShownTime"),
    getLaunchAfterLoginPage: (): boolean => getGlobal("launchAfterLoginPage"),
    getVlSkey: (): string => account().vlSkey,
    getVlSid: (): string => account().vlSid,
    // The two ids are read by separate lookups. `corpId` of the account becomes `corpid` here, the
    // spelling that callers of this function get.
    getCorpInfo: (): { readonly corpid: string; readonly vid: string } => ({ corpid: account().corpId, vid: account().vid }),
    getDownloadDirectory: (): string | undefined => account().rootDirectory,
    getHalyxAppOnlineStatus: (): boolean => account().isHalyxAppOnline,
    getLoginAccount: account,
    getLoginDevice: () => {
      const { corpId, vid } = account();
      logger.info("getLoginDevice---loginAccount:", corpId, vid);
      // Called on the account itself, not on a function taken out of it, so that `this` stays
      // bound to the account.
      return account().getLoginDevice();
    },
    // These two ask by `invoke` and answer later, unlike `getCorpInfo` above, which returns its
    // value directly.
    asyncGetCorpInfo: () => invoke("loginAccount.getCorpInfo"),
    asyncGetUserInfo: () => invoke("loginAccount.getUserInfo"),

    loginOut: () => invoke("LoginManager.loginOut"),
    switchCompany: () => invoke("LoginManager.switchCompany"),
    // The text tells the login page's method why it was called; `switchCompany` and `loginOut`
    // have methods of their own and send none.
    reLogin: () => invoke("LoginManager.forceToLoginPage", "reLogin"),
    silentLogin: () => invoke("LoginManager.silentLogin"),

    getPackageVersion: (): string => facts.version,
    getPackageVersionCode: (): string => facts.versionCode,
    getBuildInfo: () => buildInfo,
    getConfig: () => getGlobal("BaseController").getConfig(),
    getNodeServerState: () => getGlobal("BaseController").getNodeServerState(),

    // `options` may be left out and is then passed on as `undefined`; no default is set here.
    halyx_getVid: (options?: { readonly isNotNeedCode?: boolean; readonly timeout?: number }) =>
      shell().appConnectionManager.halyx_getVid(options),
    halyx_getHalyxLangConfig: () => shell().appConnectionManager.halyx_getHalyxLangConfig(),
    halyx_encryptKeyWithToken: (text: string) => shell().appConnectionManager.halyx_encryptKeyWithToken(text),
    halyx_decryptKeyWithToken: (text: string) => shell().appConnectionManager.halyx_decryptKeyWithToken(text),
    nimbra_winTest: (name: string, fields: object) => shell().appConnectionManager.nimbra_winTest(name, fields),

    // Developers' choice of a test server.
    getTollanCookie: () => account().getOldCookie({ name: "tol_lan_proxy" }),
    getTollanTag: () => account().getOldCookie({ name: "tol_lan_tag" }),
  };
}
