import type { SignInResult } from "@/common/contract/loginManager";
import { Logger } from "@/common/logsink";
import { Nimbra_FromType, Nimbra_ProductType } from "@/common/wire/session";
import type { EventCenter } from "@/node/lib/serviceEvents";
import type { User } from "@/node/model/db_model/public_domain_model/User";
import { disklogin, Vorlix_LoginReq, type Vorlix_LoginRsp } from "@/node/model/logic_model/disklogin";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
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

/** The server's names, which only the sign-in with a code uses. */
const platformNames: Partial<Record<NodeJS.Platform, string>> = { darwin: "MacOS", win32: "Windows" };

/** The host app has another member by now, whose session the open windows must not go on with. */
export class OtherMemberError extends Error {
  override readonly name = "OtherMemberError";
}

/** The ways to open a session with the drive server. Each takes the client that asks: a sign-in's own fails with it. */
export class SessionOpener {
  private readonly log = new Logger("node/service/SessionOpener");

  constructor(
    private readonly account: LoginAccount,
    private readonly events: EventCenter,
  ) {}

  /** With a code of the host app, for `onlyVid` when it is given. The member id stands for both account numbers. */
  async withCode(client: RestClient, { code, vcode }: SignInCode, isRetried: boolean, onlyVid?: string): Promise<SignInResult> {
    const platform = platformNames[process.platform] ?? process.platform;
    return await this.open(client, { from: Nimbra_FromType.kHalyxPc, code: `${code}|${vcode}` }, isRetried, platform, (reply) => {
      const { vid, corpid, corp_id, is_personal_corp: isPersonalCorp } = reply;
      if (onlyVid !== undefined && vid !== onlyVid) throw new OtherMemberError("the code was another member's");
      return { vlUin: vid, nimbraUin: vid, lastTimeLoginCorpId: corpid || corp_id, lastTimeLoginVid: vid, isPersonalCorp };
    });
  }

  /** With the token that an earlier sign-in has left. Who signs in is known by then, and keeps the account's numbers. */
  async withToken(
    client: RestClient,
    { vlUinPwd: pwd, ...user }: Member & Pick<User, "vlUinPwd">,
    isRetried: boolean,
  ): Promise<SignInResult> {
    const { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid: vid, isPersonalCorp } = user;
    const member = { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid: vid, isPersonalCorp };
    return await this.open(client, { from: Nimbra_FromType.kPwd, vid, pwd }, isRetried, process.platform, () => member);
  }

  /** With the session there is, for another company of the account. The company counts once the sign-in is finished. */
  async withSession(client: RestClient, corpid: string, isRetried: boolean): Promise<Vorlix_LoginRsp> {
    const { signal, session } = this.account;
    const reply = await this.ask(client, { from: Nimbra_FromType.kSid, corpid }, isRetried, process.platform);
    signal.throwIfAborted();
    // The session is no longer that of the company so far, and what goes on there has to end.
    const left = corpid !== session.corpId && { lastTimeLoginCorpId: "", lastTimeLoginVid: "" };
    if (reply.sid && reply.skey) await this.account.update({ nimbraUin: reply.uin, ...readSession(reply), ...left });
    return reply;
  }

  private async open(
    client: RestClient,
    way: Way,
    isRetried: boolean,
    platform: string,
    findMember: (reply: Vorlix_LoginRsp) => Member,
  ): Promise<SignInResult> {
    const { signal } = this.account;
    const reply = await this.ask(client, way, isRetried, platform);
    if (!reply.sid || !reply.skey) return {};
    const session = { ...findMember(reply), ...readSession(reply) };
    await this.account.update(session, signal);
    return session;
  }

  private async ask(client: RestClient, way: Way, isRetried: boolean, platform: string): Promise<Vorlix_LoginRsp> {
    const request = new Vorlix_LoginReq({ ...way, platform, product: Nimbra_ProductType.kNimbra, need_pwd: true });
    try {
      return await retryHttpRequest(() => disklogin.login(client, request), isRetried ? 3 : 1, 300);
    } catch (error) {
      const { code = "-1" } = error as NodeJS.ErrnoException;
      this.events.emit("SIGN_IN_FAILED", code);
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
