/*
 * Calls loadFileIcons without awaiting it, then mounts NotifyCenter through startPage.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import NotifyCenter from "@/renderer/pages/notifyCenter/NotifyCenter.vue";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
(await startPage(NotifyCenter)).app.mount("#app");
