import { machineFacts } from "@/common/machineFacts";
import { OSUtils } from "@/common/OSUtils";
import type { Preference } from "@/common/node/Preference";

const key = "deviceId";

/** Names the machine in reports, sign-ins and to peers. */
export const DeviceIdUtils = {
  /** From a network card's address, so that it is the same in every process; "-0" when there is nothing to take it from. */
  getMAC: (): string => machineFacts().hardwareHash,

  /** Stays what it was first, whatever becomes of the network cards. Pages, which keep no preferences, give none. */
  async getDeviceId(preference?: Preference): Promise<string> {
    try {
      if (OSUtils.isWindowsXP()) return "xp";
      const hash = DeviceIdUtils.getMAC();
      if (!preference) return hash;
      const stored = await preference.get<string>(key);
      if (stored && stored !== "-1") return stored;
      await preference.set(key, hash);
      return hash;
    } catch {
      return "-1";
    }
  },
};
