/*
 * Opens the window that lists documents, the form window and the routing page, and answers
 * questions that pages ask about document windows. A window is first looked up by its business id
 * and created only when there is none, so a second request leads back to the same one. Main and
 * form windows start hidden at the bounds read from the preferences; the method that was asked
 * then brings them to the front. Focus events keep `used` in order, from which the tray's click
 * takes the last window.
 */
import { routingPage } from "@/common/constants/driveHost";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { DocCookieKind, DocCookies } from "@/common/contract/documentWindows";
import type { FileFilter, WindowBounds, WindowPlace } from "@/common/contract/shellModules";
import type { Preference } from "@/common/node/Preference";
import type { AppWindow } from "@/desktop/types";
import { DocumentWindows, type DocumentWindowNeeds } from "@/main/faces/lettrio/DocumentWindows";
import type { ShellModule } from "@/main/lib/ShellModule";
import { showOpenDialog, type ChoiceKind } from "@/main/windows/fileDialogs";
import { KeptBounds } from "@/main/windows/KeptBounds";
import { windowMeant } from "@/main/windows/windowMeant";

const mainId = "main";
const formId = "main-form";
const mainSize = { width: 1045, height: 700, minWidth: 680, minHeight: 660 };
const formSize = { width: 652, height: 682 };

type Query = Readonly<Record<string, unknown>>;

/** The windows of online documents, the one that lists them, and the one in which forms are made. */
export class LettrioWindowController extends DocumentWindows implements ShellModule<"LettrioWindowController"> {
  private readonly mainBounds: KeptBounds;
  private readonly formBounds: KeptBounds;
  /** The last one used comes last. */
  private readonly used = new Set<AppWindow>();
  /**
   * The creation under way, shared by whoever asks before the main window is there; empty at other
   * times.
   */
  private opening: Promise<AppWindow | undefined> | undefined;

  constructor(needs: DocumentWindowNeeds & { readonly preference: Preference }) {
    super(needs);
    this.mainBounds = new KeptBounds(needs.preference, needs.desktop.screens, "lettrioMainWindowBounds");
    this.formBounds = new KeptBounds(needs.preference, needs.desktop.screens, "lettrioMainFormWindowBounds");
    needs.desktop.app.on("windowFocus", (window) => {
      // Windows of other faces report their focus here too and must stay out of `used`.
      if (window.appId !== this.appId) return;
      // A Set keeps the order of insertion, and adding a member again doesn't move it. Taking the
      // window out first puts it last: after focus on A, B and A again, the order is B, A.
      this.used.delete(window);
      this.used.add(window);
      window.on("closed", () => this.used.delete(window));
    });
  }

  // ---- the main window

  getInstanceMainWindow(): AppWindow | undefined {
    return this.getWindowByBizId(mainId);
  }

  async openMainWindow(): Promise<void> {
    await this.getOrOpenMainWindow();
  }

  async getOrOpenMainWindow(): Promise<AppWindow | undefined> {
    // Creation waits for the kept bounds, so a second caller may arrive while no window can be
    // found yet. `??=` gives both the same promise instead of two windows. `finally` empties the
    // field, also after a failure, so that a later call can create the window anew.
    const window =
      this.getInstanceMainWindow() ??
      (await (this.opening ??= this.createMainWindow().finally(() => (this.opening = undefined))));
    if (window) this.showOnTop(window);
    return window;
  }

  hideMainWindow(): void {
    this.getInstanceMainWindow()?.hide();
  }

  /** What Halyx or another window leads the member to comes to the front, at the place that they look at. */
  async insureMainWinowMoveTop({ position, needShowInCenter = false }: WindowPlace = {}): Promise<void> {
    const window = await this.getOrOpenMainWindow();
    if (position?.x && position.y) window?.setPosition(position.x, position.y);
    else if (needShowInCenter) window?.center();
  }

  /** The one used last, if any is left. */
  showLastOpenWindow(): AppWindow | undefined {
    const window = [...this.used].at(-1);
    if (window) this.showOnTop(window);
    return window;
  }

  async openLettrioTmlStore({ query = {} }: { readonly query?: Query } = {}): Promise<void> {
    const window = await this.getOrOpenMainWindow();
    // `isCreate` stands after the spread, so a query with an `isCreate` of its own can't change
    // it.
    window?.page.send("redirectRouter", { name: "home", query: { ...query, isCreate: true } });
  }

