import type { PublicUser, SessionFields, SignedInCorp, User as UserRow } from "@/common/contract/account";
import type { ServiceOf } from "@/common/contract/calls";
import { Logger } from "@/common/logsink";
import type { InvokeShell } from "@/node/lib/invoke";
import { User, type UserController } from "@/node/model/db_model/public_domain_model/User";
import { SignedOutError } from "@/node/service/login/SignedOutError";

const tooLate = "another sign-in or sign-out has come first";
const signedOut = { vlSid: "", vlSkey: "", vlDataTicket: "", vlHxticket: "", vlUinPwd: "", logined: false };

/** What goes on while somebody is signed in. */
type AccountWork = {
  /** The session is complete. Called also when it has been renewed. */
  readonly begin: (signal: AbortSignal) => Promise<void>;
  /** It is over, or is now that of another company. The next one begins when this is done. */
  readonly end: () => Promise<unknown>;
};

/** By name, so that no credential ever joins in. */
export function describeUser(user: Readonly<User>): PublicUser {
  const { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp } = user;
  const { nickname, avatar, mobile, rootDirectory, loginTime } = user;
  const ids = { vlUin, nimbraUin, lastTimeLoginCorpId, lastTimeLoginVid, isPersonalCorp };
  return { ...ids, nickname, avatar, mobile, rootDirectory, loginTime };
}

/** The signed-in account: one for the process, the same in its row and in the shell, which both outlive this process. */
export class LoginAccount implements ServiceOf<"loginAccount"> {
  private readonly log = new Logger("node/service/LoginAccount");
  private current = new User();
  private tenure = new AbortController();
  private work?: AccountWork;
  private lastTurn: Promise<void> = Promise.resolve();

  constructor(
    private readonly users: UserController,
    private readonly invokeShell: InvokeShell,
    /** Somebody signs in, or is signed in again after a start. */
    private readonly prepare: (vlUin: string) => unknown,
  ) {}

  /** Before anybody signs in. */
  setWork(work: AccountWork): void {
    this.work = work;
  }

  get user(): Readonly<User> {
    return this.current;
  }

  /** Aborted once somebody else or nobody is signed in, or the same member in another company. */
  get signal(): AbortSignal {
    return this.tenure.signal;
  }

  get session(): SessionFields {
    const { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd } = this.current;
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid } = this.current;
    return { vlUin, nimbraUin, vlSid, vlSkey, vlDataTicket, vlHxticket, vlUinPwd, corpId, vid };
  }

  getUserInfo(): PublicUser {
    return describeUser(this.current);
  }

  getCorpInfo(): SignedInCorp {
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid, isPersonalCorp } = this.current;
    return { corpid: corpId, corpId, vid, isPersonalCorp };
  }

  /**
   * Merges what a sign-in or the server brings. Another account number starts from that account's own row, but for the company:
   * it may be another one than last time, and the member may still have to choose it. With `asked`, the signal of when a sign-in
   * began, it fails when somebody else has signed in or out since.
   */
  async update(fields: Partial<UserRow>, asked?: AbortSignal): Promise<void> {
    const { vlUin = this.current.vlUin } = fields;
    if (asked?.aborted && (vlUin !== this.current.vlUin || this.isElsewhere(fields))) throw new Error(tooLate);
    if (vlUin === "") return; // the late answer to a request of a session that has ended
    if (vlUin !== this.current.vlUin) await this.changeTo(vlUin);
    else if (Object.entries(fields).every(([name, value]) => this.current[name as keyof UserRow] === value)) return;
    const ending = this.current.lastTimeLoginCorpId !== "" && this.isElsewhere(fields) && this.endWork();
    Object.assign(this.current, fields, { logined: true });
    await Promise.all([ending, this.keep(this.current)]);
    const { vlSid, vlSkey, nimbraUin, corpId, vid } = this.session;
    if (![vlSid, vlSkey, nimbraUin, corpId, vid].includes("")) await this.work?.begin(this.signal);
  }

  /** Whether they tell of another company, or another member of it. */
  private isElsewhere(fields: Partial<UserRow>): boolean {
    const { lastTimeLoginCorpId: corpId, lastTimeLoginVid: vid } = this.current;
    return (fields.lastTimeLoginCorpId ?? corpId) !== corpId || (fields.lastTimeLoginVid ?? vid) !== vid;
  }

  /** Where the drive lies from now on. Fails when that can't be kept: then it lies where it was. */
  changeRootDirectory(rootDirectory: string): Promise<void> {
    const user = this.current;
    return this.inTurn(async () => {
      await this.users.updateRootDirectory(user.vlUin, rootDirectory);
      user.rootDirectory = rootDirectory;
      this.tellShell();
    });
  }

  /** Forgets the session at once: here, then in the row and in the shell, or the next start would take it up again. */
  async reset(): Promise<void> {
    const user = this.current;
    this.current = new User();
    await Promise.all([this.endWork(), this.keep(Object.assign(user, signedOut))]);
  }

  private async changeTo(vlUin: string): Promise<void> {
    const { signal } = this;
    void this.prepare(vlUin);
    const user = await this.users.getOrMakeUser(vlUin);
    Object.assign(user, { lastTimeLoginCorpId: "", lastTimeLoginVid: "" });
    if (!signal.aborted) {
      this.current = user;
      await this.endWork();
    }
    if (this.current.vlUin !== vlUin) throw new Error(tooLate);
  }

  private async endWork(): Promise<void> {
    this.tenure.abort(new SignedOutError());
    this.tenure = new AbortController();
    await this.work?.end();
  }

  /** The session goes on when it can't be kept; then the next start signs in anew. */
  private keep(user: User): Promise<void> {
    return this.inTurn(async () => {
      const kept = await Promise.allSettled([
        user.vlUin === "" ? undefined : this.users.saveUser(user),
        this.invokeShell("mainService.setCookie", [this.session], true),
      ]);
      for (const outcome of kept) if (outcome.status === "rejected") this.log.error("the session is not kept:", outcome.reason);
      this.tellShell(); // once saved: by then it is known where the drive folder lies
    });
  }

  private tellShell(): void {
    void this.invokeShell("mainService.updateUser", [this.getUserInfo()]);
  }

  /** One change after the other, so that row and shell end with the last one. */
  private inTurn(change: () => Promise<void>): Promise<void> {
    const turn = this.lastTurn.then(change);
    this.lastTurn = turn.catch(() => {});
    return turn;
  }
}
