import { randomBytes } from "node:crypto";
import type { Member } from "../company/company";
import type { Cookies } from "../drive/readCookies";

const secret = (): string => randomBytes(24).toString("base64url");

/** Who is signed in to the documents service. The page of a document never gets the drive's own session. */
export class DocumentSessions {
  private readonly open = new Map<string, Member>();

  start(member: Member) {
    const [sid, oldSid] = [secret(), secret()];
    this.open.set(sid, member).set(oldSid, member);
    return { scrivo_sid: sid, scrivo_skey: secret(), old_sid: oldSid, old_skey: secret() };
  }

  /** Documents of the first generation have cookies of their own. */
  find(cookies: Cookies): Member | undefined {
    const pairs = [
      ["scrivo_sid", "scrivo_vid"],
      ["docsid", "docsuin"],
    ] as const;
    return pairs
      .map(([sid, vid]) => ({ member: this.open.get(cookies[sid] ?? ""), vid: cookies[vid] }))
      .find(({ member, vid }) => member && String(member.vid) === vid)?.member;
  }

  end(member?: Member): void {
    for (const [sid, owner] of this.open) if (!member || owner === member) this.open.delete(sid);
  }
}
