/*
 * Waits for `startPage` to prepare `About`, then mounts the app.
 */
import About from "@/renderer/pages/about/About.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(About)).app.mount("#app");
