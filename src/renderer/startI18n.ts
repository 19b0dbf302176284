import { watchEffect } from "vue";
import type { PageBridge } from "@/common/contract/pageBridge";
import { loadTexts } from "@/common/texts/loadTexts";
import { createI18n, type I18n } from "@/renderer/i18n/i18n";
import { withProductNames, type ProductNames } from "@/renderer/i18n/productNames";
import { Logger } from "@/renderer/platform/Logger";
import type { Platform } from "@/renderer/platform/platform";

const pauseAfterFailureMs = 60_000;
const logger = new Logger("renderer/i18n/index");

/** The page's texts, complete in its language when this is done. They change when Halyx says that it speaks another one. */
export async function startI18n(platform: Platform, { locale }: PageBridge["facts"]): Promise<I18n> {
  const { EventsCenter, Logic, getGlobal } = platform;
  const i18n = createI18n(askNow(async () => i18n.reword(await readRewordedTexts(platform))));
  EventsCenter.halyxLanguageChange("on", (_event, language) => void i18n.speak(language));
  await i18n.speak(getGlobal("halyxLanguage") || locale);
  Logic.halyx_getHalyxLangConfig()
    .then(i18n.speak)
    .catch((error: unknown) => logger.error("setI18nLocaleFromHalyx error => ", error));

  // Own pages are called by the program's name until they know better.
  const { title } = document;
  let told = title;
  if (title === "Nimbra" || title === "Lettrio") {
    watchEffect(() => {
      const name = i18n.translate(title);
      if (document.title === told) document.title = told = name;
    });
  }
  return i18n;
}

/** One question at a time, none after an answer, and after a failure none for a while. */
function askNow(ask: () => Promise<void>): () => void {
  let nextAt = 0;
  return () => {
    if (Date.now() < nextAt) return;
    nextAt = Infinity;
    ask().catch((error: unknown) => {
      logger.warn("the names of the products are not known", error);
      nextAt = Date.now() + pauseAfterFailureMs;
    });
  };
}

export async function readRewordedTexts({ Logic, getGlobal, invoke }: Platform) {
  const { readRegAttribute } = getGlobal("mainProcessModule").windowsPlatformApi;
  const [halyx, own] = await Promise.all([
    Logic.isWindows() ? readRegAttribute("Software\\Quorvane\\HalyxLocal", "CurrentProductName").catch(() => "") : "",
    invoke.invokeForbidCancelWhenRouteChange("NimbraPipeIpc.customName"),
  ]);
  const names: ProductNames = { halyx: halyx || "", nimbra: own?.nimbraName ?? "", lettrio: own?.lettrioName ?? "" };
  const areUsual = !names.halyx && ["", "Nimbra"].includes(names.nimbra) && ["", "Lettrio"].includes(names.lettrio);
  return areUsual ? {} : withProductNames([...(await loadTexts("zh-TW")).keys()], names);
}
