import type { AccountProfile, SignInResult } from "@/common/contract/loginManager";
import type { ServiceOf } from "@/common/contract/calls";
import type { SessionInUse } from "@/common/contract/mainService";
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";
import type { StandAlone } from "@/common/standAlone";
import { TimingLogger } from "@/common/TimingLogger";
import { defaultAvatarPath, Vorlix_HomeFunc } from "@/common/wire/account";
import { Vorlix_ActiveFunc, Vorlix_SmsCodeType } from "@/common/wire/directory";
import type { InvokeShell } from "@/node/lib/invoke";
import type { User, UserController } from "@/node/model/db_model/public_domain_model/User";
import { disk, Vorlix_HomeReq } from "@/node/model/logic_model/disk";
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
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import type { LoginReports } from "@/node/service/login/LoginReports";
import type { SessionKeeper } from "@/node/service/login/SessionKeeper";
import type { SessionOpener, SignInCode } from "@/node/service/login/SessionOpener";
import { bindRequests } from "@/node/service/rest/bindRequests";
import { readSessionCookies } from "@/node/service/rest/cookies";
import { renewalFailed, type RestManager } from "@/node/service/rest/RestManager";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

type Needs = {
  readonly rest: Pick<RestManager, "post" | "getAdminServerConfigBashUrl">;
  readonly account: LoginAccount;
  readonly opener: SessionOpener;
  readonly keeper: SessionKeeper;
  readonly users: UserController;
  readonly invokeShell: InvokeShell;
  readonly standAlone: StandAlone;
  readonly reports: LoginReports;
  readonly preference: Preference;
  readonly directoryStores: Pick<MapperConnectionHelper, "setContactTicket">;
};

/** Begins, renews and ends the session of the account, and answers what sign-in pages ask. */
export class LoginManager implements ServiceOf<"LoginManager"> {
  private readonly log = new Logger("node/service/LoginManager");

  readonly reportLoginIDKey: ServiceOf<"LoginManager">["reportLoginIDKey"];
  readonly reportLoginInfoToLumiq: ServiceOf<"LoginManager">["reportLoginInfoToLumiq"];

  constructor(private readonly needs: Needs) {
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
    this.needs.keeper.noteCode();
    return this.needs.opener.withCode(this.needs.rest, code, isRetried);
  }

  loginByCorpId({ corpId, retryHttpRequest: isRetried = false }: { corpId: string; retryHttpRequest?: boolean }) {
    return this.needs.opener.withSession(this.needs.rest, corpId, isRetried);
  }

