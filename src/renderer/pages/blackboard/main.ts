/*
 * Starts the blackboard window. The board window needs the platform that `startPage` gives, and
 * must be provided before mounting so that components can inject it; the `Sse` connection is
 * opened last, without being awaited.
 */
import { pageChannels } from "@/common/constants/pageChannels";
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import { createBoardWindow, boardWindowKey } from "@/renderer/pages/blackboard/boardWindow";
import BlackboardApp from "@/renderer/pages/blackboard/App.vue";
import { createBoardRouter } from "@/renderer/pages/blackboard/router";
import { startPage } from "@/renderer/startPage";

loadFileIcons();
const { app, platform } = await startPage(BlackboardApp);
const boardWindow = createBoardWindow(platform, () => window.desktop.send(pageChannels.blackboard_reconnect));
app.provide(boardWindowKey, boardWindow).use(createBoardRouter()).mount("#app");
void platform.Sse.connect();
