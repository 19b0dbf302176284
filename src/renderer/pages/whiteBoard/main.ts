/*
 * Starts loading the file icons, then mounts the announcement editor once the page has started.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import WhiteBoardEditor from "@/renderer/pages/whiteBoard/WhiteBoardEditor.vue";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
(await startPage(WhiteBoardEditor)).app.mount("#app");
