import { Logger } from "@/common/logsink";
import { look, stateOf } from "@/node/service/disk/Stats";

const mostTries = 5;

/** Remembers which new entries of the drive folder need not be offered to the server again as long as they stay as they are. */
export class NewEntries {
  private readonly log = new Logger("DriveIndexer");
  /** In places that take none, as they were then. */
  private readonly refused = new Map<string, string>();
  /** How often entries, as they are, have gone to the server. */
  private readonly sent = new Map<string, number>();

  /** What the server takes and what still seems new afterwards would fill it with copies. */
  async mayTry(path: string): Promise<boolean> {
    const state = await describe(path);
    if (this.refused.get(path) === state) return false;
    const isEndless = (this.sent.get(path + state) ?? 0) >= mostTries;
    if (isEndless) this.log.error("it is sent up again and again, and so left:", path);
    return !isEndless;
  }

  async noteSent(path: string): Promise<void> {
    const key = path + (await describe(path));
    this.sent.set(key, (this.sent.get(key) ?? 0) + 1);
  }

  async noteRefused(path: string): Promise<void> {
    this.refused.set(path, await describe(path));
  }

  /** The member's rights have grown. */
  forgetRefusals(): void {
    this.refused.clear();
  }
}

/** But for marks, which the program itself writes. */
async function describe(path: string): Promise<string> {
  const found = await look(path);
  return found ? `${found.size} ${found.mtimeMs} ${stateOf(found).statIno}` : "";
}
