import type { PublicUser, SessionFields, SignedInCorp, User as UserRow } from "@/common/contract/account";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";

const signedOut = { vlSid: "", vlSkey: "", vlDataTicket: "", vlHxticket: "", vlUinPwd: "", logined: false };

export type AccountHooks = {
  /** Somebody signs in, or is signed in again after a start. */
  readonly onLoginSuccessBeforeSaveCookie: (vlUin: string) => unknown;
  /** The session is complete, or it is now that of another company. */
  readonly onAppDidLogin: (session: SessionFields) => void;
  /** The account is no longer the one that is signed in: nothing of it may reach the next one. */
  readonly onAccountEnd: () => Promise<unknown>;
};

/** The signed-in account: one for the process, the same in its row and in the shell, which both outlive this process. */
export class LoginAccount implements ServiceOf<"loginAccount"> {
  private readonly log = new Logger("node/service/loginAccount");
  private current = new User();
  private announced = "";
  private lastTurn: Promise<void> = Promise.resolve();

  constructor(
    private readonly users: UserController,
    private readonly invokeShell: InvokeShell,
    private readonly hooks: AccountHooks,
  ) {}

  /** Another object after each sign-out and change of account, so that a late answer can tell whose it is. */
  get user(): Readonly<User> {
    return this.current;
  }

  get session(): SessionFields {
    const { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = this.current;
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid } = this.current;
    return { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd, corpId, vid };
  }

  /** By name, so that no credential ever joins in. */
  getUserInfo(): PublicUser {
    const { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp } = this.current;
    const { nickname, avatar, mobile, rootDirectory, loginTime } = this.current;
    const ids = { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp };
    return { ...ids, nickname, avatar, mobile, rootDirectory, loginTime };
  }

  getCorpInfo(): SignedInCorp {
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid, isPersonalCorp } = this.current;
    return { corpid: corpId, corpId, vid, isPersonalCorp };
  }

  /**
   * Merges what a sign-in or the server brings. Another account number starts from that account's own row, but for the company:
   * it may be another one than last time, and the member may still have to choose it.
   */
  async update(fields: Partial<UserRow>): Promise<void> {
    const { vlUin = this.current.vlUin } = fields;
    if (vlUin === "") return; // the late answer to a request of a session that has ended
    if (vlUin !== this.current.vlUin) await this.changeTo(vlUin);
    else if (Object.entries(fields).every(([name, value]) => this.current[name as keyof UserRow] === value)) return;
    Object.assign(this.current, fields, { logined: true });
    await this.keep(this.current);
    this.announce();
  }

  /** Where the drive lies from now on. Fails when that can't be kept: then it lies where it was. */
  changeRootDirectory(rootDirectory: string): Promise<void> {
    const user = this.current;
    return this.inTurn(async () => {
      await this.users.updateRootDirectory(user.vlUin, rootDirectory);
      user.rootDirectory = rootDirectory;
    });
  }

  /** Forgets the session at once: here, then in the row and in the shell, or the next start would take it up again. */
  async reset(): Promise<void> {
    const user = this.current;
    const ending = this.replace(new User());
    await Promise.all([ending, this.keep(Object.assign(user, signedOut))]);
  }

  private async changeTo(vlUin: string): Promise<void> {
    const before = this.current;
    void this.hooks.onLoginSuccessBeforeSaveCookie(vlUin);
    const user = (await this.users.getUserByUin(vlUin)) ?? new User();
    Object.assign(user, { vlUin, lastTimeLoginCorpId: "", lastTimeLoginVid: "" });
    if (this.current === before) await this.replace(user);
    if (this.current.vlUin !== vlUin) throw new Error("another sign-in or sign-out has come first");
  }

  private async replace(user: User): Promise<void> {
    const hadAccount = this.current.vlUin !== "";
    this.current = user;
    this.announced = "";
    if (hadAccount) await this.hooks.onAccountEnd();
  }

  /** The session goes on when it can't be kept; then the next start signs in anew. */
  private keep(user: User): Promise<void> {
    return this.inTurn(async () => {
      const kept = await Promise.allSettled([
        user.vlUin === "" ? undefined : this.users.saveUser(user),
        this.invokeShell("mainService.setCookie", [this.session], true),
      ]);
      for (const outcome of kept) if (outcome.status === "rejected") this.log.error("the session is not kept:", outcome.reason);
    });
  }

  /** One change after the other, so that row and shell end with the last one. */
  private inTurn(change: () => Promise<void>): Promise<void> {
    const turn = this.lastTurn.then(change);
    this.lastTurn = turn.catch(() => {});
    return turn;
  }

  private announce(): void {
    const { vlSid, vlUin, vlSkey, corpId, vid, nimbraUin } = this.session;
    const who = [vlUin, corpId, vid].join();
    if (who === this.announced || [vlSid, vlUin, vlSkey, corpId, vid, nimbraUin].includes("")) return;
    this.announced = who;
    this.hooks.onAppDidLogin(this.session);
  }
}
