/*
 * Turns the path and query of a link into a command and runs it, logging what fails. Commands that
 * need a signed-in member run at once if there is one; otherwise they are parked until
 * main_window_open fires, and the sign-in is brought up. Only one parked command survives, because
 * the event place_wanted drops the one before it. Openings of the homepage and of spaces are also
 * reported to the service.
 */
import { Logger } from "@/common/logsink";
import { lumiq } from "@/common/lumiq";
import { platformBranch } from "@/common/platformBranch";
import type { SchemeUrl } from "@/common/schemeUrl";
import { previewPage } from "@/main/windows/NimbraWindowController";
import { openSpace, type SpacePlace } from "@/main/faces/nimbra/openSpace";
import type { Shell } from "@/main/shell/index";

type Query = SchemeUrl["query"];

/**
 * The commands of the drive's links. Anybody can write a link: none runs, reads or tells anything that the member could not see
 * by himself.
 */
export class NimbraSchemaProtocolController {
  private readonly log = new Logger("NimbraSchemaProtocolController");

  constructor(private readonly shell: Shell) {}

  openURL({ pathname, query }: SchemeUrl): void {
    // Finding a command runs nothing yet; it gives back a function, or undefined for an unknown
    // path, which is only logged.
    const command = this.findCommand(pathname, query);
    if (command) this.run(command);
    else this.log.error(`SchemaProtocolController:_callOpenUrl, url.pathname[${pathname}] not support`);
  }

  /** Nobody waits for a command; what it comes to is logged. */
  run(command: () => unknown): void {
    // The async wrapper turns a synchronous throw into a rejection, so one catch serves both kinds
    // of command.
    void (async () => command())().catch((error: unknown) => this.log.error("a command has failed", error));
  }

  /** Shows the drive, or what stands in its way. */
  async openHomepage(from = "", openedAtMs = 0): Promise<void> {
    const { account, driveWindows, loginWindow } = this.shell;
    const shellStartTime = performance.timeOrigin;
    // Both times are milliseconds since the epoch. A link opened 850 ms before this process began
    // reports 850. A missing opentime arrives as NaN, fails both comparisons and reports nothing.
    if (openedAtMs > 0 && openedAtMs < shellStartTime)
      lumiq.onEvent("main_launch_timing_scheme", { commonValue: Math.round(shellStartTime - openedAtMs) });
    // Read once before the waiting below, so that the choice of window and the report agree even
    // if the member signs in meanwhile.
    const { isSignedIn } = this;
    // An existing login window is focused, with one exception: a call from Halyx while signed out
    // goes on to openSignIn, which passes "followHalyxLogin".
    if (loginWindow.hasInstanceLoginWindow() && (isSignedIn || !isHalyx(from))) await loginWindow.focusLoginWindow();
    else if (isSignedIn) await driveWindows.getOrOpenMainWindow();
    else this.openSignIn(isHalyx(from) ? "followHalyxLogin" : undefined);
    this.reportOpening(from, isSignedIn ? account.corpId : undefined);
  }

  private findCommand(pathname: string, query: Query): (() => unknown) | undefined {
    switch (pathname) {
      case "/openspace":
        return () => this.openSpaceWhenSignedIn(query);
      case "/openhomepage":
        return () => this.openHomepage(query["from"], Number(query["opentime"]));
      case "/createlettrio":
        return () => this.askMainWindow("create_lettrio");
      case "/openlettriolistpage":
        return () => this.askMainWindow("open_lettrio_list_page");
      case "/openpreview":
        return () => this.openPreviewWhenSignedIn(query);
      case "/getlogininfo":
        // Any web page can ask. The documents' own program alone may have the session, and here nothing proves that it is asking.
        return () => this.log.warn("getlogininfo is refused: the receiving program is not known");
      default:
        return undefined;
    }
  }

  private get isSignedIn(): boolean {
    // Both must be filled; a session without a company does not count as signed in.
    const { vlSid, corpId } = this.shell.account;
    return vlSid !== "" && corpId !== "";
  }

  private openSignIn(from?: string): void {
    this.run(() => this.shell.loginWindow.openLoginWindow(from === undefined ? {} : { from }));
  }

