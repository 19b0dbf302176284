/*
 * Starts the gallery as a full page in which the desktop bridge and fetch are replaced by fakes.
 * Both must be on window before startPage runs, and the store is filled before mounting so that
 * the first render already has the spaces.
 */
import { pageChannels } from "@/common/constants/pageChannels";
import type { WebView } from "@/common/contract/pageBridge";
import { loadFileIcons } from "@/renderer/fileIcons/fileIcons";
import Gallery from "@/renderer/pages/gallery/Gallery.vue";
import { answers } from "@/renderer/pages/gallery/answers";
import { answerHalyx } from "@/renderer/pages/gallery/halyxAnswers";
import { sampleSpaces } from "@/renderer/pages/gallery/spaceDialogs";
import { formatSpace } from "@/renderer/items/formatSpace";
import { createFakeBridge } from "@/renderer/platform/fakeBridge";
import { answerInvoke } from "@/renderer/platform/fakeService";
import { startPage } from "@/renderer/startPage";

// A whole page as the program's windows have it, with neither shell nor service behind it.
const language = new URLSearchParams(location.search).get("language") ?? "zh-CN";
const globals = { halyxLanguage: language as "en", serverBase: "/~/drive.test" };
/**
 * Reads the value when called, so a later change to globals would be seen.
 */
const halyx_getHalyxLangConfig = async () => globals.halyxLanguage;
const nothingCopied = { text: "", html: "", image: "", files: [], card: "", isOfHalyx: false };
/**
 * Registering a listener returns a function that does nothing, so callers can still unsubscribe.
 */
const emptyView = { on: () => () => {}, load: async () => {} } as unknown as WebView;
// Replaces fetch for the whole window, so requests no longer reach the network through it. The
// method name selects an entry in answers, and a method without one yields undefined.
Object.assign(window, {
  desktop: createFakeBridge({
    globals,
    modules: {
      settingController: { getAutoLogin: async () => true, getLanguage: async () => "en", getChosenLanguage: async () => "en" },
      appConnectionManager: { halyx_getHalyxLangConfig },
      clipboard: { read: async () => nothingCopied },
      loginAccount: { vid: "1", corpId: "1", rootDirectory: "/home/zhouyutong/文档/Nimbra" },
    },
    webView: () => emptyView,
    answers: { [pageChannels.nimbra_message]: answerHalyx },
  }),
  fetch: answerInvoke((method, args) => answers[method]?.(...args)),
});
loadFileIcons();
/**
 * The commits need the store that this returns, hence the wait.
 */
const { app, store } = await startPage(Gallery);
store.commit("updateGlobalConfig", { isSupportPreviewAuth: true });
store.commit("folder_setSpaceList", { spaceList: sampleSpaces.map((space) => formatSpace(space)) });
app.mount("#app");
