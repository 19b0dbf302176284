import type { App, Windows } from "@/desktop/types";
import type { BaseWindowController } from "@/main/common/controller/WindowController/BaseWindowController";
import type { ShellModule } from "@/main/lib/ShellModule";

/** Leads commands for "the window" to the face whose window has the focus, and ends one face or the program. */
export class CommonWindowController implements ShellModule<"CommonWindowController"> {
  constructor(
    private readonly app: Pick<App, "quit">,
    private readonly windows: Pick<Windows, "focused">,
    private readonly faces: readonly BaseWindowController[],
  ) {}

  invoke(operation: "closeWindow" | "minWindow" | "maxWindow"): void {
    this.getAppWindowControllerByAppId(this.windows.focused()?.appId ?? "")?.[operation]();
  }

  getAppWindowControllerByAppId(appId: string): BaseWindowController | undefined {
    return this.faces.find((face) => face.appId === appId);
  }

  checkAllOtherAppCloseByAppId(appId: string): boolean {
    return this.faces.every((face) => face.appId === appId || face.checkAllWindowClose());
  }

  /** Ends the program with its last face. */
  quit(appId: string): void {
    if (this.checkAllOtherAppCloseByAppId(appId)) this.app.quit();
    else this.getAppWindowControllerByAppId(appId)?.closeAllWindowWithHideMainWindow();
  }
}
