import { flushPromises } from "@vue/test-utils";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Advert } from "@/common/store/modules/advert";
import NBGlobalAdSlideDialog from "@/renderer/adverts/NBGlobalAdSlideDialog.vue";
import { openTestPage } from "@/renderer/testPage.fixture";

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

async function openSlides(advert: Partial<Advert>) {
  const told: unknown[] = [];
  const page = await openTestPage(NBGlobalAdSlideDialog, {
    service(method, args) {
      const [first] = args as readonly Readonly<Record<string, unknown>>[];
      if (method === "ReportManager.oss") told.push(`${String(first?.["itemname"])} ${String(first?.["channel2"])}`);
      if (method === "ConfigManager.closeAd") told.push({ needReport: first?.["needReport"], onlyReport: first?.["onlyReport"] });
    },
  });
  const change = async (fields: Partial<Advert>): Promise<void> => {
    const old = page.store.state.advert.adStatusMap["nimbra-sDialog"];
    page.store.commit("updateAdStatusMap", { "nimbra-sDialog": { ...old, ...fields } });
    await flushPromises();
  };
  await change({ task_id: "7", vid: "1", htmlList: ["a", "b"], ...advert });
  return { ...page, told, change };
}
const press = async (selector: string): Promise<void> => {
  document.querySelector<HTMLElement>(selector)?.click();
  await flushPromises();
};

test("a notice is seen after three seconds on view, however often its entry changes", async () => {
  const { told, change } = await openSlides({ needReportExposureAfterThreeSecond: true, dontReportOnShow: true });
  vi.advanceTimersByTime(5_000);
  expect(told).toEqual([]);
  await change({ visible: true });
  vi.advanceTimersByTime(2_000);
  await change({ next: true });
  vi.advanceTimersByTime(1_500);
  await flushPromises();
  const seen = { needReport: true, onlyReport: true };
  expect(told.splice(0)).toEqual(["n_splash_show splash", "n_splash_play next", seen]);
  await press(".nb_adSlides_skip");
  expect(told).toEqual([{ needReport: false, onlyReport: undefined }, "n_splash_close 2"]);
});

test("closed before, it is seen by its closing; a click beside it closes only where it may", async () => {
  const { told, store, change } = await openSlides({
    visible: true,
    needReportExposureAfterThreeSecond: true,
    dontReportOnShow: true,
    closeByMask: false,
  });
  await press(".nb_adStage");
  expect(told.splice(0)).toEqual(["n_splash_show splash"]);
  await change({ closeByMask: true });
  await press(".nb_adStage");
  vi.advanceTimersByTime(5_000);
  await flushPromises();
  expect(told).toEqual([{ needReport: true, onlyReport: undefined }, "n_splash_close 1"]);
  expect(store.state.advert.adStatusMap["nimbra-sDialog"]).toMatchObject({ visible: false, task_id: "7" });
});

test("a notice that takes another's place is shown anew, from its first page", async () => {
  const { told, change } = await openSlides({ visible: true, needReportExposureAfterThreeSecond: true, dontReportOnShow: true });
  await press(".nb_adSlides_dot:nth-child(2)");
  vi.advanceTimersByTime(2_000);
  told.splice(0);
  await change({ task_id: "8" });
  expect(document.querySelector("[aria-current=step]")?.getAttribute("aria-label")).toBe("1");
  vi.advanceTimersByTime(2_000);
  expect(told.splice(0)).toEqual(["n_splash_show splash"]);
  vi.advanceTimersByTime(2_000);
  await flushPromises();
  expect(told).toEqual([{ needReport: true, onlyReport: true }]);
});

test("past the last page nothing turns, and the wish is over", async () => {
  const { told, store, change } = await openSlides({ visible: true, dontReportOnShow: true, htmlList: ["a"] });
  told.splice(0);
  await change({ next: true });
  expect(told).toEqual([]);
  expect(store.state.advert.adStatusMap["nimbra-sDialog"]).toMatchObject({ next: false });
});

const ends = ["visible=0", "close=1", "skip=1"];
test.each(ends)("a link with %s ends the notice as its close mark does", async (flag) => {
  const html = `<a href="AdUrlAdpter://adevent?eventType=sDialog&amp;${flag}">x</a>`;
  const { told } = await openSlides({
    visible: true,
    dontReportOnShow: true,
    needReportExposureAfterClose: true,
    htmlList: [html],
  });
  told.splice(0);
  document.querySelector(".nb_serverMarkup > div")?.shadowRoot?.querySelector("a")?.click();
  await vi.waitFor(() => expect(document.querySelector(".nb_adStage")).toBeNull());
  const ofNotice = told.filter((record) => record !== "n_splash_click adevent");
  expect(ofNotice).toEqual([{ needReport: true, onlyReport: undefined }, "n_splash_close 1"]);
});

test("a notice that the server no longer lists goes without a word", async () => {
  const { told, store } = await openSlides({ visible: true, dontReportOnShow: true });
  told.splice(0);
  store.commit("updateAdStatusMap", {});
  await flushPromises();
  expect([document.querySelector(".nb_adStage"), told]).toEqual([null, []]);
});
