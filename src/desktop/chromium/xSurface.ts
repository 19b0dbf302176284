import { Cleanup } from "@/common/cleanup";
import type { IconPixels } from "@/desktop/chromium/iconPixels";
import type { ChromiumPage } from "@/desktop/chromium/page";
import type { OpenedPage } from "@/desktop/chromium/pageOpener";
import type { WantedStates, XDisplay } from "@/desktop/chromium/x11";
import type { DesktopWindow, SizeLimits, Surface } from "@/desktop/desktopWindow";
import type { Rect } from "@/desktop/types";

/** Of a window's width and height, in pixels of a page. */
const leastSeen = 100;

/** A window that a window manager looks after. What was wanted before it was there is made up for at once. */
export class XSurface implements Surface {
  private readonly cleanup = new Cleanup();
  window!: DesktopWindow;
  private xWindow: number | undefined;
  private states: WantedStates = { isMaximized: false, isFullScreen: false, isOnTop: false };
  private isShown = false;

  constructor(
    private readonly display: XDisplay,
    private readonly icons: IconPixels,
    private readonly page: ChromiumPage,
    private readonly options: { readonly hasFrame: boolean; readonly isListed: boolean; readonly owner: XSurface | undefined },
    private icon: string,
    private readonly opened: Promise<OpenedPage>,
  ) {
    opened.then(
      ({ xWindow }) => xWindow !== undefined && this.adopt(xWindow),
      () => {}, // the page tells of it
    );
  }

  attach(window: DesktopWindow): void {
    this.window = window;
    this.page.attach(window);
  }

  /** Whether this is the window that the display names. */
  is(xWindow: number): boolean {
    return this.xWindow === xWindow;
  }

  show(): void {
    const wasShown = this.isShown;
    this.isShown = true;
    if (this.xWindow === undefined) return;
    if (wasShown) return this.activate();
    this.bringIn();
    const { isListed, owner } = this.options;
    this.display.show(this.xWindow, {
      bounds: this.window.normalBounds(),
      states: this.states,
      isListed,
      owner: owner?.isShown ? owner.xWindow : undefined,
    });
  }

  hide(): void {
    this.isShown = false;
    if (this.xWindow !== undefined) this.display.hide(this.xWindow);
  }

  activate(): void {
    if (this.xWindow === undefined) return;
    this.bringIn();
    this.display.activate(this.xWindow);
  }

  place(bounds: Rect): void {
    if (this.xWindow !== undefined) this.display.place(this.xWindow, bounds);
  }

  setMinimized(on: boolean): void {
    if (this.xWindow === undefined || !this.isShown) return;
    if (on) this.display.minimize(this.xWindow);
    else this.display.activate(this.xWindow);
  }

  setMaximized(isMaximized: boolean): void {
    this.change({ isMaximized }, (display, xWindow) => display.setMaximized(xWindow, isMaximized));
  }

  setFullScreen(isFullScreen: boolean): void {
    this.change({ isFullScreen }, (display, xWindow) => display.setFullScreen(xWindow, isFullScreen));
  }

  setOnTop(isOnTop: boolean): void {
    this.change({ isOnTop }, (display, xWindow) => display.setOnTop(xWindow, isOnTop));
  }

  setLimits(limits: SizeLimits): void {
    if (this.xWindow !== undefined) this.display.setLimits(this.xWindow, limits);
  }

  setTitle(title: string): void {
    this.page.setTitle(title);
  }

  setIcon(file: string): void {
    this.icon = file;
    void this.applyIcon();
  }

  close(): void {
    this.cleanup.run();
    if (this.xWindow !== undefined) this.display.hide(this.xWindow); // the page may take a moment to leave
    this.page.close();
  }

  nativeHandle(): string | undefined {
    return this.xWindow === undefined ? undefined : String(this.xWindow);
  }

  private adopt(xWindow: number): void {
    if (this.window.isDestroyed()) return;
    this.xWindow = xWindow;
    this.display.setFrame(xWindow, this.options.hasFrame);
    void this.applyIcon();
    this.window.placeAgain();
    const undo = this.display.on("changed", (changed, state) => {
      // Hidden, the window manager knows nothing of it: the states wait for the next time it is shown.
      if (changed !== xWindow || !this.isShown) return;
      this.states = { ...this.states, isMaximized: state.isMaximized, isFullScreen: state.isFullScreen };
      this.window.report(state);
    });
    this.cleanup.add(undo);
    if (!this.isShown) return;
    this.isShown = false;
    this.show();
  }

  /** For a window that is called: a smaller screen may have left it at the edge, where hardly any of it is seen. */
  private bringIn(): void {
    const { window, display } = this;
    const { x, y, width, height } = window.bounds();
    const seen = (from: number, length: number, screen: number): number => Math.min(from + length, screen) - Math.max(from, 0);
    const isSeen =
      seen(x, width, display.size.width) >= Math.min(leastSeen, width) &&
      seen(y, height, display.size.height) >= Math.min(leastSeen, height);
    if (!isSeen && !window.isMaximized() && !window.isFullScreen()) window.placeAgain();
  }

  private async applyIcon(): Promise<void> {
    const { icon, xWindow } = this;
    if (xWindow === undefined) return;
    const pixels = await this.icons.draw(icon, (await this.opened).process);
    if (pixels && this.icon === icon && !this.window.isDestroyed()) this.display.setIcon(xWindow, pixels);
  }

  /** A hidden window takes its states along when it is shown. */
  private change(states: Partial<WantedStates>, tell: (display: XDisplay, xWindow: number) => void): void {
    this.states = { ...this.states, ...states };
    if (this.xWindow !== undefined && this.isShown) return tell(this.display, this.xWindow);
    const { isMaximized, isFullScreen } = this.states;
    this.window.report({ isMaximized, isFullScreen });
  }
}