  /** Whoever clicks twice wants the second thing. */
  private waitForMainWindow(command: () => unknown): void {
    const { events } = this.shell;
    // Must come before the new listeners are added, or the command would cancel itself. After
    // clicks on A and then B, this emit removes A's listener, and only B runs when the window
    // opens.
    events.emit("place_wanted");
    const stopWaiting = events.once("main_window_open", () => this.run(command));
    events.once("place_wanted", stopWaiting);
  }

  private openSpaceWhenSignedIn({ corpid: corpId, spaceid: spaceId, folderid: folderId = "", fileid: fileId = "" }: Query): void {
    // Company and space are required. The folder and the file may be missing and then become empty
    // strings.
    if (!corpId) return this.log.error("SchemaProtocolController:_callOpenUrl, _corpId is not set");
    if (!spaceId) return this.log.error("SchemaProtocolController:_callOpenUrl, _spaceid is not set");
    const open = (): Promise<void> => this.openSpace({ corpId, spaceId, folderId, fileId });
    if (this.isSignedIn) return this.run(open);
    // Parked before the login window is asked for, so that the opening of the main window cannot
    // be missed.
    this.waitForMainWindow(open);
    this.run(() => this.shell.loginWindow.focusLoginWindow());
  }

  private async openSpace(place: SpacePlace): Promise<void> {
    await openSpace(this.shell, place);
    // Reached only when the space has opened; a failure goes to the log through run instead.
    this.report("ReportManager.oss", "open_halyx_application_success_", "start_application");
  }

  private openPreviewWhenSignedIn(query: Query): void {
    const open = (): void => this.openPreview(query);
    // Called directly, since openURL already runs this method inside run. The parked case gets its
    // own run when the window opens.
    if (this.isSignedIn) return open();
    this.waitForMainWindow(open);
    this.openSignIn("followHalyxLogin");
  }

  private openPreview({ file_id: id, store_id: fileId, name, halyx_store_id: halyxStoreId = "" }: Query): void {
    const { driveWindows, store } = this.shell;
    // The store is filled before the window is asked for, so the file is already there when the
    // preview page starts.
    store.commit("file_updatePreviewFrom", { curPreviewFrom: "halyx" });
    store.commit("file_updatePreviewCurFile", { curPreviewFile: { id, fileId, name, halyxStoreId } });
    driveWindows.getOrOpenWindow({ url: previewPage, width: 1080, height: 700, minWidth: 990, minHeight: 640 });
  }

  /** Opened for it if need be, as the member's own click would. */
  private askMainWindow(wish: "create_lettrio" | "open_lettrio_list_page"): void {
    const { driveWindows, events } = this.shell;
    const show = (): void => {
      // A link still waiting for the main window is dropped, so that it does not follow this newer
      // wish.
      events.emit("place_wanted");
      driveWindows.openMainWindow();
      driveWindows.getInstanceMainWindow()?.page.send(wish);
    };
    if (this.isSignedIn && driveWindows.getInstanceMainWindow()) return show();
    this.waitForMainWindow(show);
    if (!this.isSignedIn) this.openSignIn("followHalyxLogin");
  }

  private reportOpening(from: string, corpId: string | undefined): void {
    // Without a company the report takes the method that needs no sign-in.
    const method = corpId === undefined ? "ReportManager.ossNoAuth" : "ReportManager.oss";
    // Only a shortcut and an empty origin are counted; an opening from "winhalyx", for example,
    // reports nothing here.
    if (from === "shortcut") this.report(method, "open_halyx_start_drive_click_", "desktop", corpId);
    if (from === "") this.report(method, "open_halyx_application_drive_click_", "start_application", corpId);
  }

  private report(method: "ReportManager.oss" | "ReportManager.ossNoAuth", item: string, biz: string, CropID = ""): void {
    // The system completes the name: "open_halyx_start_drive_click_" becomes
    // "open_halyx_start_drive_click_win" on Windows. Nobody awaits the call, so a failed report
    // does not disturb the command.
    this.shell.invoke(method, { itemname: item + platformBranch(), CropID }, { biz }).catch(() => {}); // logged by the client
  }
}

/**
 * Exact names only, so an empty or differently written origin is treated as coming from elsewhere.
 */
const isHalyx = (from: string): boolean => from === "machalyx" || from === "winhalyx";
