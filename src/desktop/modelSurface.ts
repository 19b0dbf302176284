/*
 * Turns each command on a DesktopWindow straight into a state report to that same window, with no
 * native events in between. Focus goes through the shared DesktopWindows, which also gives the
 * work area for wide states; the plain setters only store what they get. Call attach before any
 * command that reports, since the window field starts unset.
 */
import type { DesktopWindow, SizeLimits, Surface, WindowState } from "@/desktop/desktopWindow";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import type { Rect } from "@/desktop/types";

/** A window without a window manager, in tests and headless runs: every command takes effect at once. */
export class ModelSurface implements Surface {
  protected window!: DesktopWindow;
  isOnTop = false;
  limits: SizeLimits | undefined;
  title = "";
  icon = "";

  /**
   * Asked anew at each use, so a surface can be built before the windows exist.
   */
  constructor(private readonly windows: () => DesktopWindows) {}

  attach(window: DesktopWindow): void {
    this.window = window;
  }

  show(): void {
    this.activate();
  }

  hide(): void {}

  activate(): void {
    this.setMinimized(false);
    this.windows().focusOn(this.window);
  }

  place(_bounds: Rect): void {}

  setMinimized(on: boolean): void {
    // Restoring leaves isFocused out of the report, so activate asks for focus itself.
    this.window.report({ isMinimized: on, ...(on ? { isFocused: false } : {}) });
  }

  setMaximized(on: boolean): void {
    this.spread({ isMaximized: on }, on);
  }

  setFullScreen(on: boolean): void {
    this.spread({ isFullScreen: on }, on);
  }

  setOnTop(on: boolean): void {
    this.isOnTop = on;
  }

  setLimits(limits: SizeLimits): void {
    this.limits = limits;
  }

  setTitle(title: string): void {
    this.title = title;
  }

  setIcon(file: string): void {
    this.icon = file;
  }

  close(): void {}

  nativeHandle(): string | undefined {
    return undefined;
  }

  private spread(change: Partial<WindowState>, isWide: boolean): void {
    const bounds = isWide ? this.windows().workArea() : this.window.normalBounds();
    this.place(bounds);
    this.window.report({ ...change, bounds });
  }
}
