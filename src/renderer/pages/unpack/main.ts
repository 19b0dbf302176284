/*
 * Waits for the started page, then mounts the unpack page.
 */
import Unpack from "@/renderer/pages/unpack/Unpack.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(Unpack)).app.mount("#app");
