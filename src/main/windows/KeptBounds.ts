import type { WindowBounds } from "@/common/contract/shellModules";
import type { Preference } from "@/common/node/Preference";
import type { AppWindow, Screens } from "@/desktop/types";

const saveDelayMs = 500;

/** Where a window stood in the last run. */
export class KeptBounds {
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly preference: Preference,
    private readonly screens: Screens,
    /** Of the preference. */
    private readonly key: string,
  ) {}

  /** Moved to where the screen still shows them; nothing before the first run. */
  async read(): Promise<WindowBounds> {
    try {
      const kept = JSON.parse((await this.preference.get<string>(this.key)) || "{}") as WindowBounds;
      const { x, y, width, height, isMaximized = false } = kept;
      if (x === undefined || y === undefined || width === undefined || height === undefined) return {};
      const screen = this.screens.primary().size;
      const fit = (from: number, size: number, space: number): number => (from < 0 || from > space - size ? 0 : from);
      return { x: fit(x, width, screen.width), y: fit(y, height, screen.height), width, height, isMaximized };
    } catch {
      return {};
    }
  }

  follow(window: AppWindow): void {
    for (const event of ["resize", "move", "maximize", "unmaximize"] as const) window.on(event, () => this.saveSoon(window));
  }

  /** The first change of a burst is written at once, the last one when it is over. */
  private saveSoon(window: AppWindow): void {
    if (!this.timer) this.save(window);
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timer = undefined;
      this.save(window);
    }, saveDelayMs).unref();
  }

  private save(window: AppWindow): void {
    if (window.isDestroyed() || window.isFullScreen()) return;
    const { x, y, width, height } = window.normalBounds();
    const bounds: WindowBounds = { x: Math.max(0, x), y: Math.max(0, y), width, height, isMaximized: window.isMaximized() };
    void this.preference.set(this.key, JSON.stringify(bounds));
  }
}
