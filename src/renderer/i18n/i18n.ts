import { inject, shallowRef, type InjectionKey, type ShallowRef } from "vue";
import type { Language } from "@/common/contract/shellModules";
import { loadTexts } from "@/common/texts/loadTexts";
import { createTranslator, type Texts, type Translator } from "@/common/texts/translator";

export type I18n = Translator & {
  readonly locale: ShallowRef<Language>;
  /** From now on the texts are in that language, or in simplified Chinese when it has no texts. They are read first. */
  readonly speak: (language: string) => Promise<void>;
  /** Texts that are said otherwise where this page runs; they count in simplified Chinese alone. */
  readonly reword: (texts: Texts) => void;
};

const localeAliases: ReadonlyMap<string, Language> = new Map([
  ...["cn", "zh-cn", "zh"].map((alias) => [alias, "zh-CN"] as const),
  ...["tw", "zh-tw"].map((alias) => [alias, "zh-TW"] as const),
  ...["en", "en-au", "en-ca", "en-gb", "en-nz", "en-us", "en-za"].map((alias) => [alias, "en"] as const),
]);

const noTexts: ReadonlyMap<string, string> = new Map();

/** `onLookUp` is called before a text is looked up that could be reworded. */
export function createI18n(onLookUp: () => void = () => {}): I18n {
  const locale = shallowRef<Language>("zh-CN");
  const texts = shallowRef(noTexts);
  const reworded = shallowRef(noTexts);
  let newest = 0;

  const speak: I18n["speak"] = async (language) => {
    const thisOne = ++newest;
    const chosen = localeAliases.get(language.toLowerCase()) ?? "zh-CN";
    if (chosen !== locale.value) {
      const table = await loadTexts(chosen);
      if (thisOne !== newest) return; // another answer has come meanwhile
      texts.value = table;
      locale.value = chosen;
    }
    document.documentElement.lang = chosen;
  };
  const find = (key: string): string | undefined => {
    if (locale.value !== "zh-CN") return texts.value.get(key);
    onLookUp();
    return reworded.value.get(key);
  };
  return { locale, ...createTranslator(find), speak, reword: (table) => (reworded.value = new Map(Object.entries(table))) };
}

export const i18nKey: InjectionKey<I18n> = Symbol("i18n");

/** The page's texts. Where nobody has given any, as in a widget on its own, texts stay as the code writes them. */
export const useI18n = (): I18n => inject(i18nKey, createI18n, true);