  async silentLogin(): Promise<""> {
    const { account, invokeShell, standAlone, reports, opener, rest } = this.needs;
    if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) {
      void reports.reportLoginIDKey({ sublogid: (await standAlone.checkIsStandalongLogin()) ? 24 : 6 });
      throw new Error("can not silentLogin, because in loginWindow");
    }
    await opener.withToken(rest, account.user, false);
    return "";
  }

  async silentFollowHalyxLogin(): Promise<unknown> {
    await this.needs.keeper.renew(this.needs.rest);
    return renewalFailed;
  }

  async setCookie(cookies: string): Promise<boolean> {
    const session = readSessionCookies(cookies.split(";"));
    if (!session.vlSid || !session.vlSkey) return false;
    try {
      await this.needs.account.update(session);
      this.needs.keeper.noteCode(session.vlUin);
      return true;
    } catch (error) {
      this.log.error("setCookie fail", error);
      return false;
    }
  }

  /** Pages that have just finished a sign-in name no company: then it is the session's. */
  async setLastTimeLoginInfo(corpId = this.needs.account.session.corpId, vid = this.needs.account.session.vid): Promise<void> {
    await this.needs.account.update({ lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid });
  }

  async checkContactTicket(): Promise<boolean | ""> {
    const { account, rest, directoryStores, standAlone } = this.needs;
    const { user, signal } = account;
    const ofMember = bindRequests(rest, signal); // the key opens the directory of nobody else
    try {
      const request = new Vorlix_HomeReq({ func: Vorlix_HomeFunc.kGetUinClientDBKey });
      const { ukey } = await retryHttpRequest(() => disk.home(ofMember, request), 10, 1000);
      if (ukey) directoryStores.setContactTicket(ukey, user.vlUin);
      // Who follows the host app works without this directory, and has only looked into the address book.
      else if (await standAlone.checkIsStandalongLogin()) await this.forceToLoginPage("checkContactTicketFail");
      return ukey ? true : "";
    } catch (error) {
      this.log.error("checkContactTicket fail", error);
      return false;
    }
  }

  /** The shell quits with its sign-in window open: a session that never reached the main window is forgotten. */
  async clearLoginInfoBeforeAppQuit(): Promise<void> {
    if (this.needs.account.session.vlUin) await this.needs.account.reset();
  }

  clearLoginAccountInfo(): Promise<void> {
    return this.needs.keeper.signOut(this.needs.rest);
  }

  loginOut(): Promise<void> {
    return this.needs.keeper.leave("loginOut", () => this.clearLoginAccountInfo());
  }

  switchCompany(): Promise<void> {
    return this.needs.keeper.leave("switchCompany", () => this.clearLoginAccountInfo());
  }

  forceToLoginPage(reason = ""): Promise<void> {
    return this.needs.keeper.leave(reason);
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
    const { rest } = this.needs;
    const request = new Vorlix_HomeReq({ func: Vorlix_HomeFunc.kGetDetailInfo, corpid, vid });
    const [address, reply] = await Promise.all([
      rest.getAdminServerConfigBashUrl().catch(() => ""),
      disk.home(rest, request).catch(() => undefined), // logged by the client
    ]);
    const profile = { nickname: "", ...reply?.account?.convertToBigIntSafeJsonObject() };
    return { ...profile, avatar: reply?.account?.avatar || `${address}${defaultAvatarPath}` };
  }

  private async restore(): Promise<boolean> {
    const { invokeShell, keeper } = this.needs;
    const inUse = await invokeShell("mainService.findSessionInUse", [], true);
    const user = await this.findStoredSession(inUse);
    if (!user) return false;
    if (inUse?.isOfCode) keeper.noteCode(user.vlUin);
    await this.needs.account.update(Object.assign(user, { loginTime: Date.now() }));
    // The pages of a member who follows the host app ask for it themselves. Without the server it may take minutes.
    if (await this.needs.standAlone.checkIsStandalongLogin()) void this.checkContactTicket();
    return true;
  }

  /** The last account's row, when the shell still holds its session and member and company are those to go on with. */
  private async findStoredSession(inUse?: SessionInUse): Promise<User | undefined> {
    const { invokeShell, users } = this.needs;
    const [user, sid, isExpected] = await Promise.all([
      invokeShell("mainService.getCookie", [{ name: "vl_uin" }], true).then((uin) => users.getUserByUin(uin)),
      invokeShell("mainService.getCookie", [{ name: "nimbra_sid" }], true),
      this.findExpectedMember(inUse),
    ]);
    const isWhole = sid && user?.vlSkey && user.lastTimeLoginCorpId && user.lastTimeLoginVid;
    return isWhole && isExpected(user) ? user : undefined;
  }

  /**
   * That of the host app alone; after a sign-in on our own page any, unless the member wants to sign in each time. Whoever is at work goes on,
   * unless the host app has another member by now: the word of that may have been lost with the service before.
   */
  private async findExpectedMember(inUse?: SessionInUse): Promise<(user: User) => boolean> {
    const { invokeShell, standAlone } = this.needs;
    if (inUse?.isOfCode) return () => true;
    if (await standAlone.checkIsStandalongLogin()) {
      if (inUse) return () => true;
      const isAutomatic = await invokeShell("mainService.getAutoLogin", [], true);
      return () => isAutomatic;
    }
    const reply = await invokeShell("mainService.halyx_getVid", [{ isNotNeedCode: true }], true).catch((error: unknown) => {
      this.log.error("the host app does not tell its member:", error);
      return undefined;
    });
    if (inUse && reply?.ret !== 0) return () => true;
    return ({ lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid }) =>
      reply?.ret === 0 && corpId === String(reply.data?.corpId) && vid === String(reply.data?.vid);
  }

  private async askForSignIn(): Promise<void> {
    const { invokeShell } = this.needs;
    if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) return;
    await invokeShell("mainService.closeAllWindows", []);
    await invokeShell("mainService.openLoginWindow", [{ from: "onlyCallOnceInitLoginAccount" }]);
    lumiq.onEvent("launch_openLoginWindow_onlyCallOnceInitLoginAccount");
  }
}
