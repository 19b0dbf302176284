/*
 * Turns the stored choice and the system's locale into one of three languages, and keeps the
 * switch for automatic sign-in. A known stored language wins, then the locale, then Chinese;
 * nothing is cached, so a change counts from the next call.
 */
import type { Language } from "@/common/contract/shellModules";
import type { Preference } from "@/common/node/Preference";
import type { ShellModule } from "@/main/lib/ShellModule";

const languages: ReadonlyArray<readonly [Language, readonly string[]]> = [
  ["zh-CN", ["zh", "zh-cn", "zh_cn"]],
  ["en", ["en", "en-au", "en-ca", "en-gb", "en-nz", "en-us", "en-za"]],
  ["zh-TW", ["zh-tw", "zh_tw", "zh-hk", "zh_hk"]],
];

/**
 * Names must match whole, in any case: "ZH_tw" gives zh-TW, but "en-IN" is not listed and gives
 * undefined.
 */
export const findLanguage = (name: string): Language | undefined =>
  languages.find(([, names]) => names.includes(name.toLowerCase()))?.[0];

/** The language and automatic sign-in that the member has chosen. */
export class SettingController implements ShellModule<"settingController"> {
  constructor(
    private readonly preference: Preference,
    private readonly systemLocale: () => string,
  ) {}

  async getLanguage(): Promise<Language> {
    const chosen = await this.getChosenLanguage();
    return findLanguage(chosen === "systemLanguage" ? this.systemLocale() : chosen) ?? "zh-CN";
  }

  async getChosenLanguage(): Promise<Language | "systemLanguage"> {
    return findLanguage((await this.preference.get<string>("language")) ?? "") ?? "systemLanguage";
  }

  async setLanguage(language: Language | "systemLanguage"): Promise<void> {
    await this.preference.set("language", language);
  }

  async getAutoLogin(): Promise<boolean> {
    // A stored false stays false; only a missing value counts as on.
    return (await this.preference.get<boolean>("autoLoginEnabled")) ?? true;
  }

  async setAutoLogin(isOn: boolean): Promise<void> {
    await this.preference.set("autoLoginEnabled", isOn);
  }
}
