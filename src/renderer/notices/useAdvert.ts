import { computed, onScopeDispose, watch } from "vue";
import { usePlatform } from "@/renderer/platform/platform";
import { useStore } from "@/renderer/platform/useStore";

export type AdvertKind = "banner" | "dialog" | "sDialog";
export type AdvertFace = "nimbra" | "lettrio";

/** A notice of the maker's, as the store has it under "<face>-<kind>"; any field may be missing. */
export type Advert = {
  readonly visible: boolean;
  readonly task_id: string;
  readonly vid: string;
  readonly html: string;
  /** The pages of a slide dialog. */
  readonly htmlList: readonly string[];
  readonly showCloseButton: boolean;
  readonly closeByMask: boolean;
  readonly needReportExposureAfterClose: boolean;
  readonly needReportExposureAfterThreeSecond: boolean;
  readonly dontReportOnShow: boolean;
  readonly reportData: { readonly extra2?: string; readonly extra3?: string };
  /** A link in the notice turns the page. */
  readonly next: boolean;
  readonly prev: boolean;
};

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

/** One place for notices: what stands there, and who is told that it was seen or closed. */
export function useAdvert(kind: AdvertKind, from: () => AdvertFace) {
  const { Api, Logic } = usePlatform();
  const store = useStore();
  const key = computed(() => `${from()}-${kind}`);
  const advert = computed<Advert>(() => ({ ...usual, ...(store.state.advert.adStatusMap[key.value] as Partial<Advert>) }));

  const change = (fields: Partial<Advert>): void =>
    store.commit("updateAdStatusMap", {
      ...store.state.advert.adStatusMap,
      [key.value]: { ...(store.state.advert.adStatusMap[key.value] as Partial<Advert>), ...fields },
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

  /** Names the notice on view. One that takes the place of another is shown anew. */
  const onView = computed(() => (advert.value.visible ? `${advert.value.task_id} ${advert.value.vid}` : undefined));
  watch(
    onView,
    (name) => {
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

  /** `page` is the one on view in a slide dialog. */
  function close(page = 0): void {
    tellService({ needReport: advert.value.needReportExposureAfterClose || timer !== undefined });
    stopTimer();
    count("n_splash_close", String(page), extras());
    change({ visible: false });
  }

  /** The notice a link belongs to is told to whoever gets it. */
  function addTaskId(address: string): string {
    if (address.includes("task_id=")) return address;
    return `${address}${address.includes("?") ? "&" : "?"}task_id=${encodeURIComponent(advert.value.task_id)}`;
  }

  return { advert, onView, change, count, close, addTaskId };
}
