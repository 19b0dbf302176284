import type { Windows } from "@/desktop/types";
import type { BaseWindowController } from "@/main/common/controller/WindowController/BaseWindowController";
import type { ShellModule } from "@/main/lib/ShellModule";

/** Leads commands for "the window" to the face whose window has the focus. */
export class CommonWindowController implements ShellModule<"CommonWindowController"> {
  constructor(
    private readonly windows: Windows,
    private readonly faces: readonly BaseWindowController[],
  ) {}

  invoke(operation: "closeWindow" | "minWindow" | "maxWindow"): void {
    const appId = this.windows.focused()?.appId;
    this.faces.find((face) => face.appId === appId)?.[operation]();
  }
}
