/*
 * Passes a window's attach, bounds, title and close on to its Chromium page, and leaves everything
 * else to the model it extends.
 */
import type { ChromiumPage } from "@/desktop/chromium/page";
import type { DesktopWindow } from "@/desktop/desktopWindow";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import { ModelSurface } from "@/desktop/modelSurface";
import type { Rect } from "@/desktop/types";

/** Without a display the window is a model, but its page has a real size. */
export class HeadlessSurface extends ModelSurface {
  constructor(
    windows: () => DesktopWindows,
    private readonly page: ChromiumPage,
  ) {
    super(windows);
  }

  override attach(window: DesktopWindow): void {
    super.attach(window);
    this.page.attach(window);
  }

  /**
   * Does not call super, and neither do the title and the close: the page alone gets them.
   */
  override place(bounds: Rect): void {
    this.page.resize(bounds);
  }

  override setTitle(title: string): void {
    this.page.setTitle(title);
  }

  override close(): void {
    this.page.close();
  }
}
