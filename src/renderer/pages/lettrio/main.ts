/*
 * Starts the documents' window: the app gets its link place and router before it is mounted, and
 * Sse is connected last, without being waited for.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import { linkPlaceKey } from "@/renderer/links/useSchemaAdpter";
import App from "@/renderer/pages/lettrio/App.vue";
import { createLettrioRouter } from "@/renderer/pages/lettrio/router";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
const { app, platform } = await startPage(App);
app.provide(linkPlaceKey, { face: "lettrio", isMainWindow: true });
app.use(createLettrioRouter(platform.invoke.cancel)).mount("#app");
void platform.Sse.connect();
