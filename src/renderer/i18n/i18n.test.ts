/*
 * Checks how a text finds its wording: the language picks a table, a missing entry leaves the key
 * as written, and rewordings count in simplified Chinese. Some tests drive a bare createI18n,
 * others a whole test page whose shell or service gives prepared answers, to see which language
 * comes first and when names are asked for. The tests share the document's lang attribute, as
 * speak writes it there.
 */
import { mount } from "@vue/test-utils";
import { expect, test, vi } from "vitest";
import { h } from "vue";
import { createI18n, i18nKey, type I18n } from "@/renderer/i18n/i18n";
import { withProductNames } from "@/renderer/i18n/productNames";
import TranslatedText from "@/renderer/i18n/TranslatedText.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

/**
 * Letter case does not matter, but a region must be listed: en-IN and zh-HK are not, so they fall
 * to simplified Chinese. The name constructor checks that inherited object properties are not
 * taken for entries.
 */
const cases = [
  { language: "en-GB", want: "Recent" },
  { language: "EN-us", want: "Recent" },
  { language: "tw", want: "最近瀏覽" },
  { language: "en-IN", want: "最近浏览" },
  { language: "zh-HK", want: "最近浏览" },
  { language: "", want: "最近浏览" },
  { language: "constructor", want: "最近浏览" },
];
test.each(cases)("a page that speaks $language", async ({ language, want }) => {
  const i18n = createI18n();
  await i18n.speak(language);
  expect(i18n.translate("最近浏览")).toBe(want);
  expect(document.documentElement.lang).toMatch(/^(zh-CN|zh-TW|en)$/);
});

test("a text that is in no table is shown as it is written", async () => {
  const i18n = createI18n();
  await i18n.speak("en");
  expect(i18n.translate("{x} 个，{y}", { x: 3 })).toBe("3 个，{y}");
  expect(i18n.translate("constructor")).toBe("constructor");
});

/** What the root of a new page writes in its first moment. */
async function firstWords(halyxLanguage: "en" | "", locale: string, answer: () => Promise<"en" | "zh-TW">) {
  const words: string[] = [];
  const root = { setup: () => () => (words.push(document.documentElement.lang), h("i")) };
  const modules = { appConnectionManager: { halyx_getHalyxLangConfig: answer } };
  await openTestPage(root, { shell: { facts: { locale }, globals: { halyxLanguage }, modules } });
  return words[0];
}
test("a page begins in the language that Halyx has told, else in the system's, and goes over to Halyx's answer", async () => {
  // Never settles, so the first word can only come from what was known at the start.
  const silence = (): Promise<never> => new Promise(() => {});
  expect(await firstWords("en", "zh-TW", silence)).toBe("en");
  expect(await firstWords("", "zh-TW", silence)).toBe("zh-TW");
  expect(await firstWords("", "en-US", () => Promise.reject(new Error("no Halyx")))).toBe("en");
  await firstWords("", "en-US", async () => "zh-TW");
  await vi.waitFor(() => expect(document.documentElement.lang).toBe("zh-TW"));
});

test("companies name the products, but never the members' files", () => {
  const i18n = createI18n();
  const keys = ["企业“{x}”在Nimbra", "登录Halyx", "取消"];
  // The value itself holds both words that get replaced: they stay, because the key is reworded
  // before {x} is filled in.
  const question = (): string => i18n.translate(keys[0] ?? "", { x: "企业Nimbra计划" });
  i18n.reword(withProductNames(keys, { halyx: "Halyx政务版", nimbra: "$&云盘", lettrio: "" }));
  expect(question()).toBe("单位“企业Nimbra计划”在$&云盘");
  expect([i18n.translate("登录Halyx"), i18n.translate("企业计划.docx")]).toEqual(["登录Halyx政务版", "企业计划.docx"]);
  // Replaces the former table as a whole: this edition contains 企业 and the other names are empty,
  // so the first key gets no entry and is shown as written.
  i18n.reword(withProductNames(keys, { halyx: "Halyx企业版", nimbra: "", lettrio: "" }));
  expect(question()).toBe("企业“企业Nimbra计划”在Nimbra");
});

test("the names are asked for once, and after a failure not before a minute has passed", async () => {
  // Only Date is faked, so the setTimeout below still waits in real time.
  vi.useFakeTimers({ now: 0, toFake: ["Date"] });
  let asked = 0;
  let i18n: I18n | undefined;
  const service = (method: string): object | undefined => {
    if (!method.endsWith("customName")) return undefined;
    if (++asked === 1) throw -5004;
    return { nimbraName: "云盘", lettrioName: "Lettrio" };
  };
  const { app } = await openTestPage({ render: () => null }, { service });
  i18n = app._context.provides[i18nKey as symbol] as I18n;
  // Time and requests so far: the failure still holds at 2, 60010 is more than 60000 later and
  // asks again, and that success is kept at 200000.
  for (const [now, want] of [
    [1, 1],
    [2, 1],
    [60_010, 2],
    [200_000, 2],
  ] as const) {
    vi.setSystemTime(now);
    i18n.translate("取消");
    await new Promise((resolve) => setTimeout(resolve, 5));
    expect(asked).toBe(want);
  }
  vi.useRealTimers();
});

test("a link stands inside a text, wherever the language has it", async () => {
  const i18n = createI18n();
  i18n.reword({ 可尝试更新: "试试{0}吧" });
  const text = mount(TranslatedText, {
    props: { text: "可尝试更新" },
    slots: { default: "<a>更新</a>" },
    global: { provide: { [i18nKey as symbol]: i18n } },
  });
  expect(text.html()).toBe("<span>试试<a>更新</a>吧</span>");
});
