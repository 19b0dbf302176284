import { createApp } from "vue";
import type { Language } from "@/common/contract/shellModules";
import { createI18n, i18nKey } from "@/renderer/i18n/i18n";
import { watchDirectionSigns } from "@/renderer/platform/directionSigns";
import { createDialogShell } from "@/renderer/pages/systemDialog/dialogShell";
import SystemDialog from "@/renderer/pages/systemDialog/SystemDialog.vue";

// Stands on nothing but the bridge: it has to show errors while the local service and the shared state are still missing.
const { desktop } = window;
const shell = createDialogShell(desktop);
const i18n = createI18n();
const halyxLanguage = desktop.getGlobal("halyxLanguage") as Language | "" | undefined;
const [question] = await Promise.all([shell.question(), i18n.speak(halyxLanguage || desktop.facts.locale)]);
watchDirectionSigns(document);
document.title = i18n.translate(question.title);
createApp(SystemDialog, { shell, question }).provide(i18nKey, i18n).mount("#app");
