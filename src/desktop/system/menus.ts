import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { acceleratorKeys, pressedKeys, type KeyPress } from "@/desktop/system/accelerators";
import type { Hotkeys, MenuItem, Menus, Tray, Trays } from "@/desktop/types";

/** What a click by the user does: a checkbox has changed already when its handler runs. */
export function clickMenuItem(item: MenuItem): void {
  if (item.type === "checkbox") item.checked = !item.checked;
  item.click?.(item);
}

/** Also finds hidden items: their keys act all the same. */
export function findMenuItem(menu: readonly MenuItem[], test: (item: MenuItem) => boolean): MenuItem | undefined {
  for (const item of menu) {
    const found = test(item) ? item : findMenuItem(item.submenu ?? [], test);
    if (found) return found;
  }
  return undefined;
}

/** Nothing here draws a menu bar: the application menu is what its keys do. */
export class ApplicationMenus implements Menus {
  private menu: readonly MenuItem[] | null = null;

  setApplicationMenu(menu: readonly MenuItem[] | null): void {
    this.menu = menu;
  }

  applicationMenu(): readonly MenuItem[] | null {
    return this.menu;
  }

  /** For the layer: keys that a page reports. False when no item has them. */
  press(keys: KeyPress): boolean {
    const pressed = pressedKeys(keys);
    const item = findMenuItem(this.menu ?? [], ({ accelerator }) => !!accelerator && acceleratorKeys(accelerator) === pressed);
    if (item) clickMenuItem(item);
    return item !== undefined;
  }
}

/** Keys that work while one of our windows has the focus. */
export class WindowHotkeys implements Hotkeys {
  private readonly handlers = new Map<string, () => void>();

  register(accelerator: string, handler: () => void): boolean {
    const keys = acceleratorKeys(accelerator);
    if (!keys || this.handlers.has(keys)) return false;
    this.handlers.set(keys, handler);
    return true;
  }

  unregisterAll(): void {
    this.handlers.clear();
  }

  /** For the layer: keys that a page reports. False when nobody has registered them. */
  press(keys: KeyPress): boolean {
    const handler = this.handlers.get(pressedKeys(keys));
    handler?.();
    return handler !== undefined;
  }
}

export class ModelTray implements Tray {
  menu: readonly MenuItem[] = [];
  private readonly events = new Events<{ click: () => void; rightClick: () => void }>();

  constructor(
    public icon: string,
    private readonly onDestroy: () => void,
  ) {}

  setIcon(icon: string): void {
    this.icon = icon;
  }

  setContextMenu(menu: readonly MenuItem[]): void {
    this.menu = menu;
  }

  on(name: "click" | "rightClick", handler: () => void): Undo {
    return this.events.on(name, handler);
  }

  click(name: "click" | "rightClick" = "click"): void {
    this.events.emit(name);
  }

  destroy(): void {
    this.onDestroy();
  }
}

/** Icons that no panel shows: a Linux desktop need not have a tray. */
export class ModelTrays implements Trays {
  readonly shown = new Set<ModelTray>();

  create(icon = ""): ModelTray {
    const tray = new ModelTray(icon, () => this.shown.delete(tray));
    this.shown.add(tray);
    return tray;
  }
}
