import { addressBehind, crashedPageFor, isCrashedPage, retryChannel } from "@/common/contract/crashedPage";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import type { Channels, Page } from "@/desktop/types";

const calmMs = 60_000;

/** Loads a page that has crashed anew. After a second crash within a minute another page takes its place, which leaves it to the user. */
export function recoverCrashedPages(windows: DesktopWindows, channels: Channels): void {
  const crashedAtMs = new WeakMap<Page, number>();
  const load = (page: Page, address: string): void => void page.load(address).catch(() => {}); // `failLoad` tells it

  windows.on("created", (window) => {
    const { page } = window;
    page.on("crashed", () => {
      const address = page.url();
      if (window.isDestroyed() || isCrashedPage(address)) return;
      const atMs = performance.now();
      const isCalm = atMs - (crashedAtMs.get(page) ?? -Infinity) > calmMs;
      crashedAtMs.set(page, atMs);
      load(page, isCalm ? address : crashedPageFor(address));
    });
  });
  channels.on(retryChannel, ({ page }) => load(page, addressBehind(page.url())));
}
