import type { SQLiteHelper } from "@quorvane/nm-db";
import type { PublicUser } from "@/common/contract/account";
import type { SseMessage } from "@/common/contract/sseMessages";
import { Logger } from "@/common/logsink";
import type { User } from "@/node/model/db_model/public_domain_model/User";
import { createUserTables, type UserTables } from "@/node/model/db_model/user_domain_model";
import type { Member } from "@/node/model/db_model/user_domain_model/Member";
import type { StoreOwner } from "@/node/model/db_model/user_domain_model/SQLitePathUtils";
import { UserStore } from "@/node/model/db_model/user_domain_model/UserStore";
import { PathDamon } from "@/node/service/login/PathDamon";
import { describeUser, type LoginAccount } from "@/node/service/login/LoginAccount";
import { bindRequests, type DriveRequests } from "@/node/service/rest/bindRequests";

type SignInParts = {
  readonly account: Pick<LoginAccount, "user" | "signal" | "update" | "changeRootDirectory">;
  readonly rest: DriveRequests;
  readonly openStore: (owner: StoreOwner) => Promise<SQLiteHelper>;
  /** Tells the pages. */
  readonly broadcast: (message: SseMessage) => void;
};

/** The next member does not wait for ever because something of the last one hangs. */
const longestStepMs = 10_000;

/**
 * A member at work in a company, from the sign-in to the sign-out or the change of company; a renewed session goes on with the
 * same one. Whatever belongs to an account reaches server and store through it alone. So nobody asks whether the member is still
 * the same: what comes late fails by itself.
 */
export class SignIn implements Member {
  readonly vlUin: string;
  readonly nimbraUin: string;
  readonly corpId: string;
  readonly vid: string;
  /** Aborted at once when it is over. What runs for long breaks off then. */
  readonly signal: AbortSignal;
  /** Fails from then on. */
  readonly rest: DriveRequests;
  /** What ends with the sign-in can still write to them; then they are closed. */
  readonly tables: UserTables;
  private readonly log = new Logger("node/service/SignIn");
  private readonly account: SignInParts["account"];
  private readonly user: Readonly<User>;
  private readonly endings: Array<() => unknown> = [];
  private isOver = false;

  /** That of whoever the account is at the moment. */
  constructor({ account, rest, openStore, broadcast }: SignInParts) {
    this.account = account;
    this.user = account.user;
    this.signal = account.signal;
    ({ vlUin: this.vlUin, nimbraUin: this.nimbraUin, lastTimeLoginCorpId: this.corpId, lastTimeLoginVid: this.vid } = this.user);
    this.rest = bindRequests(rest, this.signal);
    const store = new UserStore(() => openStore({ uin: this.vlUin, corpId: this.corpId }));
    this.tables = createUserTables({ store: () => store.getSingleSqliteHelper(), member: this, broadcast });
    this.onEnd(async () => {
      await this.tables.settle();
      await store.close();
    });
  }

  /** Who asks, as most requests name it. */
  get identity(): { readonly vid: string; readonly corp_id: string } {
    return { vid: this.vid, corp_id: this.corpId };
  }

  get nickname(): string {
    return this.user.nickname;
  }

  /** The drive may be moved meanwhile. */
  get driveRoot(): string {
    return PathDamon.getDriveRoot(this.user);
  }

  describeUser(): PublicUser {
    return describeUser(this.user);
  }

  async updateProfile(profile: Pick<User, "nickname" | "avatar" | "mobile">): Promise<void> {
    this.signal.throwIfAborted();
    await this.account.update(profile);
  }

  /** Fails when that can't be kept: then the drive lies where it was. */
  async moveDrive(rootDirectory: string): Promise<void> {
    this.signal.throwIfAborted();
    await this.account.changeRootDirectory(rootDirectory);
  }

  /** For what has to end before the sign-in does, the newest first. Given late, it ends at once. */
  onEnd(end: () => unknown): void {
    if (this.isOver) void this.run(end);
    else this.endings.push(end);
  }

  /** One after the other: the store, which was there first, closes last. Never fails. */
  async end(): Promise<void> {
    for (let end = this.endings.pop(); end; end = this.endings.pop()) await this.run(end);
    this.isOver = true;
  }

  private async run(end: () => unknown): Promise<void> {
    let limit: NodeJS.Timeout | undefined;
    const tooLong = new Promise((_resolve, reject) => {
      limit = setTimeout(() => reject(new Error("it does not end")), longestStepMs);
    });
    try {
      await Promise.race([end(), tooLong]);
    } catch (error) {
      this.log.error("something of the last sign-in has not ended well:", error);
    }
    clearTimeout(limit);
  }
}
