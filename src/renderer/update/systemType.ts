import { OSUtils } from "@/common/OSUtils";

/** As the server counts systems when it is asked for a newer version. */
export const systemType = (): string => {
  if (OSUtils.isMacOs()) return "8";
  return OSUtils.isWindowsXP() ? "9" : "7";
};
