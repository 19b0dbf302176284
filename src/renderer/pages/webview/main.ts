/*
 * Waits for the started page, then mounts the inner browser.
 */
import InnerBrowser from "@/renderer/pages/webview/InnerBrowser.vue";
import { startPage } from "@/renderer/startPage";

(await startPage(InnerBrowser)).app.mount("#app");
