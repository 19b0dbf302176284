import { AssertTime, type TimeMode } from "@/common/moniter/AssertTime";
import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/platform/moniter");

/** Chromium has it, and only pages that it runs use it. */
type Heap = { readonly memory?: Readonly<Record<"jsHeapSizeLimit" | "totalJSHeapSize" | "usedJSHeapSize", number>> };

/** Times and memory of this page. */
export const moniter = {
  assertTime: (title: string, mode?: TimeMode): AssertTime => new AssertTime(logger, performance, title, mode),

  physical(tag = ""): void {
    const { jsHeapSizeLimit, totalJSHeapSize, usedJSHeapSize } = (performance as Heap).memory ?? {};
    logger.info(`[${tag}]physical.memory: `, { jsHeapSizeLimit, totalJSHeapSize, usedJSHeapSize });
  },

  /** Logs once how long the parts of the page's loading took. */
  pageSpeed(): void {
    const report = (): void => {
      const [timing] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
      if (timing) logger.info(`[${location.href}]pageSpeed: \n`, JSON.stringify(describeLoad(timing)));
    };
    // The load event's own end is known only after it.
    if (document.readyState === "complete") report();
    else window.addEventListener("load", () => setTimeout(report), { once: true });
  },
};

/** In milliseconds. All times count from the start of the navigation. */
const describeLoad = (timing: PerformanceNavigationTiming) => ({
  loadPage: timing.loadEventEnd,
  domReady: timing.domContentLoadedEventEnd - timing.responseEnd,
  onload: timing.domComplete - timing.responseEnd,
  redirect: timing.redirectEnd - timing.redirectStart,
  lookupDomain: timing.domainLookupEnd - timing.domainLookupStart,
  ttfb: timing.responseStart,
  request: timing.responseEnd - timing.requestStart,
  loadEvent: timing.loadEventEnd - timing.loadEventStart,
  appcache: timing.domainLookupStart - timing.fetchStart,
  unloadEvent: timing.unloadEventEnd - timing.unloadEventStart,
  connect: timing.connectEnd - timing.connectStart,
});
