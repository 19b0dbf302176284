import { createApp } from "vue";
import { createI18n, i18nKey } from "@/renderer/i18n/i18n";
import OnlineKick, { type NewDevice } from "@/renderer/pages/online_kick/OnlineKick.vue";

// In the member's own browser: neither shell nor service are there.
declare const cgiData: NewDevice;

const i18n = createI18n();
await i18n.speak(navigator.language);
createApp(OnlineKick, { newDevice: cgiData }).provide(i18nKey, i18n).mount("#app");
