import type { AccountProfile, SignInResult } from "@/common/contract/loginManager";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import { TimingLogger } from "@/common/TimingLogger";
import { defaultAvatarPath, Vorlix_HomeFunc } from "@/common/wire/account";
import { Vorlix_ActiveFunc, Vorlix_SmsCodeType } from "@/common/wire/directory";
import type { User } from "@/node/model/db_model/public_domain_model/User";
import { disk, Vorlix_HomeReq, Vorlix_LogoutReq } from "@/node/model/logic_model/disk";
import {
  diskmng,
  Vorlix_ActiveReq,
  Vorlix_BindMobileReq,
  Vorlix_CheckAuthReq,
  Vorlix_GetSettingReq,
  Vorlix_SmsCodeReq,
  type Vorlix_SmsCodeRsp,
} from "@/node/model/logic_model/diskmng";
import type { MapperConnectionHelper } from "@/node/model/MapperConnectionHelper";
import { OtherMemberError, SignIn, type SignInCode, type SignInNeeds } from "@/node/service/login/SignIn";
import { callNeighbour } from "@/node/service/neighbours";
import { readSessionCookies } from "@/node/service/rest/cookies";
import { renewalFailed } from "@/node/service/rest/RestManager";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

/** Nobody waits longer to be signed out because the server does not answer. */
const logoutTimeoutMs = 5000;

type Needs = SignInNeeds & {
  readonly preference: Preference;
  readonly directoryStores: Pick<MapperConnectionHelper, "setContactTicket">;
  readonly getServerAddress: () => Promise<string>;
};

/** Begins, renews and ends the session of the account, and answers what sign-in pages ask. */
export class LoginManager implements ServiceOf<"LoginManager"> {
  private readonly log = new Logger("node/service/LoginManager");
  private readonly signIn: SignIn;
  private isLeaving = false;

  readonly reportLoginIDKey: ServiceOf<"LoginManager">["reportLoginIDKey"];
  readonly reportLoginInfoToLumiq: ServiceOf<"LoginManager">["reportLoginInfoToLumiq"];

  constructor(private readonly needs: Needs) {
    this.signIn = new SignIn(needs);
    this.reportLoginIDKey = (...args) => needs.reports.reportLoginIDKey(...args);
    this.reportLoginInfoToLumiq = (...args) => needs.reports.reportLoginInfoToLumiq(...args);
  }

  /** Takes up the session of the last run, or has the shell begin a sign-in. It never fails: the service starts either way. */
  async onlyCallOnceInitLoginAccount(): Promise<void> {
    const { invokeShell, preference } = this.needs;
    const timings = new TimingLogger("LoginManager-onlyCallOnceInitLoginAccount");
    try {
      // The shell hands on what it hears of the proxy, and keeps where the server is for the first request.
      void invokeShell("mainService.halyx_getHalyxProxyConfig", []);
      void invokeShell("mainService.halyx_getHalyxAdminServerConfig", []);
      const isRestored = await this.restore().catch((error: unknown) => {
        this.log.error("the last session can't be taken up:", error);
        return false;
      });
      timings.addSplit(isRestored ? "restored" : "no session");
      if (!isRestored) await this.askForSignIn();
      if (await preference.get("docker")) void invokeShell("mainService.openDocker", []);
    } catch (error) {
      this.log.error("onlyCallOnceInitLoginAccount fail", error);
    }
    timings.dumpToLog();
  }

  followHalyxLogin(code: SignInCode, isRetried = false): Promise<SignInResult> {
    return this.signIn.withCode(code, isRetried);
  }

  loginByCorpId({ corpId, retryHttpRequest: isRetried = false }: { corpId: string; retryHttpRequest?: boolean }) {
    return this.signIn.withSession(corpId, isRetried);
  }

