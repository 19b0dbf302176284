import { retryChannel } from "@/common/contract/crashedPage";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import type { Channels, Page } from "@/desktop/types";

const calmMs = 60_000;

type Crash = { readonly address: string; readonly atMs: number };

/**
 * Loads a page that has crashed anew. After a second crash within a minute the page at `ownAddress` takes its place, which
 * leaves it to the user.
 */
export function recoverCrashedPages(windows: DesktopWindows, channels: Channels, ownAddress: string): void {
  const crashes = new WeakMap<Page, Crash>();
  const load = (page: Page, address: string): void => void page.load(address).catch(() => {}); // `failLoad` tells it

  windows.on("created", (window) => {
    const { page } = window;
    page.on("crashed", () => {
      if (window.isDestroyed() || page.url() === ownAddress) return;
      const last = crashes.get(page);
      const crash = { address: page.url(), atMs: performance.now() };
      crashes.set(page, crash);
      load(page, last && crash.atMs - last.atMs < calmMs ? ownAddress : crash.address);
    });
  });
  channels.on(retryChannel, ({ page }) => {
    const crash = crashes.get(page);
    if (crash) load(page, crash.address);
  });
}
