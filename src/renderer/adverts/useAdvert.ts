import { computed, onScopeDispose, watch } from "vue";
import { schemeOf } from "@/common/linkSchemes";
import type { Advert, AdvertFace, AdvertKind } from "@/common/store/modules/advert";
import { useWidgetHost } from "@/renderer/components/widgetHost";
import { useSchemaAdpter } from "@/renderer/links/useSchemaAdpter";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

const usual: Advert = {
  visible: false,
  task_id: "",
  vid: "",
  html: "",
  htmlList: [],
  showCloseButton: true,
  closeByMask: true,
  needReportExposureAfterClose: false,
  needReportExposureAfterThreeSecond: false,
  dontReportOnShow: false,
  reportData: {},
  next: false,
  prev: false,
};

const seenAfterMs = 3_000;

/**
 * One place for notices: what stands there, and who is told that it was seen or closed. `pageOnView` is that of a slide dialog,
 * from 1 on.
 */
export function useAdvert(kind: AdvertKind, from: () => AdvertFace, pageOnView: () => number = () => 0) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const host = useWidgetHost();
  const { renderUrlSchemaAdpter } = useSchemaAdpter();
  const key = computed(() => `${from()}-${kind}` as const);
  const advert = computed<Advert>(() => ({ ...usual, ...store.state.advert.adStatusMap[key.value] }));

  const change = (fields: Partial<Advert>): void =>
    store.commit("updateAdStatusMap", {
      ...store.state.advert.adStatusMap,
      [key.value]: { ...store.state.advert.adStatusMap[key.value], ...fields },
    });

  const count = (itemname: "n_splash_show" | "n_splash_close" | "n_splash_play", channel2: string, extras = {}): void => {
    const record = { itemname, corpid: Logic.getCorpInfo().corpid, itemid: advert.value.task_id || "0", channel1: from() };
    void Api.oss({ ...record, channel2, ...extras }, { biz: "new_report" });
  };
  const extras = (): object => ({ extra2: "", extra3: "", ...advert.value.reportData });

  /** A failure is logged where it happens, and holds nobody up. */
  const tellService = (report: { readonly needReport: boolean; readonly onlyReport?: true }): void => {
    const { task_id, vid } = advert.value;
    Api.closeAdConfig({ list: [{ task_id, vid }], ...report }).catch(() => {});
  };
  const tellSeen = (): void => tellService({ needReport: true, onlyReport: true });

  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopTimer = (): void => {
    clearTimeout(timer);
    timer = undefined;
  };
  onScopeDispose(stopTimer);

  function tellClosed(): void {
    tellService({ needReport: advert.value.needReportExposureAfterClose || timer !== undefined });
    count("n_splash_close", String(pageOnView()), extras());
  }

  const nameOf = ({ task_id, vid }: Advert): string => `${task_id} ${vid}`;
  /** Names the notice on view. One that takes the place of another is shown anew. */
  const onView = computed(() => (advert.value.visible ? nameOf(advert.value) : undefined));
  watch(
    onView,
    (name, before) => {
      // Closed by its mark or by a link, it is still known; one that the server no longer lists is not.
      if (name === undefined && before === nameOf(advert.value)) tellClosed();
      stopTimer();
      if (name === undefined) return;
      count("n_splash_show", kind === "banner" ? "banner" : "splash", extras());
      if (!advert.value.dontReportOnShow) tellSeen();
      if (!advert.value.needReportExposureAfterThreeSecond) return;
      timer = setTimeout(() => {
        timer = undefined;
        tellSeen();
      }, seenAfterMs);
    },
    { immediate: true },
  );

  const close = (): void => change({ visible: false });

  /** The notice that a link belongs to is told to whoever gets it. */
  function openLink(address: string): void {
    const mark = `${address.includes("?") ? "&" : "?"}task_id=${encodeURIComponent(advert.value.task_id)}`;
    const marked = address.includes("task_id=") ? address : address + mark;
    if (schemeOf(address) === "adurladpter") void renderUrlSchemaAdpter.handle(marked, from());
    else host.openLink(marked);
  }

  return { advert, onView, change, count, close, openLink };
}
