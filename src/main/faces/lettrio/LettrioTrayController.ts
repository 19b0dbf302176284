/*
 * Shows a tray icon for documents while the shell's debug state is open and takes it away when
 * that closes. The constructor decides once whether to listen at all; after that the single icon
 * lives in `tray`, which show() fills and destroy() empties. A click goes through the window
 * controller to the window used last and is then reported.
 */
import { buildInfo } from "@/common/packageFacts";
import { platformBranch } from "@/common/platformBranch";
import type { MenuItem, Tray } from "@/desktop/types";
import type { LettrioWindowController } from "@/main/faces/lettrio/LettrioWindowController";
import type { Shell } from "@/main/shell/index";
import { faceId } from "@/main/windows/BaseWindowController";
import { faceLooks } from "@/main/windows/faceLooks";

/** An icon of their own in the tray for online documents: only in builds that say so, and only for developers. */
export class LettrioTrayController {
  private tray: Tray | undefined;

  constructor(
    private readonly shell: Shell,
    private readonly windows: Pick<LettrioWindowController, "showLastOpenWindow" | "openRoutingPage">,
  ) {
    // Compared as text, so true and "true" both count. Otherwise nothing listens, and no icon
    // appears in this run.
    if (String(buildInfo.SHOW_TRAY) !== "true" || platformBranch() === "mac") return;
    shell.debug.on("change", (isOpen) => (isOpen ? this.show() : this.destroy()));
  }

  private show(): void {
    // A second "change" to open would otherwise create another icon and lose hold of the first.
    if (this.tray) return;
    this.tray = this.shell.desktop.trays.create(faceLooks.docs.icon);
    this.tray.setContextMenu(this.menu);
    this.tray.on("click", () => {
      this.windows.showLastOpenWindow();
      const itemname = `open_halyx_tray_docs_click_${platformBranch()}`;
      this.shell.invoke("ReportManager.ossNoAuth", { itemname }, { biz: "desktop" }).catch(() => {}); // logged by the client
    });
  }

  private destroy(): void {
    this.tray?.destroy();
    // Emptied so that the next show() gets past its check.
    this.tray = undefined;
  }

  private get menu(): readonly MenuItem[] {
    const { commonWindows, desktop } = this.shell;
    const openUserData = (): void => void desktop.system.openPath(desktop.app.path("userData"));
    return [
      {
        label: "Debug",
        submenu: [
          { label: "打开用户文件目录", click: openUserData },
          { label: "tollan", click: () => this.windows.openRoutingPage() },
        ],
      },
      { label: "退出Lettrio", click: () => commonWindows.quit(faceId.docs) },
    ];
  }
}
