import { randomBytes } from "node:crypto";
import type { Member } from "../company/company";

const lifeMs = 7 * 86_400_000;

/**
 * How long a member's earlier sessions go on after a new sign-in. Requests that ran side by side each renew for
 * themselves: without it each would end the session of the one before.
 */
const earlierLifeMs = 10 * 60_000;

export type Session = {
  readonly member: Member;
  readonly sid: string;
  readonly skey: string;
  readonly dataTicket: string;
  readonly hostTicket: string;
  untilMs: number;
};

export const cookiesOf = (session: Session) => ({
  nimbra_sid: session.sid,
  nimbra_uin: String(session.member.vid),
  nimbra_skey: session.skey,
  vl_hxticket: session.hostTicket,
  nimbra_ticket: session.dataTicket,
});

const secret = (): string => randomBytes(24).toString("base64url");

export class Sessions {
  private readonly open = new Map<string, Session>();
  private readonly tokens = new Map<string, Member>();

  start(member: Member): Session {
    const nowMs = Date.now();
    for (const session of this.open.values()) {
      if (session.member === member) session.untilMs = Math.min(session.untilMs, nowMs + earlierLifeMs);
      if (session.untilMs <= nowMs) this.open.delete(session.sid);
    }
    const session = {
      member,
      sid: secret(),
      skey: secret(),
      dataTicket: secret(),
      hostTicket: secret(),
      untilMs: nowMs + lifeMs,
    };
    this.open.set(session.sid, session);
    return session;
  }

  find(cookies: Readonly<Record<string, string>>): Session | undefined {
    const session = this.open.get(cookies["nimbra_sid"] ?? "");
    const isSound =
      session &&
      session.untilMs > Date.now() &&
      session.skey === cookies["nimbra_skey"] &&
      String(session.member.vid) === cookies["nimbra_uin"];
    return isSound ? session : undefined;
  }

  isSignedIn(member: Member): boolean {
    return [...this.open.values()].some((session) => session.member === member && session.untilMs > Date.now());
  }

  /** For a later sign-in without the host app. */
  giveToken(member: Member): string {
    const token = secret();
    this.tokens.set(token, member);
    return token;
  }

  memberOfToken(token: string): Member | undefined {
    return this.tokens.get(token);
  }

  forgetToken(token: string): void {
    this.tokens.delete(token);
  }

  /** Without a member, everybody's. */
  end(member?: Member): void {
    for (const { sid, member: owner } of this.open.values()) if (!member || owner === member) this.open.delete(sid);
  }
}
