import { boardSocket, type BlackboardNotice } from "@/common/wire/boards";
import type { Company } from "../company/company";
import { NoticeSockets } from "../drive/noticeSockets";
import type { Faults } from "../faults";
import type { Journal } from "../journal";
import type { Sessions } from "../drive/sessions";

/** The socket on which members hear of their boards. */
export class BoardNotices extends NoticeSockets {
  /** What those have yet to hear who did it. */
  private heldEchoes: Array<() => void> | undefined;

  constructor(sessions: Sessions, journal: Journal, faults: Faults) {
    super(sessions, journal, faults, { path: boardSocket.keepAlive, answer: { reply_id: boardSocket.keptAliveId } });
  }

  /** It takes another road than the answer to whoever did it, and is often there first. Bots hear nothing. */
  announce(company: Company, vids: Iterable<string>, notice: BlackboardNotice, by = ""): void {
    const content = { "blackboard-message": Buffer.from(JSON.stringify({ msg: notice })).toString("base64") };
    for (const vid of new Set(vids)) {
      const member = company.member(BigInt(vid));
      if (!member) continue;
      const tell = (): void => void this.send(member, content);
      if (vid === by && this.heldEchoes) this.heldEchoes.push(tell);
      else tell();
    }
  }

  holdEchoes(isHeld: boolean): void {
    for (const tell of this.heldEchoes ?? []) tell();
    this.heldEchoes = isHeld ? [] : undefined;
  }
}
