import LoginUnOpenHalyx from "@/renderer/pages/login/LoginUnOpenHalyx.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(LoginUnOpenHalyx)).app.mount("#app");