  async silentLogin(): Promise<""> {
    const { account, invokeShell, standAlone, reports } = this.needs;
    if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) {
      void reports.reportLoginIDKey({ sublogid: (await standAlone.checkIsStandalongLogin()) ? 24 : 6 });
      throw new Error("can not silentLogin, because in loginWindow");
    }
    await this.signIn.withToken(account.user, false);
    return "";
  }

  async silentFollowHalyxLogin(): Promise<unknown> {
    await this.renewSession();
    return renewalFailed;
  }

  /**
   * Signs the member in again without asking: with a code of the host app, or with the token when there is no host app to
   * follow. After a sign-out, or while a sign-in window is open, that is left to the window.
   */
  async renewSession(hasTokenFailed = false): Promise<boolean> {
    const { account, invokeShell, standAlone } = this.needs;
    const { user } = account;
    const { lastTimeLoginVid: vid } = user;
    if (!vid || this.isLeaving) return false;
    try {
      if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) return false;
      if (await standAlone.checkIsStandalongLogin()) {
        if (hasTokenFailed || !user.vlUinPwd) return false;
        return isOpen(await this.signIn.withToken(user, false));
      }
      const { data } = await invokeShell("mainService.halyx_getVid", [{ timeout: 6000 }], true);
      if (!data?.code || this.isLeaving || account.user !== user) return false; // signed out meanwhile
      if (data.vid && String(data.vid) !== vid) throw new OtherMemberError("the host app has another member");
      return isOpen(await this.signIn.withCode({ code: data.code, vcode: data.vcode ?? "" }, false, vid));
    } catch (error) {
      this.log.error("the session can not be renewed:", error);
      if (error instanceof OtherMemberError && account.user === user)
        await this.forceToLoginPage("loginOutBecauseOfConflictWithHalyx");
      return false;
    }
  }

  /** Failures are logged: the page finds out by its next request. */
  async setCookie(cookies: string): Promise<void> {
    try {
      await this.needs.account.update(readSessionCookies(cookies.split(";")));
    } catch (error) {
      this.log.error("setCookie fail", error);
    }
  }

  /** Pages that have just finished a sign-in name no company: then it is the session's. */
  async setLastTimeLoginInfo(corpId = this.needs.account.session.corpId, vid = this.needs.account.session.vid): Promise<void> {
    await this.needs.account.update({ lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid });
  }

  async checkContactTicket(): Promise<boolean> {
    const { account, rest, directoryStores } = this.needs;
    const { user } = account;
    try {
      const request = new Vorlix_HomeReq({ func: Vorlix_HomeFunc.kGetUinClientDBKey });
      const { ukey } = await retryHttpRequest(() => disk.home(rest, request), 10, 1000);
      if (account.user !== user) return false; // the key opens the directory of somebody who has left
      if (ukey) directoryStores.setContactTicket(ukey, user.vlUin);
      else await this.forceToLoginPage("checkContactTicketFail");
      return ukey !== "";
    } catch (error) {
      this.log.error("checkContactTicket fail", error);
      return false;
    }
  }

  /** The shell quits with its sign-in window open: a session that never reached the main window is forgotten. */
  async clearLoginInfoBeforeAppQuit(): Promise<void> {
    if (this.needs.account.session.vlUin) await this.needs.account.reset();
  }

  async clearLoginAccountInfo(): Promise<void> {
    const { account, rest } = this.needs;
    const { vlUinPwd: pwd } = account.session;
    this.isLeaving = true; // nobody is signed in again in order to be signed out
    try {
      if (pwd) await disk.logout(rest, new Vorlix_LogoutReq({ pwd }), { timeoutMs: logoutTimeoutMs });
    } catch (error) {
      this.log.warn("the server keeps the sign-in token:", error);
    }
    this.isLeaving = false;
    await account.reset();
  }

  async loginOut(): Promise<void> {
    await this.leave("loginOut", () => this.clearLoginAccountInfo());
  }

  async switchCompany(): Promise<void> {
    await this.leave("switchCompany", () => this.clearLoginAccountInfo());
  }

  async forceToLoginPage(reason = ""): Promise<void> {
    await this.leave(reason, () => this.needs.account.reset());
  }

  async checkDiskOpenAndVidIsAdmin(corpid: string, vid: string): Promise<{ is_disk_open: boolean; is_corp_admin: boolean }> {
    const { rest } = this.needs;
    const [{ disk_open }, { is_manager }] = await Promise.all([
      diskmng.getsetting(rest, new Vorlix_GetSettingReq({ corpid, vid })),
      diskmng.checkauth(rest, new Vorlix_CheckAuthReq({ corp_id: corpid, vid })),
    ]);
    return { is_disk_open: disk_open, is_corp_admin: is_manager !== 0 };
  }

  getVerifyCode(country_code: string, phone: string): Promise<Vorlix_SmsCodeRsp> {
    const request = new Vorlix_SmsCodeReq({ country_code, phone, type: Vorlix_SmsCodeType.kVlDiskBindMobile });
    return diskmng.smscode(this.needs.rest, request);
  }

  async checkVerifyCode(code: string, country_code: string, phone: string): Promise<void> {
    await diskmng.bindmobile(this.needs.rest, new Vorlix_BindMobileReq({ code, country_code, phone }));
  }

  async getUserName(corpid: string, vid: string): Promise<string> {
    const request = new Vorlix_ActiveReq({ func: Vorlix_ActiveFunc.kGetProfileInfo, corpid, vid });
    try {
      return (await diskmng.active(this.needs.rest, request)).name;
    } catch {
      return ""; // logged by the client
    }
  }

  /** The server's fields over those that every member has: an avatar, and a name if need be an empty one. */
  async getUserInfoFromCGI(corpid: string, vid: string): Promise<AccountProfile> {
    const { rest, getServerAddress } = this.needs;
    const request = new Vorlix_HomeReq({ func: Vorlix_HomeFunc.kGetDetailInfo, corpid, vid });
    const [address, reply] = await Promise.all([
      getServerAddress().catch(() => ""),
      disk.home(rest, request).catch(() => undefined), // logged by the client
    ]);
    const profile = { nickname: "", ...reply?.account?.convertToBigIntSafeJsonObject() };
    return { ...profile, avatar: reply?.account?.avatar || `${address}${defaultAvatarPath}` };
  }

  private async leave(reason: string, forget: () => Promise<void>): Promise<void> {
    try {
      await forget();
      await this.needs.invokeShell("mainService.afterLoginOutFromNodeServer", [reason]);
    } catch (error) {
      this.log.error(`${reason} fail`, error);
    }
  }

  private async restore(): Promise<boolean> {
    const user = await this.findStoredSession();
    if (!user) return false;
    await this.needs.account.update(Object.assign(user, { loginTime: Date.now() }));
    void callNeighbour("MissionManager.tryToStopAllMissionsAndReset");
    // The pages of a member who follows the host app ask for it themselves. Without the server it may take minutes.
    if (await this.needs.standAlone.checkIsStandalongLogin()) void this.checkContactTicket();
    return true;
  }

  /** The last account's row, when the shell still holds its session and the company is the one to go on in. */
  private async findStoredSession(): Promise<User | undefined> {
    const { invokeShell, users } = this.needs;
    const [user, sid, isExpected] = await Promise.all([
      invokeShell("mainService.getCookie", [{ name: "vl_uin" }], true).then((uin) => users.getUserByUin(uin)),
      invokeShell("mainService.getCookie", [{ name: "nimbra_sid" }], true),
      this.findExpectedCompany(),
    ]);
    const isWhole = sid && user?.vlSkey && user.lastTimeLoginCorpId && user.lastTimeLoginVid;
    return isWhole && isExpected(user.lastTimeLoginCorpId) ? user : undefined;
  }

  /** The host app's company alone; after a sign-in on our own page any, unless the member wants to sign in each time. */
  private async findExpectedCompany(): Promise<(corpId: string) => boolean> {
    const { invokeShell, standAlone } = this.needs;
    if (await standAlone.checkIsStandalongLogin()) {
      const isAutomatic = await invokeShell("mainService.getAutoLogin", [], true);
      return () => isAutomatic;
    }
    const reply = await invokeShell("mainService.halyx_getVid", [{ isNotNeedCode: true }], true).catch((error: unknown) => {
      this.log.error("the host app does not tell its company:", error);
      return undefined;
    });
    return (corpId) => reply?.ret === 0 && corpId === String(reply.data?.corpId);
  }

  private async askForSignIn(): Promise<void> {
    const { invokeShell } = this.needs;
    if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) return;
    await invokeShell("mainService.closeAllWindows", []);
    await invokeShell("mainService.openLoginWindow", [{ from: "onlyCallOnceInitLoginAccount" }]);
    lumiq.onEvent("launch_openLoginWindow_onlyCallOnceInitLoginAccount");
  }
}

const isOpen = ({ vlUin, vlSkey }: SignInResult): boolean => Boolean(vlUin && vlSkey);
