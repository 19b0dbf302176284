import { machineFacts } from "@/common/machineFacts";
import { platformBranch } from "@/common/platformBranch";

/** Headers carry no other characters. */
const safeText = /^[\t\x20-\x7e\x80-\xff]*$/;

let safeHostName: string | undefined;

/** The old Windows systems are told by the real platform: a Linux release may begin with the same digits. */
const isWindowsRelease = (...starts: readonly string[]): boolean => {
  const { platform, release } = machineFacts();
  return platform === "win32" && starts.some((start) => release.startsWith(start));
};

export const OSUtils = {
  /** The host name for headers and reports; a made-up one when headers can't carry it. */
  getHardcodeHostname(): string {
    try {
      const machine = machineFacts();
      return (safeHostName ??= safeText.test(machine.hostName) ? machine.hostName : `Nimbra-${machine.hardwareHash}`);
    } catch {
      return "Nimbra";
    }
  },

  /** Which form of the program runs; for the system's own services ask the real platform. */
  isWindows: (): boolean => platformBranch() === "win",
  isMacOs: (): boolean => platformBranch() === "mac",

  /** "10.0" of the release "10.0.19045". */
  version: (): string => machineFacts().release.split(".").slice(0, 2).join("."),

  isWindowsXP: (): boolean => isWindowsRelease("5.1", "5.2"),
  __is64bitWindowsXP: (): boolean => isWindowsRelease("5.2"),
};
