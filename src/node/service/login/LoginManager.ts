import type { ServiceOf } from "@/common/contract/calls";
import type { SignInResult } from "@/common/contract/loginManager";
import { Logger } from "@/common/logsink";
import { FromType, ProductType } from "@/common/wire/driveService";
import type { InvokeShell } from "@/node/lib/invoke";
import type { User, UserController } from "@/node/model/db_model/public_domain_model/User";
import { disk, Vorlix_LogoutReq } from "@/node/model/logic_model/disk";
import { disklogin, Vorlix_LoginReq } from "@/node/model/logic_model/disklogin";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { renewalFailed } from "@/node/service/rest/RestManager";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

type SignInCode = { readonly code: string; readonly vcode: string };

const platformNames: Partial<Record<NodeJS.Platform, string>> = { darwin: "MacOS", win32: "Windows" };

/** Nobody waits longer to be signed out because the server does not answer. */
const logoutTimeoutMs = 5000;

/** Opens, renews and ends the session. Codes for it come from the host app, by way of the shell. */
export class LoginManager implements ServiceOf<"LoginManager"> {
  private readonly log = new Logger("node/service/LoginManager");

  constructor(
    private readonly rest: RestClient,
    private readonly account: LoginAccount,
    private readonly users: UserController,
    private readonly invokeShell: InvokeShell,
  ) {}

  /** Takes up the session of the last run, or has the shell begin a sign-in. It never fails: the service starts either way. */
  async onlyCallOnceInitLoginAccount(): Promise<void> {
    try {
      const user = await this.findStoredSession();
      if (user) return await this.account.update(Object.assign(user, { loginTime: Date.now() }));
    } catch (error) {
      this.log.error("onlyCallOnceInitLoginAccount fail", error);
    }
    await this.askForSignIn();
  }

  async followHalyxLogin({ code, vcode }: SignInCode, isRetried = false): Promise<SignInResult> {
    const { vlUin: before } = this.account.session;
    const request = new Vorlix_LoginReq({
      code: `${code}|${vcode}`,
      platform: platformNames[process.platform] ?? process.platform,
      product: ProductType.kNimbra,
      from: FromType.kHalyxPc,
      need_pwd: true,
    });
    const reply = await retryHttpRequest(() => disklogin.login(this.rest, request), isRetried ? 3 : 1, 300);
    if (!reply.sid || !reply.skey) return {};
    const { vlUin: now } = this.account.session;
    if (now !== before && now !== reply.vid) throw new Error("another sign-in or sign-out has come first");
    const session = {
      vlUin: reply.vid, // the member id stands for both user numbers
      nimbraUin: reply.vid,
      lastTimeLoginCorpId: reply.corpid || reply.corp_id,
      lastTimeLoginVid: reply.vid,
      vlSid: reply.sid,
      vlSkey: reply.skey,
      vlHxticket: reply.hxticket,
      vlDataTicket: reply.ticket_key,
      vlUinPwd: reply.pwd,
      isPersonalCorp: reply.is_personal_corp,
    };
    await this.account.update(session);
    return session;
  }

  async silentFollowHalyxLogin(): Promise<unknown> {
    await this.renewSession();
    return renewalFailed;
  }

  /** Signs the member in again without asking. After a sign-out, or while a sign-in window is open, that is left to the window. */
  async renewSession(): Promise<boolean> {
    const { vid } = this.account.session;
    if (!vid) return false;
    try {
      if (await this.invokeShell("mainService.hasInstanceLoginWindow", [], true)) return false;
      const { data } = await this.invokeShell("mainService.halyx_getVid", [{ timeout: 6000 }], true);
      if (!data?.code) return false;
      if (data.vid && String(data.vid) !== vid) {
        // The code is another member's: the windows must not go on with their session.
        await this.forceToLoginPage("loginOutBecauseOfConflictWithHalyx");
        return false;
      }
      const { vlUin, vlSkey } = await this.followHalyxLogin({ code: data.code, vcode: data.vcode ?? "" });
      return Boolean(vlUin && vlSkey);
    } catch (error) {
      this.log.error("the session can not be renewed:", error);
      return false;
    }
  }

  /** Pages that have just finished a sign-in name no company: then it is the session's. */
  async setLastTimeLoginInfo(corpId = this.account.session.corpId, vid = this.account.session.vid): Promise<void> {
    await this.account.update({ lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid });
  }

  /** The shell quits with its sign-in window open: a session that never reached the main window is forgotten. */
  async clearLoginInfoBeforeAppQuit(): Promise<void> {
    if (this.account.session.vlUin) await this.account.reset();
  }

  async clearLoginAccountInfo(): Promise<void> {
    const { vlUinPwd: pwd } = this.account.session;
    try {
      if (pwd) await disk.logout(this.rest, new Vorlix_LogoutReq({ pwd }), { timeoutMs: logoutTimeoutMs });
    } catch (error) {
      this.log.warn("the server keeps the sign-in token:", error);
    }
    await this.account.reset();
  }

  async loginOut(): Promise<void> {
    await this.leave("loginOut", () => this.clearLoginAccountInfo());
  }

  async forceToLoginPage(reason: string): Promise<void> {
    await this.leave(reason, () => this.account.reset());
  }

  private async leave(reason: string, forget: () => Promise<void>): Promise<void> {
    try {
      await forget();
      await this.invokeShell("mainService.statesyncCommit", ["folder_clear"]);
      await this.invokeShell("mainService.statesyncCommit", ["contact_clear"]);
      await this.invokeShell("mainService.afterLoginOutFromNodeServer", [reason]);
    } catch (error) {
      this.log.error(`${reason} fail`, error);
    }
  }

  /** The last account's row, when the shell still holds its session and the company is the one to go on in. */
  private async findStoredSession(): Promise<User | undefined> {
    const [user, sid, isExpected] = await Promise.all([
      this.invokeShell("mainService.getCookie", [{ name: "vl_uin" }], true).then((uin) => this.users.getUserByUin(uin)),
      this.invokeShell("mainService.getCookie", [{ name: "nimbra_sid" }], true),
      this.findExpectedCompany(),
    ]);
    const isWhole = sid && user?.vlSkey && user.lastTimeLoginCorpId && user.lastTimeLoginVid;
    return isWhole && isExpected(user.lastTimeLoginCorpId) ? user : undefined;
  }

  /** The host app's company alone; after a sign-in on our own page any, unless the member wants to sign in each time. */
  private async findExpectedCompany(): Promise<(corpId: string) => boolean> {
    if (await this.invokeShell("mainService.checkIsStandalongLogin", [], true)) {
      const isAutomatic = await this.invokeShell("mainService.getAutoLogin", [], true);
      return () => isAutomatic;
    }
    const { ret, data } = await this.invokeShell("mainService.halyx_getVid", [{ isNotNeedCode: true }], true);
    return (corpId) => ret === 0 && corpId === String(data?.corpId);
  }

  private async askForSignIn(): Promise<void> {
    const hasWindow = await this.invokeShell("mainService.hasInstanceLoginWindow", [], true).catch(() => false);
    if (hasWindow) return;
    await this.invokeShell("mainService.closeAllWindows", []);
    await this.invokeShell("mainService.openLoginWindow", [{ from: "onlyCallOnceInitLoginAccount" }]);
  }
}
