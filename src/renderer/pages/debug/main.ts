import DebugSetting from "@/renderer/pages/debug/DebugSetting.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(DebugSetting)).app.mount("#app");
