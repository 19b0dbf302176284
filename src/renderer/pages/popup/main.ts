/*
 * Starts PopUpWindow through startPage and mounts the app that comes back.
 */
import PopUpWindow from "@/renderer/pages/popup/PopUpWindow.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(PopUpWindow)).app.mount("#app");
