import { inject, shallowReactive, shallowRef, type InjectionKey, type ShallowRef } from "vue";
import type { Language } from "@/common/contract/shellModules";

/** Texts by their simplified-Chinese form, which is what the code writes. */
export type Texts = Readonly<Record<string, string>>;
export type TextValues = Readonly<Record<string, string | number>> | ReadonlyArray<string | number>;

export type I18n = {
  readonly locale: ShallowRef<Language>;
  readonly translate: (key: string, values?: TextValues) => string;
  /** Of a text that holds choices between " | ", the one for the count. */
  readonly translatePlural: (key: string, count: number, values?: TextValues) => string;
  readonly chooseLocale: (askLanguage: () => Promise<string | undefined>, systemLocale: string) => Promise<void>;
};

const localeAliases: ReadonlyMap<string, Language> = new Map([
  ...["cn", "zh-cn", "zh"].map((alias) => [alias, "zh-CN"] as const),
  ...["tw", "zh-tw"].map((alias) => [alias, "zh-TW"] as const),
  ...["en", "en-au", "en-ca", "en-gb", "en-nz", "en-us", "en-za"].map((alias) => [alias, "en"] as const),
]);

/** The other languages are loaded when one of them is chosen: most members never need them. */
const loadTexts: Partial<Record<Language, () => Promise<Texts>>> = {
  "zh-TW": async () => (await import("@/renderer/i18n/zhTW")).zhTW,
  en: async () => (await import("@/renderer/i18n/en")).en,
};

export function createI18n(): I18n {
  const locale = shallowRef<Language>("zh-CN");
  const tables = shallowReactive<Partial<Record<Language, ReadonlyMap<string, string>>>>({});

  const find = (key: string): string => tables[locale.value]?.get(key) ?? key;
  const translate: I18n["translate"] = (key, values) => fillIn(find(key), values);
  const translatePlural: I18n["translatePlural"] = (key, count, values) => fillIn(choose(find(key).split(" | "), count), values);

  const chooseLocale: I18n["chooseLocale"] = async (askLanguage, systemLocale) => {
    const answer = await askLanguage().catch(() => systemLocale);
    const chosen = localeAliases.get(answer?.toLowerCase() ?? "") ?? "zh-CN";
    const texts = await loadTexts[chosen]?.();
    if (texts) tables[chosen] = new Map(Object.entries(texts));
    locale.value = chosen;
    document.documentElement.lang = chosen;
  };

  return { locale, translate, translatePlural, chooseLocale };
}

/** Three choices are for none, one and many, two for one and all else. */
function choose([first = "", second = first, third]: readonly string[], count: number): string {
  if (third === undefined) return count === 1 ? first : second;
  return [first, second][count] ?? third;
}

function fillIn(text: string, values: TextValues | undefined): string {
  if (!values) return text;
  return text.replaceAll(/\{(\w+)\}/g, (mark, name: string) =>
    String((values as Readonly<Record<string, string | number>>)[name] ?? mark),
  );
}

export const i18nKey: InjectionKey<I18n> = Symbol("i18n");

export function useI18n(): I18n {
  const i18n = inject(i18nKey);
  if (!i18n) throw new Error("the page was started without its texts");
  return i18n;
}
