import { Logger } from "@/common/logsink";
import type { App, Menus } from "@/desktop/types";
import type { DebugMode } from "@/main/menus/DebugMode";
import type { BaseMenu } from "@/main/menus/BaseMenu";
import type { EventCenter } from "@/main/lib/shellEvents";

/** Keeps the application menu that of the face in front, as it is for the member who is signed in or not. */
export class MenuManager {
  private readonly log = new Logger("MenuManager");
  private readonly registeredMenuMap = new Map<string, BaseMenu>();
  private menu: BaseMenu | undefined;
  private logined = false;

  constructor(
    private readonly menus: Menus,
    app: Pick<App, "on">,
    events: EventCenter,
    debug: DebugMode,
  ) {
    const rebuild = (): void => this.rebuild();
    const sign = (logined: boolean) => (): void => {
      this.logined = logined;
      rebuild();
    };
    events.on("loginIn", sign(true));
    events.on("loginOut", sign(false));
    events.on("updateMenu", rebuild);
    debug.on("change", rebuild);
    app.on("windowFocus", ({ appId }) => {
      const menu = this.registeredMenuMap.get(appId);
      if (!menu || menu === this.menu) return;
      this.menu = menu;
      rebuild();
    });
  }

  /** The first one stands until a window of another face has the focus. */
  registerMenu(menu: BaseMenu): void {
    if (this.registeredMenuMap.has(menu.appId)) return this.log.warn(`menu: ${menu.appId} has registered, ignore`);
    this.registeredMenuMap.set(menu.appId, menu);
    this.menu ??= menu;
    this.rebuild();
  }

  private rebuild(): void {
    const menu = this.menu?.getMenu({ logined: this.logined });
    if (menu) this.menus.setApplicationMenu(menu);
    else this.log.info(`menu is null, did not update, appId= ${this.menu?.appId}`);
  }
}
