/*
 * Waits for the started page, then mounts the unreachable page.
 */
import Unreachable from "@/renderer/pages/unreachable/Unreachable.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(Unreachable)).app.mount("#app");
