/*
 * Builds what a window page needs and returns it unmounted, so that the entry can still add to it.
 * The order matters: the log and the catching of errors come first, then the platform on top of
 * the bridge, then the store and the texts. Only then is the app created and given all of this
 * through provide. Whatever watches the document is ended when the app unmounts.
 */
import { createApp, defineAsyncComponent, type App, type Component } from "vue";
import type { Undo } from "@/common/cleanup";
import { pageChannels } from "@/common/constants/pageChannels";
import { setLogSink } from "@/common/logsink";
import { MsgType } from "@/common/ipc/MsgType";
import { lumiq, reportByService } from "@/common/lumiq";
import { PageStore } from "@/common/store/PageStore";
import { busKey, createBus } from "@/renderer/bus/bus";
import { KeyBinder } from "@/renderer/components/KeyBinder";
import { overlaysOf } from "@/renderer/components/overlay/overlays";
import { widgetHostKey } from "@/renderer/components/widgetHost";
import { i18nKey } from "@/renderer/i18n/i18n";
import { startI18n } from "@/renderer/startI18n";
import { schemaAdpterOf } from "@/renderer/links/useSchemaAdpter";
import { watchDirectionSigns } from "@/renderer/platform/directionSigns";
import { startFaultReports } from "@/renderer/platform/FaultlogRenderHelper";
import { catchPageErrors } from "@/renderer/platform/badJS";
import { Links, linksKey } from "@/renderer/platform/links";
import { Logger } from "@/renderer/platform/Logger";
import { moniter } from "@/renderer/platform/moniter";
import { createOwnWindow } from "@/renderer/platform/ownWindow";
import { createPlatform, platformKey, type Platform } from "@/renderer/platform/platform";
import { createPreloadAdapter, preloadAdapterKey } from "@/renderer/platform/PreloadAdapter";
import { restUnseen } from "@/renderer/platform/restUnseen";
import { hideNeedlessTooltips } from "@/renderer/platform/tooltips";
import { storeKey } from "@/renderer/platform/useStore";
import { templateFilters } from "@/renderer/templateFilters";

export type Page = { readonly app: App; readonly platform: Platform; readonly store: PageStore };

/** What every window page stands on. The entry adds what only it needs, and mounts. */
export async function startPage(root: Component): Promise<Page> {
  const bridge = window.desktop;
  // Set before the other steps, so that lines logged during the start already have a way out.
  setLogSink((line) => bridge.send(MsgType.MSG_LOGSINK, line), bridge.facts.processId);
  catchPageErrors();
  moniter.pageSpeed();

  // The two callbacks use store and app, which are declared further down. That works as long as
  // they are called later; a call before those constants are set would throw.
  const platform = createPlatform(bridge, {
    isOnline: () => store.state.status.onLine,
    toast: (message) => void overlaysOf(app).messages.toast({ type: "error", message }),
  });
  const { invokeForbidCancelWhenRouteChange: invoke } = platform.invoke;
  // A report that fails ends quietly here and does not become an unhandled rejection.
  lumiq.setReport(reportByService((record, options) => invoke("ReportManager.oss", record, options).catch(() => {}))); // logged by the client
  const store = new PageStore(bridge, platform.getGlobal("getStatesyncStore"));
  // Awaited before the app exists, so the first render already finds its texts.
  const i18n = await startI18n(platform, bridge.facts);

  const isMac = !platform.Logic.isWindows();
  // Remembers the area at the moment of the call: "fileList" becomes "other", and the returned
  // function brings "fileList" back. Holds that overlap have to be undone in reverse order,
  // because the second one remembers "other".
  const holdShortcuts = (): Undo => {
    const { focusArea } = store.state.folder;
    store.commit("folder_setFocusArea", { focusArea: "other" });
    return () => store.commit("folder_setFocusArea", { focusArea });
  };

  const links = new Links();
  const app = createApp(root)
    .use(templateFilters(i18n))
    .provide(platformKey, platform)
    .provide(preloadAdapterKey, createPreloadAdapter(platform))
    .provide(storeKey, store)
    .provide(i18nKey, i18n)
    .provide(busKey, createBus())
    .provide(linksKey, links)
    .provide(widgetHostKey, {
      isMac,
      holdShortcuts,
      ownWindow: createOwnWindow(platform),
      openLink: links.open,
      contactUs: defineAsyncComponent(() => import("@/renderer/support/QAContactUs.vue")),
    });
  // This call and the ones below start at once; what they return is the function that ends them,
  // kept for the unmount.
  app.onUnmount(links.watch(document));
  // The handler is looked up when an address is opened, not during the start.
  app.onUnmount(links.onOwnAddress((address) => void schemaAdpterOf(app).schemaAdpterUtils.handleLink(address)));
  app.onUnmount(watchDirectionSigns(document));
  app.onUnmount(hideNeedlessTooltips(document));
  app.onUnmount(restUnseen(document));
  const logger = new Logger("renderer/startPage");
  app.config.errorHandler = (error, _component, where) => logger.error(where, error);
  // The faults are passed as a function, so the global is not read on this line.
  startFaultReports(app, bridge.facts, () => platform.getGlobal("pageFaults"));
  new KeyBinder().bindGlobal(isMac ? "command+option+shift+l" : "ctrl+option+shift+l", () => bridge.send(pageChannels.openLog));
  return { app, platform, store };
}
