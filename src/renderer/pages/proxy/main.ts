/*
 * Mounts the proxy settings page once startPage has made its app.
 */
import ProxySetting from "@/renderer/pages/proxy/ProxySetting.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(ProxySetting)).app.mount("#app");
