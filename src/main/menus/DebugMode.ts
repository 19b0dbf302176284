import { DebugHost } from "@/common/DebugHost";
import { Events } from "@/common/events";
import { Logger } from "@/common/logsink";
import type { Desktop, MenuItem } from "@/desktop/types";

/** Shows what only developers and the maker's support need: a menu of its own, the tray's icon, the developer tools. */
export class DebugMode extends Events<{ change: (isOpen: boolean) => void }> {
  private debugMode = DebugHost.getDebugConfigFlag();
  private readonly items: Array<() => readonly MenuItem[]> = [];

  isOpen(): boolean {
    return this.debugMode;
  }

  openDebugMode(): void {
    this.set(true);
  }

  closeDebugMode(): void {
    this.set(false);
  }

  /** What a face adds to the menu, asked for whenever that is drawn. */
  addItems(items: () => readonly MenuItem[]): void {
    this.items.push(items);
  }

  /** Stands behind that of every face; empty while nobody is to see it. */
  get menu(): readonly MenuItem[] {
    return this.debugMode ? [{ label: "Debug", submenu: this.items.flatMap((items) => items()) }] : [];
  }

  private set(isOpen: boolean): void {
    this.debugMode = isOpen;
    this.emit("change", isOpen);
  }
}

/** Keys that act in every window. */
export function registerHotkeys({ app, hotkeys, windows }: Pick<Desktop, "app" | "hotkeys" | "windows">, debug: DebugMode): void {
  const log = new Logger("DebugMode");
  const register = (accelerator: string, act: () => void): void => {
    hotkeys.register(accelerator, () => {
      log.info(accelerator);
      act();
    });
  };
  register("CommandOrControl+Shift+Option+F5", () => (debug.isOpen() ? debug.closeDebugMode() : debug.openDebugMode()));
  register("CommandOrControl+Shift+F12", () => {
    if (debug.isOpen()) windows.focused()?.page.openDevTools({ detached: true });
  });
  app.on("willQuit", () => hotkeys.unregisterAll());
}
