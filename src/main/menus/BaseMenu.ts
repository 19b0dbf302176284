import { platformBranch } from "@/common/platformBranch";
import type { MenuItem } from "@/desktop/types";
import type { DebugMode } from "@/main/menus/DebugMode";

type Template = readonly MenuItem[];

/** A face's menu before and after the sign-in, by kind of system. A face without one leaves that of another in place. */
type MenuTemplates = Partial<
  Record<"isNotLoginWinMenu" | "isLoginWinMenu" | "isNotLoginMacMenu" | "isLoginNotNeedUpdateMacMenu", Template>
>;

type MenuState = { readonly logined: boolean };

/** The application menu of one face. */
export class BaseMenu {
  private templates: MenuTemplates = {};

  constructor(
    readonly appId: string,
    private readonly debug: Pick<DebugMode, "menu">,
  ) {
    if (!appId) throw new Error("init menu require an appId");
  }

  initMenu(templates: MenuTemplates): void {
    this.templates = templates;
  }

  getProductionMenu({ logined }: MenuState): Template {
    const { isNotLoginWinMenu, isLoginWinMenu, isNotLoginMacMenu, isLoginNotNeedUpdateMacMenu } = this.templates;
    const [signedOut, signedIn] =
      platformBranch() === "mac" ? [isNotLoginMacMenu, isLoginNotNeedUpdateMacMenu] : [isNotLoginWinMenu, isLoginWinMenu];
    return (logined ? signedIn : signedOut) ?? [];
  }

  /** Nothing where the face has no menu of its own. */
  getMenu(state: MenuState): Template | undefined {
    const menu = this.getProductionMenu(state);
    return menu.length === 0 ? undefined : [...menu, ...this.debug.menu];
  }
}
