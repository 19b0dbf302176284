import type { AppWindow, Desktop } from "@/desktop/types";
import type { CodeSignIn } from "@/main/account/CodeSignIn";
import type { LoginController } from "@/main/account/LoginController";
import { BaseWindowController, faceId } from "@/main/windows/BaseWindowController";
import type { CommonWindowController } from "@/main/windows/CommonWindowController";
import type { HalyxSignIn } from "@/main/halyx/HalyxSignIn";
import type { SessionProxy } from "@/main/account/SessionProxy";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { Invoke } from "@/common/contract/calls";
import type { CodePlace } from "@/common/contract/shellModules";
import type { ShellModule } from "@/main/lib/ShellModule";
import { faceLooks } from "@/main/windows/faceLooks";
import type { NimbraWindowController } from "@/main/windows/NimbraWindowController";

const loginId = "login";

/** The one waits for Halyx, the other has a code to scan. */
type LoginPage = "login.html" | "standaloneLogin.html";

/** Why the member has been signed out. The sign-in page says it and waits: nobody wants to be signed in again at once. */
const signOutScenes: ReadonlySet<string> = new Set([
  "switchCompany",
  "beForcedQuit",
  "beDisbandedCorp",
  "beDisabledInContact",
  "beDeletedInContact",
  "reLogin",
  "loginOut",
  "certificateFail",
  "beSqliteFileIsBroken",
  "checkContactTicketFail",
  "netWorkError",
  "corpListIsNero",
]);

type LoginWindowOptions = {
  readonly desktop: Desktop;
  readonly account: LoginController;
  readonly codeSignIn: CodeSignIn;
  readonly halyxSignIn: HalyxSignIn;
  readonly driveWindows: NimbraWindowController;
  readonly commonWindows: CommonWindowController;
  readonly sessionProxy: SessionProxy;
  readonly events: EventCenter;
  readonly invoke: Invoke;
  readonly isStandalone: () => Promise<boolean>;
  readonly isAutoRun: () => boolean;
  /** Each store gives way to a new one when it is opened next. */
  readonly renewStores: () => void;
};

/** Follows Halyx' sign-in, and owns the window that is shown when that can't be. */
export class LoginWindowController extends BaseWindowController implements ShellModule<"LoginWindowController"> {
  private attempt: Promise<void> | undefined;
  private page: LoginPage = "login.html";
  /** In this run. */
  wasPageShown = false;
  /** Why the page is shown. */
  private scene = "";
  /** What the member has come for. */
  private face: keyof typeof faceLooks = "drive";

  constructor(private readonly options: LoginWindowOptions) {
    super(faceId.drive, options.desktop, options.events);
  }

  /**
   * Follows Halyx first, whoever asks: the start, the local service, Halyx itself or the sign-in page. Only a failure, a
   * sign-out or a company without a drive brings the page up.
   */
  async openLoginWindow({ from = "" }: { readonly from?: string } = {}): Promise<string | undefined> {
    const { account, driveWindows, isStandalone } = this.options;
    if (from === "" && account.hasLogined && driveWindows.getInstanceMainWindow()) return "vaultryWindowExist";
    if (await isStandalone()) this.showPage("standaloneLogin.html", from);
    else if (signOutScenes.has(from) || from === "loginOpenDisk") this.showPage("login.html", from);
    else await (this.attempt ??= this.followHalyx().finally(() => (this.attempt = undefined)));
    return undefined;
  }

  /** The page says that Halyx has not answered. */
  get isWaitingForHalyx(): boolean {
    return this.hasInstanceLoginWindow() && this.scene === "halyxGetVidFail";
  }

  closeLoginWindow(): void {
    this.getInstanceLoginWindow()?.close();
  }

  getInstanceLoginWindow(): AppWindow | undefined {
    return this.getWindowByBizId(loginId);
  }

  hasInstanceLoginWindow(): boolean {
    return this.getInstanceLoginWindow() !== undefined;
  }

  /** Where the page only waits for Halyx, the member is better served by Halyx itself. */
  async focusLoginWindow(): Promise<void> {
    const isWaiting = this.page === "login.html" && this.scene === "";
    if (isWaiting && this.options.isAutoRun()) return;
    if (!isWaiting || !(await this.options.account.tryToOpenHalyx())) this.showWindow();
  }

