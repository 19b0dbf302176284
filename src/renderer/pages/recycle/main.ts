/*
 * Starts loading the file icons, then mounts the recycle bin page.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import Recycle from "@/renderer/pages/recycle/Recycle.vue";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
(await startPage(Recycle)).app.mount("#app");
