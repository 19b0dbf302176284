/** The same in each language of the program, by the names that its requests give them. */
export type ByLanguage<T> = { readonly zh: T; readonly zh_HK: T; readonly en: T };
export type Language = keyof ByLanguage<unknown>;

export const written = <T>(zh: T, zh_HK: T, en: T): ByLanguage<T> => ({ zh, zh_HK, en });

/** Each request of the program names the member's language; who names none reads simplified Chinese. */
export function languageOf(userAgent = ""): Language {
  const [, named] = /\bLanguage\/(en|zh_HK)\b/.exec(userAgent) ?? [];
  return (named as Language | undefined) ?? "zh";
}

/** What members have written themselves is the same in all. */
export const readIn = (language: Language, text: string | ByLanguage<string>): string =>
  typeof text === "string" ? text : text[language];
