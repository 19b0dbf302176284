/*
 * Each row gives a stored preference and a system locale and names the language that must win,
 * with no real preference store.
 */
import { expect, test } from "vitest";
import type { Preference } from "@/common/node/Preference";
import { SettingController } from "@/main/account/SettingController";

const cases = [
  { name: "the system's", stored: undefined, system: "ZH_tw", want: "zh-TW" },
  { name: "the system's, when it was chosen", stored: "systemLanguage", system: "en-US", want: "en" },
  { name: "the member's own before the system's", stored: "zh-TW", system: "en-US", want: "zh-TW" },
  { name: "Chinese for one that is not known", stored: undefined, system: "en-IN", want: "zh-CN" },
];
test.each(cases)("the language is $name", async ({ stored, system, want }) => {
  // The fake gives the same answer to any key, which will do while getLanguage reads one key.
  const preference = { get: async () => stored } as unknown as Preference;
  expect(await new SettingController(preference, () => system).getLanguage()).toBe(want);
});
