import type { Desktop } from "@/desktop/types";
import type { BaseWindowController } from "@/main/windows/BaseWindowController";
import { windowMeant } from "@/main/windows/windowMeant";
import type { ShellModule } from "@/main/lib/ShellModule";

/** Leads commands for "the window" to its face, and ends one face or the program. */
export class CommonWindowController implements ShellModule<"CommonWindowController"> {
  constructor(
    private readonly desktop: Desktop,
    private readonly faces: readonly BaseWindowController[],
  ) {}

  invoke(operation: "closeWindow" | "minWindow" | "maxWindow"): void {
    this.getAppWindowControllerByAppId(windowMeant(this.desktop)?.appId ?? "")?.[operation]();
  }

  getAppWindowControllerByAppId(appId: string): BaseWindowController | undefined {
    return this.faces.find((face) => face.appId === appId);
  }

  checkAllOtherAppCloseByAppId(appId: string): boolean {
    return this.faces.every((face) => face.appId === appId || face.checkAllWindowClose());
  }

  /** Ends the program with its last face. */
  quit(appId: string): void {
    if (this.checkAllOtherAppCloseByAppId(appId)) this.desktop.app.quit();
    else this.getAppWindowControllerByAppId(appId)?.closeAllWindowWithHideMainWindow();
  }
}
