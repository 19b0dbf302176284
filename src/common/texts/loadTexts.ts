import type { Language } from "@/common/contract/shellModules";
import type { Texts } from "@/common/texts/translator";

const loaders: Readonly<Record<Language, () => Promise<Texts>>> = {
  "zh-CN": async () => ({}), // the code writes it
  "zh-TW": async () => (await import("@/common/texts/zh-TW")).zhTW,
  en: async () => (await import("@/common/texts/en")).en,
};

/** The table of one language, which is all that is read. */
export async function loadTexts(language: Language): Promise<ReadonlyMap<string, string>> {
  return new Map(Object.entries(await loaders[language]()));
}
