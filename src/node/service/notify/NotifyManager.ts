/*
 * Turns the two questions about messages into one kind of server request, told apart by `func`.
 * `ask` adds the company and member from the sign-in at each call, and no answer is kept between
 * calls.
 */
import type { ServiceOf } from "@/common/contract/calls";
import type { NotifyList, NotifyQuery } from "@/common/contract/notifyManager";
import { Vorlix_NotifyCenterFunc as Func } from "@/common/wire/messages";
import { disk, Vorlix_NotifyCenterReq, type Vorlix_NotifyCenterRsp } from "@/node/model/logic_model/disk";
import type { SignIn } from "@/node/service/login/SignIn";

/** As many as fill the window twice. */
const usualLimit = 20;

/** What the drive has to tell the member. Nothing of it is stored here. */
export class NotifyManager implements ServiceOf<"NotifyManager"> {
  constructor(private readonly signIn: SignIn) {}

  async getList({ before = "", limit = usualLimit, ids = [] }: NotifyQuery): Promise<NotifyList> {
    const { items, has_more, unread } = await this.ask(Func.kGetNotifyList, { before, limit, ids });
    // Picks the contract's fields, so nothing else in the server's answer reaches the caller.
    return { items, has_more, unread };
  }

  async getRedPoint({ read_id = "" }: { readonly read_id?: string }): Promise<{ readonly unread: number }> {
    const { unread } = await this.ask(Func.kGetNotifyRedPoint, { read_id });
    return { unread };
  }

  private ask(func: number, query: Partial<Vorlix_NotifyCenterReq>): Promise<Vorlix_NotifyCenterRsp> {
    const { rest, corpId: corp_id, vid } = this.signIn;
    // `query` is spread last and would win over `func` or the ids; both callers pass only their
    // own fields.
    return disk.notifycenter(rest, new Vorlix_NotifyCenterReq({ func, corp_id, vid, ...query }));
  }
}
