/*
 * Starts the helper page, then mounts its app on `#app`.
 */
import Helper from "@/renderer/pages/helper/Helper.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(Helper)).app.mount("#app");
