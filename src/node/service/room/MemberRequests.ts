import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";

type Identity = { readonly vid: string; readonly corp_id: string };

/** Requests in the name of whoever is signed in. */
export class MemberRequests {
  constructor(
    private readonly rest: RestClient,
    private readonly account: Pick<LoginAccount, "session">,
  ) {}

  /**
   * An answer, or a refusal, concerns the store of whoever has asked: it counts for nothing once somebody else, or another
   * company, is signed in.
   */
  async ask<Reply>(request: (rest: RestClient, identity: Identity) => Promise<Reply>): Promise<Reply> {
    const { vlUin, corpId, vid } = this.account.session;
    const answer = request(this.rest, { vid, corp_id: corpId });
    await Promise.allSettled([answer]);
    const { session } = this.account;
    if (session.vlUin !== vlUin || session.corpId !== corpId) throw new Error("somebody else is signed in by now");
    return answer;
  }
}
