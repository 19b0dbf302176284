import { inject, shallowRef, type InjectionKey, type ShallowRef } from "vue";
import type { Language } from "@/common/contract/shellModules";
import { loadTexts } from "@/common/texts/loadTexts";
import { createTranslator, type Translator } from "@/common/texts/translator";

export type I18n = Translator & {
  readonly locale: ShallowRef<Language>;
  readonly chooseLocale: (askLanguage: () => Promise<string | undefined>, systemLocale: string) => Promise<void>;
};

const localeAliases: ReadonlyMap<string, Language> = new Map([
  ...["cn", "zh-cn", "zh"].map((alias) => [alias, "zh-CN"] as const),
  ...["tw", "zh-tw"].map((alias) => [alias, "zh-TW"] as const),
  ...["en", "en-au", "en-ca", "en-gb", "en-nz", "en-us", "en-za"].map((alias) => [alias, "en"] as const),
]);

export function createI18n(): I18n {
  const locale = shallowRef<Language>("zh-CN");
  const texts = shallowRef<ReadonlyMap<string, string>>(new Map());

  const chooseLocale: I18n["chooseLocale"] = async (askLanguage, systemLocale) => {
    const answer = await askLanguage().catch(() => systemLocale);
    const chosen = localeAliases.get(answer?.toLowerCase() ?? "") ?? "zh-CN";
    texts.value = await loadTexts(chosen);
    locale.value = chosen;
    document.documentElement.lang = chosen;
  };

  return { locale, ...createTranslator((key) => texts.value.get(key)), chooseLocale };
}

export const i18nKey: InjectionKey<I18n> = Symbol("i18n");

/** The page's texts. Where nobody has given any, as in a widget on its own, texts stay as the code writes them. */
export const useI18n = (): I18n => inject(i18nKey, createI18n, true);
