/*
 * Ties the model of a tray to an icon on an X display. The icon is shown asynchronously, so
 * `shown` holds a promise, and closing and repainting wait on it. Presses come back from the icon
 * and become clicks of the model or open its menu.
 */
import type { Pixels } from "@/desktop/chromium/xPicture";
import type { XTrayIcon } from "@/desktop/chromium/xTray";
import { ModelTray } from "@/desktop/system/menus";
import type { MenuItem, Tray, Trays } from "@/desktop/types";

type TrayParts = {
  readonly display: string;
  readonly programIcon: string;
  readonly draw: (file: string, size: number) => Promise<Pixels | undefined>;
  /** At a point of the screen, in its pixels. */
  readonly openMenu: (menu: readonly MenuItem[], x: number, y: number) => void;
  readonly reportFault: (error: unknown) => void;
};

/** Icons in the tray of the desktop's panel. Where there is none, they wait for one. */
export class DisplayTrays implements Trays {
  constructor(private readonly parts: TrayParts) {}

  create(icon = this.parts.programIcon): Tray {
    return new DisplayTray(icon, this.parts);
  }
}

class DisplayTray extends ModelTray {
  private readonly shown: Promise<XTrayIcon | undefined>;

  constructor(icon: string, { display, draw, openMenu, reportFault }: TrayParts) {
    // Runs only when the tray is destroyed, so `shown` is set by then although `super` comes
    // first. A tray destroyed early still closes its icon once that has appeared.
    super(icon, () => void this.shown.then((shown) => shown?.close()));
    const onPress = (button: number, x: number, y: number): void => {
      if (button === 1) this.click();
      if (button !== 3) return;
      this.click("rightClick");
      // An empty menu opens nothing, but the right click has been told all the same.
      if (this.menu.length > 0) openMenu(this.menu, x, y);
    };
    this.shown = import("@/desktop/chromium/xTray")
      .then(({ XTrayIcon }) => XTrayIcon.show(display, { onPress, draw: (size) => draw(this.icon, size) }))
      .catch((error: unknown) => {
        // The fault is reported once here; later calls find `undefined` and do nothing.
        reportFault(error);
        return undefined;
      });
  }

  override setIcon(icon: string): void {
    super.setIcon(icon);
    // `draw` reads `this.icon` at each painting, so the new icon must be set before this.
    void this.shown.then((shown) => shown?.repaint());
  }
}
