/*
 * Builds the entries of the debug menu and carries out what they stand for. The entries are
 * computed from two fields whenever they are read, and updateMenu is emitted so that menus are
 * built again after a field has changed. A test server can be chosen in two ways: by a check box
 * here, or on the routing page, whose cookies are read after a navigation. Both ways end in the
 * account's setTollaan.
 */
import { routingPage } from "@/common/constants/driveHost";
import { DebugHost } from "@/common/DebugHost";
import { Logger } from "@/common/logsink";
import type { MenuItem } from "@/desktop/types";
import { standAloneKey } from "@/main/account/ModeController";
import type { Shell } from "@/main/shell/index";

/** What developers and the maker's support find in the debug menu of every face. */
export class DebugMenu {
  private readonly log = new Logger("DebugMenu");
  /** The test server that requests are led to. */
  private target = "";
  debugIsStandalongLogin = false;

  constructor(private readonly shell: Shell) {
    // The answer comes later than the constructor returns. Until then the field is false, and the
    // event makes menus that were built in the meantime show the real value.
    void shell.mode.checkIsStandalongLogin().then((isAlone) => {
      this.debugIsStandalongLogin = isAlone;
      shell.events.emit("updateMenu");
    });
  }

  get items(): readonly MenuItem[] {
    // An undefined or empty name gives no toggle, and without toggles the whole submenu is left
    // out below.
    const targets = [DebugHost.getDockerName()].filter((name) => name !== undefined && name !== "") as string[];
    const toggles = targets.map((id): MenuItem => ({
      id,
      label: id,
      type: "checkbox",
      checked: id === this.target,
      click: ({ checked }) => void this.toggleTollanItem(id, checked === true),
    }));
    return [
      { label: "打开路由页面", click: () => this.openRoutingPage() },
      {
        label: "强制进入独立版",
        type: "checkbox",
        checked: this.debugIsStandalongLogin,
        click: (item) => void this.changeStandalongMode(item),
      },
      { label: "上传日志", click: () => void this.uploadLogFile() },
      ...(toggles.length > 0 ? [{ id: "debug_tollan", label: "tollan", submenu: toggles }] : []),
    ];
  }

  async toggleTollanItem(target: string, isChosen: boolean): Promise<void> {
    // With a target "dev1", checking passes "dev1" and unchecking passes "clearTollan". The field
    // follows only once the account has taken the change, so a rejected call leaves it as it was.
    await this.shell.account.setTollaan(isChosen ? target : "clearTollan", "");
    this.target = isChosen ? target : "";
    this.shell.events.emit("updateMenu");
  }

  async uploadLogFile(): Promise<void> {
    const { account, desktop, invoke } = this.shell;
    const uin = `uin: ${account.vlUin}`;
    try {
      await invoke("LoggerUploaderServer.upload");
    } catch (error) {
      this.log.error("the log is not uploaded", error);
      // The method ends here after a failed upload, so the member is not asked to pass on a uin
      // for logs that never arrived.
      return desktop.dialogs.errorBox("上传日志文件失败，请重试", "");
    }
    const message = "请点击按钮复制以下内容并发给开发哥哥，谢谢";
    await desktop.dialogs.messageBox(null, { type: "info", buttons: ["复制并关闭"], message, detail: uin });
    await desktop.clipboard.write({ text: uin });
  }

  /** Takes effect with a new start, so the member is asked first. */
  async changeStandalongMode(item: MenuItem): Promise<void> {
    const { desktop, preference } = this.shell;
    const isOn = item.checked === true;
    const message = isOn ? "打开强制进入独立版需要重启应用" : "关闭强制进入独立版需要重启应用";
    const answer = await desktop.dialogs.messageBox(null, { type: "info", buttons: ["确定", "取消"], message });
    // The answer is the index of the button: 0 confirms, and anything else counts as a refusal.
    if (answer !== 0) {
      // The box has already flipped when the click arrives. A refused check has isOn true, so the
      // box goes back to false.
      item.checked = !isOn;
      return;
    }
    this.debugIsStandalongLogin = isOn;
    // Awaited before the relaunch, so that the choice is stored before this process ends.
    await preference.set(standAloneKey, isOn);
    desktop.app.relaunch();
    desktop.app.quit();
  }

  /** What is chosen there leads the requests of this machine. */
  private openRoutingPage(): void {
    const window = this.shell.driveWindows.openWindow(routingPage, { frame: true, width: 900, height: 600 });
    window?.page.on("navigated", () => {
      this.takeChoice().catch((error: unknown) => this.log.error("the choice of the routing page is lost", error));
    });
  }

  private async takeChoice(): Promise<void> {
    if (!DebugHost.getDebugConfigFlag()) return;
    const { account, driveWindows } = this.shell;
    const name = await account.getOldCookie({ name: "tol_lan_proxy" });
    // Without a name no tag is looked up, and the call below clears the choice with "clearTollan".
    const tag = name && (await account.getOldCookie({ name: "tol_lan_tag" }));
    await account.setTollaan(name || "clearTollan", tag);
    driveWindows.getInstanceMainWindow()?.page.send("updateTollan");
  }
}
