/*
 * Starts the main window: file icons, the page, its router, then the server connection and online
 * reports.
 */
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import { linkPlaceKey } from "@/renderer/links/useSchemaAdpter";
import App from "@/renderer/pages/index/App.vue";
import { createIndexRouter } from "@/renderer/pages/index/router";
import { reportOnlineStatus } from "@/renderer/platform/reportOnlineStatus";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
const { app, platform } = await startPage(App);
// Provided before mounting, so that components find it during their setup.
app.provide(linkPlaceKey, { face: "nimbra", isMainWindow: true });
app.use(createIndexRouter(platform.invoke.cancel)).mount("#app");
// Not awaited, so a slow connection does not delay the line below.
void platform.Sse.connect();
reportOnlineStatus(platform.invoke);
