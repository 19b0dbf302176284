/*
 * Waits for the started page, then mounts the update window.
 */
import UpdateWindow from "@/renderer/pages/update/UpdateWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(UpdateWindow)).app.mount("#app");
