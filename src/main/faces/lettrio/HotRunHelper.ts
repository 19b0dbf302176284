import { lumiq } from "@/common/lumiq";
import type { Preference } from "@/common/node/Preference";

const key = "lettrio_open_counts";
const often = 2;

/** Knows whether the member comes to documents from Halyx so often that they are worth being made ready. */
export class HotRunHelper {
  constructor(private readonly preference: Pick<Preference, "get" | "set">) {}

  async updateLettrioOpenCounts(): Promise<void> {
    await this.preference.set(key, (await this.read()) + 1);
  }

  /** Asked at each start: the count begins anew. */
  async checkAndUpdateWarmUpLettrio(): Promise<boolean> {
    const isOften = (await this.read()) >= often;
    if (isOften) lumiq.onEvent("nimbra_hot_run_lettrio");
    await this.clearLettrioOpenCounts();
    return isOften;
  }

  async clearLettrioOpenCounts(): Promise<void> {
    await this.preference.set(key, 0);
  }

  private async read(): Promise<number> {
    return Number(await this.preference.get(key)) || 0;
  }
}
