import App from "@/renderer/pages/index/App.vue";
import { createIndexRouter } from "@/renderer/pages/index/router";
import { reportOnlineStatus } from "@/renderer/platform/reportOnlineStatus";
import { startPage } from "@/renderer/startPage";

const { app, platform } = startPage(App);
app.use(createIndexRouter(platform.invoke.cancel)).mount("#app");
void platform.Sse.connect();
reportOnlineStatus(platform.invoke);
