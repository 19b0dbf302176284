import { expect, test } from "vitest";
import { createI18n } from "@/renderer/i18n/i18n";

const cases = [
  { answer: "en-GB", want: "Recent" },
  { answer: "EN-us", want: "Recent" },
  { answer: "tw", want: "最近瀏覽" },
  { answer: "en-IN", want: "最近浏览" },
  { answer: "zh-HK", want: "最近浏览" },
  { answer: "", want: "最近浏览" },
  { answer: "constructor", want: "最近浏览" },
];
test.each(cases)("Halyx speaks $answer", async ({ answer, want }) => {
  const i18n = createI18n();
  await i18n.chooseLocale(async () => answer, "en");
  expect(i18n.translate("最近浏览")).toBe(want);
  expect(document.documentElement.lang).toMatch(/^(zh-CN|zh-TW|en)$/);
});

test("without Halyx the system's language counts; a text that is in no table is shown as it is written", async () => {
  const i18n = createI18n();
  await i18n.chooseLocale(() => Promise.reject(new Error("no answer")), "en-US");
  expect(i18n.translate("关闭")).toBe("Close");
  expect(i18n.translate("{x} 个，{y}", { x: 3 })).toBe("3 个，{y}");
  expect(i18n.translate("constructor")).toBe("constructor");
});
