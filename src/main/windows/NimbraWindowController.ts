import { HY_TK_UA } from "@/common/constants/driveHost";
import type { PageWindowOptions, WindowBounds } from "@/common/contract/shellModules";
import type { Preference } from "@/common/node/Preference";
import type { AppWindow, Desktop } from "@/desktop/types";
import { showSaveDialog } from "@/main/windows/fileDialogs";
import { BaseWindowController, faceId, isActive } from "@/main/windows/BaseWindowController";
import { KeptBounds } from "@/main/windows/KeptBounds";
import type { SessionProxy } from "@/main/account/SessionProxy";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { ShellModule } from "@/main/lib/ShellModule";

const mainId = "main";
const unpackPage = "unpack.html";
export const previewPage = "preview.html";

type NimbraWindowOptions = {
  readonly desktop: Desktop;
  readonly preference: Preference;
  readonly events: EventCenter;
  readonly sessionProxy: SessionProxy;
  /** Started by the system at login: the main window waits, hidden, until somebody asks for it. */
  readonly isAutoRun: () => boolean;
  readonly isStandalone: () => Promise<boolean>;
  readonly getUserAgent: () => Promise<string>;
};

/** The windows of the drive, first of all its main window. */
export class NimbraWindowController extends BaseWindowController implements ShellModule<"windowManager"> {
  private readonly mainBounds: KeptBounds;

  constructor(private readonly options: NimbraWindowOptions) {
    super(faceId.drive, options.desktop, options.events);
    this.mainBounds = new KeptBounds(options.preference, options.desktop.screens, "mainWindowBounds");
  }

  getInstanceMainWindow(): AppWindow | undefined {
    return this.getWindowByBizId(mainId);
  }

  /** Opens the main window, or shows the one there is. */
  openMainWindow(bounds: WindowBounds = {}): void {
    const known = this.getInstanceMainWindow();
    if (known) this.showOnTop(known);
    else this.createMainWindow(bounds, (window) => void this.readyToShowMainWindow(window));
  }

  private createMainWindow({ isMaximized = false, ...bounds }: WindowBounds, onReady: (window: AppWindow) => void): void {
    const request = { id: mainId, width: 1080, height: 720, minWidth: 880, minHeight: 580, title: "Nimbra", ...bounds };
    const window = this.createWindow("index.html", request, {
      handleReadyShow: () => onReady(window),
      handleShow: () => this.options.events.emit("main_window_shown"),
      handleClosed: () => this.options.events.emit("main_window_close"),
    });
    if (isMaximized) window.maximize();
    const stopWaiting = window.page.on("domReady", () => {
      stopWaiting();
      this.options.events.emit("main_window_open");
    });
    this.reopenWhenLost(
      window,
      () => this.getOrOpenMainWindow(),
      () => this.createMainWindow({}, () => {}), // notices come only while it exists
    );
    this.options.events.emit("loginIn");
    this.setWindowForceHide(mainId, true);
    this.mainBounds.follow(window);
  }

  /**
   * A start at login shows nothing, unless no Halyx is there from which the member could call the window. Nor does one for the
   * sake of a single file, which has a window already.
   */
  private async readyToShowMainWindow(window: AppWindow): Promise<void> {
    const { isAutoRun, isStandalone } = this.options;
    if (this.getWindowByBizId(previewPage)) return;
    if (!isAutoRun() || (await isStandalone())) this.showOnTop(window);
  }

  async getOrOpenMainWindow(): Promise<AppWindow | undefined> {
    this.openMainWindow(await this.getMainWindowBounds());
    return this.getInstanceMainWindow();
  }

  async getMainWindow(open = false): Promise<AppWindow | undefined> {
    return open ? await this.getOrOpenMainWindow() : this.getInstanceMainWindow();
  }

  /** An outside page in a window of ours. The company's own pages want to know that they are inside the program. */
  async getOrOpenInnerBrowser({ url, ...options }: PageWindowOptions & { readonly url: string }): Promise<AppWindow | undefined> {
    const userAgent = options["isNeedHalyxUA"] === true ? `${await this.options.getUserAgent()} ${HY_TK_UA}` : undefined;
    return this.openNewInnerBrowser(url, options, { getLoadUrlOptions: () => (userAgent === undefined ? {} : { userAgent }) });
  }

  isMainWindowActive(): boolean {
    const window = this.getInstanceMainWindow();
    return window !== undefined && isActive(window);
  }

  showSaveDialog(): Promise<readonly string[]> {
    return showSaveDialog(this.desktop.dialogs, this.getInstanceMainWindow());
  }

  /** For the member who can't get on with a proxy set wrongly. */
  openProxyWindow(): void {
    this.getOrOpenWindow({ url: "proxy.html", width: 480, height: 460, resizable: false, maximizable: false });
  }

  /** Shows a new member around. */
  openUnpackWindow(): void {
    this.getOrOpenWindow({ url: unpackPage, width: 720, height: 520, resizable: false, maximizable: false });
  }

  async closeUnpackAndOpenMainWindow(): Promise<void> {
    this.getWindowByBizId(unpackPage)?.close();
    await this.getOrOpenMainWindow();
  }

  openExternalBrowser(url: string): Promise<void> {
    return this.desktop.system.openExternal(url);
  }

  openUnseen(url: string, otherwise: string): Promise<void> {
    return this.desktop.system.openUnseen(url, otherwise);
  }

  updateSessionProxy(): Promise<void> {
    return this.options.sessionProxy.update();
  }

  getMainWindowBounds(): Promise<WindowBounds> {
    return this.mainBounds.read();
  }
}