  /** Dresses the window as the face that the member wants to reach; without flags as the one of the last link. */
  dynamicSetAppInfo(
    window = this.getInstanceLoginWindow(),
    { lettrioFlag = false, blackboardFlag }: { readonly lettrioFlag?: boolean; readonly blackboardFlag?: boolean } = {},
  ): void {
    if (lettrioFlag) this.face = "docs";
    else if (blackboardFlag !== undefined) this.face = blackboardFlag ? "boards" : "drive";
    if (!window) return;
    const { appId, icon, title } = faceLooks[this.face];
    window.appId = appId;
    window.setAppUserModelId(appId);
    window.setIcon(icon);
    window.setTitle(title);
  }

  goBackToLoginScanPage(): void {
    if (this.hasInstanceLoginWindow()) this.showPage(this.page, "");
  }

  openScanPage(): void {
    this.showPage("standaloneLogin.html", "");
  }

  async beginScan(): Promise<CodePlace> {
    // Early in a start the windows don't know the proxy yet.
    const [place] = await Promise.all([this.options.codeSignIn.begin(), this.updateSessionProxy()]);
    // The local service may still know the server of a session that came by Halyx.
    if (!(await this.options.isStandalone())) await this.options.invoke("RestManager.getAdminServerConfigBashUrl");
    return place;
  }

  async goToMainWindow(corpId: string, vid: string): Promise<void> {
    const { codeSignIn, halyxSignIn, invoke } = this.options;
    invoke("ReportManager.oss", { itemname: "login_enter_success" }, { biz: "login" }).catch(() => {}); // logged by the client
    await halyxSignIn.enterCompany(corpId, vid);
    if (codeSignIn.isInUse()) await codeSignIn.forgetCookies();
    await this.openMainWindow();
  }

  updateSessionProxy(): Promise<void> {
    return this.options.sessionProxy.update();
  }

  async goBackToLoginWindowAfterloginOut(scene: string): Promise<void> {
    this.options.events.emit("loginOut");
    this.options.codeSignIn.end();
    if (scene === "beSqliteFileIsBroken") this.options.renewStores();
    await this.attempt; // a sign-in from before the sign-out may not end as the new one
    try {
      if (!this.hasInstanceLoginWindow()) void this.options.commonWindows.closeAllWindows();
      await this.openLoginWindow(signOutScenes.has(scene) ? { from: scene } : {});
    } catch (error) {
      this.log.error("goBackToLoginWindowAfterloginOut fail", error);
    }
  }

  private async followHalyx(): Promise<void> {
    this.options.codeSignIn.end();
    const failure = await this.options.halyxSignIn.follow();
    if (failure) this.showPage("login.html", failure);
    else await this.openMainWindow();
  }

  private async openMainWindow(): Promise<void> {
    await this.options.driveWindows.getOrOpenMainWindow();
    this.closeLoginWindow();
  }

  private showWindow(): void {
    const window = this.getInstanceLoginWindow();
    if (!window) return;
    this.whenReady(window, () => {
      window.show();
      window.focus();
    });
  }

  private showPage(page: LoginPage, scene: string): void {
    const isOther = page !== this.page;
    this.page = page;
    this.scene = scene;
    this.wasPageShown = true;
    this.desktop.published.set("launchAfterLoginPage", true);
    const query: Record<string, string> = scene ? { from: scene } : {};
    const known = this.getInstanceLoginWindow();
    if (known && !isOther) {
      this.loadPage(known, page, query);
      if (!this.options.isAutoRun()) this.showWindow();
      return;
    }
    // Pages with a code live in another browser process, so the window changes with the page. It does so where it stands.
    const { x, y } = known?.bounds() ?? {};
    const place = x === undefined || y === undefined ? {} : { x, y };
    const looks = { width: 400, height: 480, resizable: false, maximizable: false, title: "Nimbra" };
    const window = this.createWindow(
      page,
      { id: loginId, ...looks, ...place, query },
      {
        handleReadyShow: () => {
          if (!this.options.isAutoRun()) window.show();
          known?.close();
        },
        handleClosed: () => known?.close(),
      },
    );
    this.reopenWhenLost(window, () => this.showPage(page, this.scene));
    this.dynamicSetAppInfo(window);
  }
}
