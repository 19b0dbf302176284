import { Logger } from "@/common/logsink";
import type { Preference } from "@/common/node/Preference";
import type { SignIn } from "@/node/service/login/SignIn";

const repaired = "fixed_request_seq";

/** Mends what earlier versions have left in the rows, each once. Never fails: what is not mended is tried at the next start. */
export class PathRepair {
  private readonly log = new Logger("PathRepair");

  constructor(
    private readonly signIn: Pick<SignIn, "corpId" | "tables">,
    private readonly preference: Pick<Preference, "get" | "set">,
  ) {}

  /** Files without their company's folder. */
  async updateCorpNameInException(): Promise<void> {
    if ((await this.signIn.tables.files.getEmptyCorpNameCount()) > 0) await this.updateCorpNameInRoomItemAndFileItem();
  }

  async updateCorpNameInRoomItemAndFileItem(): Promise<void> {
    const { corpId, tables } = this.signIn;
    try {
      // Not made from the name: another company of the same name may have that folder.
      const corpName = (await tables.corps.getCorpByCorpId(corpId))?.encodedCorpName ?? "";
      if (corpName === "") return;
      await tables.rooms.updateCorpName(corpId, corpName);
      await tables.files.updateCorpName(corpId, corpName);
    } catch (error) {
      this.log.error("updateCorpNameInRoomItemAndFileItem ", error);
    }
  }

  /** Has every folder listed from the start once more. */
  async fixReqSequence(): Promise<void> {
    try {
      if (await this.preference.get(repaired)) return;
      await this.signIn.tables.files.updateReqSequence();
      await this.signIn.tables.rooms.updateReqSequence();
      await this.preference.set(repaired, true);
    } catch (error) {
      this.log.error("fixReqSequence ", error);
    }
  }
}
