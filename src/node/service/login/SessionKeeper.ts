import { Logger } from "@/common/logsink";
import type { StandAlone } from "@/common/standAlone";
import type { InvokeShell } from "@/node/lib/invoke";
import type { EventCenter } from "@/node/lib/serviceEvents";
import { disk, Vorlix_LogoutReq } from "@/node/model/logic_model/disk";
import type { LoginAccount } from "@/node/service/login/LoginAccount";
import { OtherMemberError, type SessionOpener } from "@/node/service/login/SessionOpener";
import { bindRequests, type DriveRequests } from "@/node/service/rest/bindRequests";

/** Nobody waits longer to be signed out because the server does not answer. */
const logoutTimeoutMs = 5000;

type Needs = {
  readonly account: LoginAccount;
  readonly opener: SessionOpener;
  readonly invokeShell: InvokeShell;
  readonly standAlone: StandAlone;
  readonly events: EventCenter;
};

/** Renews the session of the account without asking the member, and ends it. */
export class SessionKeeper {
  private readonly log = new Logger("node/service/SessionKeeper");
  private isLeaving = false;
  /** On its way, for the account of that signal. */
  private renewal?: { readonly signal: AbortSignal; readonly end: Promise<boolean> };
  /** The account that a phone has signed in: its session came past the host app, which may not even run. */
  private ofCode = "";

  constructor(private readonly needs: Needs) {}

  /**
   * Signs the member in again: with a code of the host app, or with the token when there is no host app to follow. After a
   * sign-out, or while a sign-in window is open, that is left to the window.
   */
  async renew(client: DriveRequests, hasTokenFailed = false): Promise<boolean> {
    const { signal } = this.needs.account;
    // It comes out of the renewal that the others wait for.
    if (hasTokenFailed) return await this.signInAgain(client, hasTokenFailed);
    // Each new session ends the one before: whoever asks meanwhile gets the same one.
    if (this.renewal?.signal !== signal) {
      const renewal = { signal, end: this.signInAgain(client, false) };
      this.renewal = renewal;
      void renewal.end.finally(() => {
        if (this.renewal === renewal) this.renewal = undefined;
      });
    }
    return await this.renewal.end;
  }

  private async signInAgain(client: DriveRequests, hasTokenFailed: boolean): Promise<boolean> {
    const { account, opener, invokeShell, standAlone, events } = this.needs;
    const { user, signal } = account;
    const { lastTimeLoginVid: vid } = user;
    if (!vid || this.isLeaving) return false;
    const ofMember = bindRequests(client, signal); // who signs out meanwhile stays signed out
    try {
      if (await invokeShell("mainService.hasInstanceLoginWindow", [], true)) return false;
      if (this.ofCode === user.vlUin || (await standAlone.checkIsStandalongLogin())) {
        if (hasTokenFailed) events.emit("TOKEN_REFUSED");
        if (hasTokenFailed || !user.vlUinPwd) {
          // Signed out elsewhere, perhaps: nothing would ever succeed again.
          if (!signal.aborted) await this.leave("reLogin");
          return false;
        }
        return isOpen(await opener.withToken(ofMember, user, false));
      }
      const { data } = await invokeShell("mainService.halyx_getVid", [{ timeout: 6000 }], true);
      if (!data?.code || this.isLeaving) return false;
      if (data.vid && String(data.vid) !== vid) throw new OtherMemberError("the host app has another member");
      return isOpen(await opener.withCode(ofMember, { code: data.code, vcode: data.vcode ?? "" }, false, vid));
    } catch (error) {
      this.log.error("the session can not be renewed:", error);
      if (error instanceof OtherMemberError && !signal.aborted) await this.leave("loginOutBecauseOfConflictWithHalyx");
      return false;
    }
  }

  /** Who has signed in by a code, or "" after a sign-in by the host app. */
  noteCode(vlUin = ""): void {
    this.ofCode = vlUin;
  }

  /** Here and at the server. */
  async signOut(client: DriveRequests): Promise<void> {
    const { account } = this.needs;
    const { vlUinPwd: pwd } = account.session;
    this.isLeaving = true; // nobody is signed in again in order to be signed out
    try {
      if (pwd) await disk.logout(client, new Vorlix_LogoutReq({ pwd }), { timeoutMs: logoutTimeoutMs });
    } catch (error) {
      this.log.warn("the server keeps the sign-in token:", error);
    }
    this.isLeaving = false;
    await account.reset();
  }

  /** Forgets the session and leads to the sign-in page, which says why. Never fails. */
  async leave(reason: string, forget: () => Promise<void> = () => this.needs.account.reset()): Promise<void> {
    try {
      await forget();
      await this.needs.invokeShell("mainService.afterLoginOutFromNodeServer", [reason]);
    } catch (error) {
      this.log.error(`${reason} fail`, error);
    }
  }
}

const isOpen = ({ vlUin, vlSkey }: { readonly vlUin?: string; readonly vlSkey?: string }): boolean => Boolean(vlUin && vlSkey);
