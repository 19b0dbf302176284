import os, { type NetworkInterfaceInfo } from "node:os";
import { afterEach, expect, test, vi } from "vitest";
import type { PageFacts } from "@/common/contract/pageBridge";
import { DeviceIdUtils } from "@/common/DeviceIdUtils";
import type { Preference } from "@/common/node/Preference";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.resetModules();
});

const cards = (...addresses: string[]) =>
  vi.spyOn(os, "networkInterfaces").mockReturnValue({ cards: addresses.map((mac) => ({ mac }) as NetworkInterfaceInfo) });
const store = (deviceId?: string, set = vi.fn()) => ({ get: async () => deviceId, set }) as unknown as Preference;

test("the machine is named after its first real network card, and keeps that name", async () => {
  cards("00:00:00:00:00:00", "02:fc:00:00:00:01", "02:fc:00:00:00:02");
  const hash = "f6298bff015cb6c5";
  expect(DeviceIdUtils.getMAC()).toBe(hash);
  const set = vi.fn();
  expect([await DeviceIdUtils.getDeviceId(store("-1", set)), await DeviceIdUtils.getDeviceId(store("before"))]).toEqual([
    hash,
    "before",
  ]);
  expect(set).toHaveBeenCalledExactlyOnceWith("deviceId", hash);
});

test("without a card of its own the machine is named after the system's id", () => {
  cards("ac:de:48:00:11:22");
  expect(DeviceIdUtils.getMAC()).toMatch(/^[0-9a-f]{64}$/);
});

const hosts = [
  { name: "Latin letters stay", hostName: "büro", want: "büro" },
  { name: "others can't travel in a header", hostName: "电脑", want: "Nimbra-card" },
];
test.each(hosts)("host name: $name", async ({ hostName, want }) => {
  vi.stubGlobal("desktop", { facts: { hostName, hardwareHash: "card" } as PageFacts });
  const { OSUtils } = await import("@/common/OSUtils");
  expect(OSUtils.getHardcodeHostname()).toBe(want);
});

const systems = [
  { platform: "win32", release: "10.0.19045", want: ["10.0", false] },
  { platform: "win32", release: "5.1.2600", want: ["5.1", true] },
  { platform: "linux", release: "5.15.0-1", want: ["5.15", false] },
];
test.each(systems)("$platform $release", async ({ platform, release, want }) => {
  vi.stubGlobal("desktop", { facts: { platform, release } as PageFacts });
  const { OSUtils } = await import("@/common/OSUtils");
  expect([OSUtils.version(), OSUtils.isWindowsXP()]).toEqual(want);
});
