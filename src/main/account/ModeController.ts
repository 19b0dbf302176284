import { buildInfo } from "@/common/packageFacts";
import type { Preference } from "@/common/node/Preference";

/** In the preferences. */
export const standAloneKey = "debugIsStandalongLogin";

/**
 * Whether the program signs in by itself instead of following Halyx. Halyx always counts as installed, so only a build, a
 * developer's preference or this one start turns it on.
 */
export class ModeController {
  constructor(
    private readonly preference: Preference,
    private readonly isThisTime: boolean,
  ) {}

  async checkIsStandalongLogin(): Promise<boolean> {
    if (this.isThisTime) return true;
    const stored = await this.preference.get<boolean>(standAloneKey);
    if (typeof stored === "boolean") return stored;
    const isForced = buildInfo.isForceStandalongLogin === "true";
    await this.preference.set(standAloneKey, isForced);
    return isForced;
  }
}
