import type { ServiceOf } from "@/common/contract/calls";
import type { CorpItem, CorpList } from "@/common/contract/corpManager";
import { Logger } from "@/common/logsink";
import { HomeFunc } from "@/common/wire/driveService";
import type { InvokeShell } from "@/node/lib/invoke";
import { disk, Vorlix_HomeReq } from "@/node/model/logic_model/disk";
import type { RestClient } from "@/node/model/logic_model/endpoint";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { retryHttpRequest } from "@/node/service/rest/retryHttpRequest";

/** The companies in which the account is a member. */
export class CorpManager implements ServiceOf<"CorpManager"> {
  private readonly log = new Logger("node/service/CorpManager");
  /** The server's last list, and whose it is. */
  private known: { readonly vlUin: string; readonly companies: readonly CorpItem[] } = { vlUin: "", companies: [] };

  constructor(
    private readonly rest: RestClient,
    private readonly account: LoginAccount,
    private readonly invokeShell: InvokeShell,
  ) {}

  async getCorpList(isLocal: boolean): Promise<CorpList> {
    try {
      if (!isLocal) await this.fetchCorpList();
    } catch (error) {
      this.log.error("getCorpList network error:", error);
    }
    const { session } = this.account;
    const companies = this.known.vlUin === session.vlUin ? this.known.companies : [];
    return {
      targetUser: session.vlUin === "" ? null : this.describeUser(),
      targetCorpList: companies.map((corpInfo) => ({ corpid: corpInfo.corpid, corpInfo })),
      currentCorpId: session.corpId,
    };
  }

  /** The time lies in the account's row, which remembers one company: the last. */
  async updateCorpLoginTime(corpId: string): Promise<void> {
    if (corpId === this.account.session.corpId) await this.account.update({ loginTime: Date.now() });
    else this.log.warn(`fail to find corpitem ${corpId}`);
  }

  async setCorpIdIntoCookie(corpId: string): Promise<void> {
    await this.invokeShell("mainService.setCookie", [{ corpId }], true);
  }

  /** By name, so that no credential ever joins in. */
  private describeUser(): CorpList["targetUser"] {
    const { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp } = this.account.user;
    const { nickname, avatar, rootDirectory, loginTime } = this.account.user;
    const ids = { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp };
    return { ...ids, nickname, avatar, rootDirectory, loginTime };
  }

  private async fetchCorpList(): Promise<void> {
    const { vlUin, vid, corpId: corpid } = this.account.session;
    const request = new Vorlix_HomeReq({ func: HomeFunc.kGetBriefInfo, vid, corpid });
    const { account, corp_list: companies } = await retryHttpRequest(() => disk.home(this.rest, request), 3, 300);
    if (vlUin !== this.account.session.vlUin) return; // another member has signed in meanwhile
    this.known = { vlUin, companies };
    if (account?.uin) await this.account.update({ nickname: account.nickname, avatar: account.avatar });
  }
}
