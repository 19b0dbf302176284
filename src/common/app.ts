import { Logger } from "@/common/logsink";
import { machineFacts } from "@/common/machineFacts";
import { OSUtils } from "@/common/OSUtils";
import { version } from "@/common/packageFacts";
import type { StandAlone } from "@/common/standAlone";

const log = new Logger("common/app");

/** First part of what requests say of their sender. Language and kind of sign-in follow it. */
export const appUserAgent = `Nimbra/${version} Device/${OSUtils.getHardcodeHostname()} System/${machineFacts().platform}`;

const languages: ReadonlyMap<string, string> = new Map([
  ["en", "Language/en"],
  ["zh-CN", "Language/zh"],
  ["zh-TW", "Language/zh_HK"],
]);

/** With a blank in front, which is all there is for an unknown language. */
export function getLangUserAgent(language: string): string {
  const part = languages.get(language) ?? "";
  log.info(`langUserAgent => ${part}`);
  return ` ${part}`;
}

export async function getLoginTypeAgent(mode: StandAlone): Promise<string> {
  const isStandalone = await mode.checkIsStandalongLogin().catch(() => false);
  return isStandalone ? "LoginType/ScanCodeLogin" : "LoginType/HalyxLogin";
}

/** The program's name in the path of its packaged executable; missing for a program that Node runs. */
export function readAppName(executable: string): string | undefined {
  const name = (OSUtils.isMacOs() ? /\/([^/]*?)\.app/i : /\/([^/]*?)\.exe/i).exec(executable)?.[1]?.split(" ")[0];
  log.info(`executable ${executable}, name ${name}`);
  return name;
}

/** The form of an icon that fits the system's bar, which on a Mac may be dark at the moment. */
export function getPlatformIconPath(folder: string, name: string, isDark: boolean): string {
  if (!OSUtils.isMacOs()) return `${folder}/${name}_win.png`;
  return `${folder}/${name}_mac_${isDark ? "dark" : "white"}.png`;
}
