/*
 * Shows the reason why the app couldn't start, in a window of its own. It reads the kind of error
 * and the language through the bridge, waits for the texts of that language and only then mounts,
 * so no untranslated text appears first.
 */
import { createApp } from "vue";
import type { Language } from "@/common/contract/shellModules";
import type { StartupErrorType } from "@/common/contract/startupErrors";
import { widgetHostKey } from "@/renderer/components/widgetHost";
import { createI18n, i18nKey } from "@/renderer/i18n/i18n";
import ErrorTips from "@/renderer/pages/errorTips/ErrorTips.vue";
import { createGetGlobal } from "@/renderer/platform/getGlobal";

// Stands on nothing but the bridge: it has to show when the local service, the shared state and Halyx are silent.
const { desktop } = window;
const getGlobal = createGetGlobal(desktop);
const { type } = (desktop.getGlobal("errorTips.htmloption") ?? {}) as { readonly type?: StartupErrorType };
const shell = getGlobal("mainProcessModule");
const ownWindow = {
  // The window can only be closed; the rest does nothing and is there because the host's shape
  // asks for it.
  isMax: () => false,
  onMaxChange: () => () => {},
  min: () => {},
  toggleMax: () => {},
  close: () => void shell.CommonWindowController.invoke("closeWindow"),
};

const i18n = createI18n();
// An empty language counts as none, and the locale of the machine takes its place.
await i18n.speak((desktop.getGlobal("halyxLanguage") as Language | "" | undefined) || desktop.facts.locale);
createApp(ErrorTips, { type, openAddress: (address: string) => void shell.mainService.openSchemeUrl(address) })
  .provide(i18nKey, i18n)
  .provide(widgetHostKey, { ownWindow })
  .mount("#app");
