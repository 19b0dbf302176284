import { createApp } from "vue";
import { widgetHostKey } from "@/renderer/components/widgetHost";
import LevelDBView from "@/renderer/pages/leveldb/LevelDBView.vue";
import { createOwnWindow } from "@/renderer/platform/ownWindow";
import { createPlatform, platformKey } from "@/renderer/platform/platform";

// For developers: with neither texts nor shared state.
const platform = createPlatform(window.desktop, { isOnline: () => true, toast: () => {} });
createApp(LevelDBView)
  .provide(platformKey, platform)
  .provide(widgetHostKey, { ownWindow: createOwnWindow(platform) })
  .mount("#app");