  private async createMainWindow(): Promise<AppWindow | undefined> {
    const { isMaximized = false, ...kept } = await this.mainBounds.read();
    // Where no size is kept, 0 by 0 counts as too small and leads to the default size.
    const { width = 0, height = 0 } = kept;
    const isTooSmall = width < mainSize.minWidth || height < mainSize.minHeight;
    // Later spreads win: defaults, then what was kept, then the correction. A kept 600 by 800 is
    // narrower than 680, so both sides go back to 1045 by 700, while a kept x and y stay.
    const size = { ...mainSize, ...kept, ...(isTooSmall ? { width: mainSize.width, height: mainSize.height } : {}) };
    const window = this.openPage("lettrio.html", { id: mainId, title: "Lettrio", ...size });
    if (!window) return undefined;
    this.reopenWhenLost(window, () => this.getOrOpenMainWindow());
    // `isMaximized` was taken out of the kept bounds above, so the window is created with its
    // ordinary size and grows only here.
    if (isMaximized) window.maximize();
    this.mainBounds.follow(window);
    this.warmUpSoon(); // the first document would wait for the browser of all documents
    window.on("show", () => {
      window.page.send("MSG_WINDOW_LETTRIO_SHOW");
      // Nobody waits for this call, so a failure without the catch would be an unhandled
      // rejection.
      this.needs.invoke("ShortcutManager.setLettrioWindowShown").catch(() => {}); // logged by the client
    });
    window.on("enterFullScreen", () => window.page.send("MSG_WINDOW_LETTRIO_ENTERFULLSCREEN"));
    window.on("leaveFullScreen", () => window.page.send("MSG_WINDOW_LETTRIO_LEAVEFULLSCREEN"));
    return window;
  }

  // ---- forms

  async openMainFormWindow(isPreRender = false, query: Query = {}): Promise<void> {
    // Only the place is used, because a form window can't be resized and has the size in
    // `formSize`.
    const { x, y } = await this.formBounds.read();
    // The look-up stands after the await on purpose: no other call can run between looking and
    // creating.
    const window = this.getWindowByBizId(formId) ?? this.createFormWindow({ x, y });
    if (!window) return;
    // A lost form window comes back with the query of this call, and on top, even if it had only
    // been pre-rendered.
    this.reopenWhenLost(window, () => this.openMainFormWindow(false, query));
    window.page.send("showFormWindow", { name: formId, query });
    // A pre-rendered window has its page and query by now but stays hidden until a later call
    // shows it.
    if (!isPreRender) this.showOnTop(window);
  }

  private createFormWindow(place: Pick<WindowBounds, "x" | "y">): AppWindow | undefined {
    const window = this.openPage("form.html", { id: formId, ...formSize, ...place, resizable: false, maximizable: false });
    if (window) this.formBounds.follow(window);
    return window;
  }

  /** Hidden, until somebody shows it. */
  private openPage(page: string, request: Parameters<DocumentWindows["createWindow"]>[1]): AppWindow | undefined {
    // Callers have to expect undefined, since a build may lack the page.
    if (this.desktop.windows.hasPage(page)) return this.createWindow(page, request);
    this.log.error(`this build has no page "${page}"`);
    return undefined;
  }

  /** What developers choose there leads the requests of documents. */
  openRoutingPage(): void {
    const looks = { frame: true, width: 900, height: 600, partition: LETTRIO_TYPE.SESSION_PARTITION };
    // The page's address doubles as its business id, by which the next call finds it. The
    // partition is the one that addLettrioFace takes the documents' cookies from.
    const window = this.getWindowByBizId(routingPage) ?? this.createWindow(routingPage, { id: routingPage, ...looks });
    this.showOnTop(window);
  }

  // ---- what pages ask

  /** Over the window whose page asks. */
  async showOpenDialog(
    kind: ChoiceKind,
    multiple: boolean,
    withSize: boolean,
    filters: readonly FileFilter[] = [],
  ): Promise<string> {
    const owner = windowMeant(this.desktop);
    // The page receives the choice as JSON text and has to parse it.
    return JSON.stringify(await showOpenDialog(this.desktop.dialogs, owner, kind, multiple, withSize, filters));
  }

  setDocCookies(kind?: DocCookieKind): Promise<DocCookies | undefined> {
    return this.needs.session.setDocCookies(kind);
  }

  getDocWindowId(): number | undefined {
    const window = this.desktop.published.caller();
    // The list, the form window and other faces' windows get undefined: only a document's window
    // learns its id here.
    return window && this.isDocumentWindow(window) ? window.id : undefined;
  }

  closeDocWindow(documentId: string): void {
    this.getWindowByBizId(documentId)?.close();
  }

  foucsDocWindow(documentId: string): void {
    this.getWindowByBizId(documentId)?.focus();
  }

  getFocusWindowHandle(): string {
    // An empty text stands for no focused window of this face; getFocusWindowPosition() answers
    // with an empty object in that case.
    return this.focused()?.nativeHandle() ?? "";
  }

  getFocusWindowPosition(): WindowBounds {
    return this.focused()?.bounds() ?? {};
  }

  private focused(): AppWindow | undefined {
    const window = this.desktop.windows.focused();
    // The focused window may be another face's, whose handle and place aren't given out here.
    return window?.appId === this.appId ? window : undefined;
  }
}
