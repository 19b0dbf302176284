import LoginUnOpenHalyx from "@/renderer/pages/login/LoginUnOpenHalyx.vue";
import { startPage } from "@/renderer/startPage";

startPage(LoginUnOpenHalyx).app.mount("#app");
