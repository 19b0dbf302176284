import { addressBehind, crashedPageFor } from "@/common/contract/crashedPage";
import type { AppWindow, Page, Rect } from "@/desktop/types";

/** When the whole screen has gone with the browser, the program ends meanwhile. */
const pauseMs = 1_000;
const calmMs = 60_000;
/** A browser that ends whatever it shows is not started for ever. */
const mostLosses = 5;

/** How a window was when the browser ended. */
type LostWindow = {
  readonly address: string;
  readonly bounds: Rect;
  readonly isMaximized: boolean;
  readonly page: Pick<Page, "unheard">;
  readonly open: () => unknown;
};

/**
 * Windows that have gone with the browser come back as they were. What one of them shows may be the reason: when it is lost
 * again within a minute, the member decides whether its page is loaded.
 */
export class LostWindows {
  private readonly losses = new Map<string, { readonly atMs: number; readonly times: number }>();
  private readonly waiting = new Map<string, LostWindow>();
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly reportFailure: (error: unknown) => void) {}

  /** `open` opens a window under the same id. */
  add(id: string, window: AppWindow, open: () => unknown): void {
    const atMs = performance.now();
    const last = this.losses.get(id);
    const times = last && atMs - last.atMs < calmMs ? last.times + 1 : 1;
    this.losses.set(id, { atMs, times });
    if (times > mostLosses) return this.reportFailure(new Error(`the browser has ended ${times} times, ${id} stays closed`));
    const { page } = window;
    const address = times === 1 ? addressBehind(page.url()) : crashedPageFor(page.url());
    this.waiting.set(id, { address, bounds: window.normalBounds(), isMaximized: window.isMaximized(), page, open });
    this.timer ??= setTimeout(() => this.openAll(), pauseMs);
  }

  has(id: string): boolean {
    return this.waiting.has(id);
  }

  /** For the window that opens under that id, whoever has asked for it. */
  take(id: string): LostWindow | undefined {
    const lost = this.waiting.get(id);
    this.waiting.delete(id);
    return lost;
  }

  /** Nobody wants them any more. */
  clear(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waiting.clear();
  }

  private openAll(): void {
    this.timer = undefined;
    for (const [id, lost] of this.waiting) {
      const forget = (): void => {
        if (this.waiting.get(id) === lost) this.waiting.delete(id);
      };
      (async () => lost.open())().catch(this.reportFailure).finally(forget);
    }
  }
}
