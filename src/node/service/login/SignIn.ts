import type { SignInResult } from "@/common/contract/loginManager";
import { Logger } from "@/common/logsink";
import type { StandAlone } from "@/common/standAlone";
import { Nimbra_FromType, Nimbra_ProductType } from "@/common/wire/session";
import type { InvokeShell } from "@/node/lib/invoke";
import type { User, UserController } from "@/node/model/db_model/public_domain_model/User";
import { disklogin, Vorlix_LoginReq, type Vorlix_LoginRsp } from "@/node/model/logic_model/disklogin";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import type { LoginReports } from "@/node/service/login/LoginReports";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

export type SignInCode = { readonly code: string; readonly vcode: string };
type Member = Pick<User, "vlUin" | "nimbraUin" | "lastTimeLoginCorpId" | "lastTimeLoginVid" | "isPersonalCorp">;
type Way = {
  readonly from: number;
  readonly code?: string;
  readonly corpid?: string;
  readonly vid?: string;
  readonly pwd?: string;
};

export type SignInNeeds = {
  readonly rest: RestClient;
  readonly account: LoginAccount;
  readonly users: UserController;
  readonly invokeShell: InvokeShell;
  readonly standAlone: StandAlone;
  readonly reports: LoginReports;
};

/** The server's names, which only the sign-in with a code uses. */
const platformNames: Partial<Record<NodeJS.Platform, string>> = { darwin: "MacOS", win32: "Windows" };

const tooLate = "another sign-in or sign-out has come first";

/** The host app has another member by now, whose session the open windows must not go on with. */
export class OtherMemberError extends Error {
  override readonly name = "OtherMemberError";
}

/** The ways to open a session with the drive server. */
export class SignIn {
  private readonly log = new Logger("node/service/LoginManager");

  constructor(private readonly needs: SignInNeeds) {}

  /** With a code of the host app, for `onlyVid` when it is given. The member id stands for both account numbers. */
  async withCode({ code, vcode }: SignInCode, isRetried: boolean, onlyVid?: string): Promise<SignInResult> {
    const platform = platformNames[process.platform] ?? process.platform;
    return await this.open({ from: Nimbra_FromType.kHalyxPc, code: `${code}|${vcode}` }, isRetried, platform, (reply) => {
      const { vid, corpid, corp_id, is_personal_corp: isPersonalCorp } = reply;
      if (onlyVid !== undefined && vid !== onlyVid) throw new OtherMemberError("the code was another member's");
      return { vlUin: vid, nimbraUin: vid, lastTimeLoginCorpId: corpid || corp_id, lastTimeLoginVid: vid, isPersonalCorp };
    });
  }

  /** With the token that an earlier sign-in has left. Who signs in is known by then, and keeps the account's numbers. */
  async withToken({ vlUinPwd: pwd, ...user }: Member & Pick<User, "vlUinPwd">, isRetried: boolean): Promise<SignInResult> {
    const { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid: vid, isPersonalCorp } = user;
    const member = { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid: vid, isPersonalCorp };
    return await this.open({ from: Nimbra_FromType.kPwd, vid, pwd }, isRetried, process.platform, () => member);
  }

  /** With the session there is, for another company of the account. The company counts once the sign-in is finished. */
  async withSession(corpid: string, isRetried: boolean): Promise<Vorlix_LoginRsp> {
    const { account } = this.needs;
    const { user } = account;
    const reply = await this.ask({ from: Nimbra_FromType.kSid, corpid }, isRetried, process.platform);
    if (account.user !== user) throw new Error(tooLate);
    if (reply.sid && reply.skey) await account.update({ nimbraUin: reply.uin, ...readSession(reply) });
    return reply;
  }

  private async open(
    way: Way,
    isRetried: boolean,
    platform: string,
    findMember: (reply: Vorlix_LoginRsp) => Member,
  ): Promise<SignInResult> {
    const { account } = this.needs;
    const { user } = account;
    const reply = await this.ask(way, isRetried, platform);
    if (!reply.sid || !reply.skey) return {};
    const member = findMember(reply);
    if (account.user !== user && account.user.vlUin !== member.vlUin) throw new Error(tooLate);
    const session = { ...member, ...readSession(reply) };
    await account.update(session);
    return session;
  }

  private async ask(way: Way, isRetried: boolean, platform: string): Promise<Vorlix_LoginRsp> {
    const request = new Vorlix_LoginReq({ ...way, platform, product: Nimbra_ProductType.kNimbra, need_pwd: true });
    try {
      return await retryHttpRequest(() => disklogin.login(this.needs.rest, request), isRetried ? 3 : 1, 300);
    } catch (error) {
      const { code: errCode = "-1" } = error as NodeJS.ErrnoException;
      void this.needs.reports.reportLoginIDKey({ sublogid: 9, reportInLaunch: false }, { errCode });
      this.log.error("the sign-in has failed:", error);
      throw error;
    }
  }
}

/** A reply without a new token leaves the one there is. */
const readSession = ({ sid, skey, ticket_key, hxticket, pwd }: Vorlix_LoginRsp) => ({
  vlSid: sid,
  vlSkey: skey,
  vlDataTicket: ticket_key,
  vlHxticket: hxticket,
  ...(pwd && { vlUinPwd: pwd }),
});
