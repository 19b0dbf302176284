import type { Desktop } from "@/desktop/types";
import type { BaseWindowController } from "@/main/windows/BaseWindowController";
import { windowMeant } from "@/main/windows/windowMeant";
import type { ShellModule } from "@/main/lib/ShellModule";

/** The windows of all faces: leads commands for "the window" to its face, and ends one face, all of them, or the program. */
export class CommonWindowController implements ShellModule<"CommonWindowController"> {
  private readonly faces: BaseWindowController[] = [];

  constructor(private readonly desktop: Desktop) {}

  addFace(face: BaseWindowController): void {
    this.faces.push(face);
  }

  invoke(operation: "closeWindow" | "minWindow" | "maxWindow"): void {
    this.getAppWindowControllerByAppId(windowMeant(this.desktop)?.appId ?? "")?.[operation]();
  }

  getAppWindowControllerByAppId(appId: string): BaseWindowController | undefined {
    return this.faces.find((face) => face.appId === appId);
  }

  checkAllOtherAppCloseByAppId(appId: string): boolean {
    return this.faces.every((face) => face.appId === appId || face.checkAllWindowClose());
  }

  /** For good: what they show belongs to the member who leaves. Done when the last page has ended. */
  async closeAllWindows(): Promise<void> {
    await Promise.all(this.faces.map((face) => face.closeAllWindows()));
  }

  /** Ends the program with its last face. */
  quit(appId: string): void {
    if (this.checkAllOtherAppCloseByAppId(appId)) this.desktop.app.quit();
    else this.getAppWindowControllerByAppId(appId)?.closeAllWindowWithHideMainWindow();
  }
}
