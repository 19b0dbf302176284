/** Every format of the runtime knows it. One for dates would take longest to make, and the start waits for this. */
export const systemLocale = (): string => new Intl.PluralRules().resolvedOptions().locale;
