/*
 * Loads the file icons, starts and mounts the preview page, then connects Sse.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import Preview from "@/renderer/pages/preview/Preview.vue";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
const { app, platform } = await startPage(Preview);
app.mount("#app");
void platform.Sse.connect();
