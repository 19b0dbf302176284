import type { Undo } from "@/common/cleanup";
import { platformBranch } from "@/common/platformBranch";
import type { Tray } from "@/desktop/types";
import type { BaseMenu } from "@/main/menus/BaseMenu";
import type { MenuUtil } from "@/main/faces/nimbra/MenuUtil";
import type { Shell } from "@/main/shell/index";

/**
 * The drive's icon in the tray. Members beside Halyx open the program from there and see none; without Halyx it is the way to a
 * program that was closed.
 */
export class NimbraTrayController {
  private tray: Tray | undefined;
  private logined = false;
  private readonly stopListening: readonly Undo[];

  constructor(
    private readonly shell: Shell,
    private readonly util: MenuUtil,
    private readonly menu: () => BaseMenu,
  ) {
    const { debug, events } = shell;
    const sign = (logined: boolean) => (): void => {
      this.logined = logined;
      void this.rebuild();
    };
    this.stopListening = [
      events.on("loginIn", sign(true)),
      events.on("loginOut", sign(false)),
      events.on("updateMenu", () => void this.rebuild()),
      debug.on("change", () => void this.rebuild()),
    ];
  }

  /** With the menu as it is now, or none where nobody wants to see it. */
  async rebuild(): Promise<void> {
    const { debug, desktop, mode } = this.shell;
    const isWanted = debug.isOpen() || (await mode.checkIsStandalongLogin());
    if (!isWanted) return this.removeIcon();
    this.tray ??= this.show(desktop.trays.create());
    if (platformBranch() === "win") this.tray.setContextMenu(this.menu().getMenu({ logined: this.logined }) ?? []);
  }

  /** For good. */
  destroy(): void {
    for (const stop of this.stopListening) stop();
    this.removeIcon();
  }

  private removeIcon(): void {
    this.tray?.destroy();
    this.tray = undefined;
  }

  private show(tray: Tray): Tray {
    const open = (): void => {
      void this.util.openCurWindow();
      const itemname = `open_halyx_tray_drive_click_${platformBranch()}`;
      this.shell.invoke("ReportManager.ossNoAuth", { itemname }, { biz: "desktop" }).catch(() => {}); // logged by the client
    };
    tray.on("click", open);
    if (platformBranch() === "mac") tray.on("rightClick", open);
    return tray;
  }
}
