import type { Preference } from "@/common/node/Preference";

const key = "dmpFileVersionInstallTime";

export const AppUtils = {
  /** Filled in by the build tool; only unbuilt code says yes. */
  isDev: (): boolean => (import.meta as unknown as { readonly env: { readonly DEV: boolean } }).env.DEV,

  /** When this installation was first used, in milliseconds since the epoch: older crash dumps belong to another one. */
  async getSupportDmpVersionInstallTime(preference: Preference): Promise<number> {
    const stored = await preference.get<number>(key);
    if (stored) return stored;
    const now = Date.now();
    await preference.set(key, now, true);
    return now;
  },
};
