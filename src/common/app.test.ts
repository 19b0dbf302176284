import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getLangUserAgent, getLoginTypeAgent, getPlatformIconPath, readAppName } from "@/common/app";
import { StandAlone } from "@/common/standAlone";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("the mode is asked for once; who waits too long is told no, later callers hear the answer", async () => {
  const ask = vi.fn(() => new Promise<boolean>((resolve) => setTimeout(() => resolve(true), 6000)));
  const mode = new StandAlone(ask, 5000);
  const first = Promise.all([mode.checkIsStandalongLogin(), getLoginTypeAgent(mode)]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await first).toEqual([false, "LoginType/HalyxLogin"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await getLoginTypeAgent(mode)).toBe("LoginType/ScanCodeLogin");
  expect(ask).toHaveBeenCalledOnce();
});

test("a failed question is asked again", async () => {
  const ask = vi.fn().mockRejectedValueOnce(new Error("shell gone")).mockResolvedValue(true);
  const mode = new StandAlone(ask);
  await expect(mode.checkIsStandalongLogin()).rejects.toThrow("shell gone");
  expect(await mode.checkIsStandalongLogin()).toBe(true);
});

test("languages in the agent text", () => {
  expect(["zh-TW", "fr"].map(getLangUserAgent)).toEqual([" Language/zh_HK", " "]);
});

test("names and icons of the two forms", () => {
  const read = () => [
    readAppName("/Applications/Nimbra.app/Contents/MacOS/Nimbra"),
    readAppName("C:/Program Files/Nimbra Local.exe"),
    getPlatformIconPath("static", "tray", true),
  ];
  vi.stubEnv("NB_PLATFORM_BRANCH", "mac");
  expect(read()).toEqual(["Nimbra", undefined, "static/tray_mac_dark.png"]);
  vi.stubEnv("NB_PLATFORM_BRANCH", "win");
  expect(read()).toEqual([undefined, "Nimbra", "static/tray_win.png"]);
});
