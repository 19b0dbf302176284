import type { SessionFields, User as UserRow } from "@/common/contract/account";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";

const signedOut = { vlSid: "", vlSkey: "", vlDataTicket: "", vlHxticket: "", vlUinPwd: "", logined: false };

/** The signed-in account: one for the process, the same in its row and in the shell, which both outlive this process. */
export class LoginAccount {
  private readonly log = new Logger("node/service/loginAccount");
  private current = new User();
  private announced = "";
  private lastTurn: Promise<void> = Promise.resolve();

  constructor(
    private readonly users: UserController,
    private readonly invokeShell: InvokeShell,
    private readonly onAppDidLogin: (session: SessionFields) => void,
  ) {}

  get user(): Readonly<User> {
    return this.current;
  }

  get session(): SessionFields {
    const { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = this.current;
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid } = this.current;
    return { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd, corpId, vid };
  }

  /** Merges what a sign-in or the server brings. Another account number starts from that account's own row. */
  update(fields: Partial<UserRow>): Promise<void> {
    return this.inTurn(async () => {
      const { vlUin = this.current.vlUin } = fields;
      if (vlUin === "") return; // the late answer to a request of a session that has ended
      const isOther = vlUin !== this.current.vlUin;
      if (!isOther && Object.entries(fields).every(([name, value]) => this.current[name as keyof UserRow] === value)) return;
      const user = isOther ? ((await this.users.getUserByUin(vlUin)) ?? new User()) : this.current;
      this.current = Object.assign(user, fields, { logined: true });
      this.announce();
      await this.store(this.current);
    });
  }

  /** Forgets the session here, in the row and in the shell: the next start would else take it up again. */
  reset(): Promise<void> {
    return this.inTurn(async () => {
      const user = this.current;
      this.current = new User();
      this.announced = "";
      await this.store(Object.assign(user, signedOut));
    });
  }

  /** One change after the other, so that row and shell end with the last one. */
  private inTurn(change: () => Promise<void>): Promise<void> {
    const turn = this.lastTurn.then(change);
    this.lastTurn = turn.catch(() => {});
    return turn;
  }

  /** The session goes on when it can't be kept; then the next start signs in anew. */
  private async store(user: User): Promise<void> {
    const kept = await Promise.allSettled([
      user.vlUin === "" ? undefined : this.users.saveUser(user),
      this.invokeShell("mainService.setCookie", [this.session], true),
    ]);
    for (const outcome of kept) if (outcome.status === "rejected") this.log.error("the session is not kept:", outcome.reason);
  }

  private announce(): void {
    const { vlSid, vlUin, vlSkey, corpId, vid, nimbraUin } = this.session;
    const who = [vlUin, corpId, vid].join();
    if (who === this.announced || [vlSid, vlUin, vlSkey, corpId, vid, nimbraUin].includes("")) return;
    this.announced = who;
    this.onAppDidLogin(this.session);
  }
}
