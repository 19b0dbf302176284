/*
 * Starts the form window and mounts it once startPage has resolved.
 */
import FormWindow from "@/renderer/pages/form/FormWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(FormWindow)).app.mount("#app");
