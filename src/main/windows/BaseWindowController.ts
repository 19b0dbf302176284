import { routingPage } from "@/common/constants/driveHost";
import { LETTRIO_TYPE } from "@/common/constants/LettrioConstants";
import type { WindowMessages } from "@/common/constants/windowMessages";
import type { PageWindowOptions } from "@/common/contract/shellModules";
import { Logger } from "@/common/logsink";
import { outsideAddress } from "@/common/outsideAddress";
import { ownOrigin } from "@/common/ownOrigin";
import type { AppWindow, Desktop, WindowEvents, WindowOptions } from "@/desktop/types";
import { readPageWindowOptions } from "@/main/windows/pageWindowOptions";
import { windowMeant } from "@/main/windows/windowMeant";
import { LostWindows } from "@/main/windows/LostWindows";
import { followWindow, type LoadOptions, type WindowHooks } from "@/main/windows/windowHooks";
import { codePartition } from "@/main/lib/codePartition";
import { outsidePartition } from "@/main/lib/outsidePartition";
import type { EventCenter } from "@/main/lib/shellEvents";

export const faceId = { drive: "com.quorvane.nimbra", docs: "com.quorvane.lettrio", boards: "com.quorvane.blackboard" } as const;

/** By which pages know the face that has opened them. */
const productNames: Readonly<Record<string, string>> = {
  [faceId.drive]: "nimbra",
  [faceId.docs]: "lettrio",
  [faceId.boards]: "blackboard",
};

/** Our pages that hold web views, and the session of those. Pages never choose it. */
const webViewPartitions: Readonly<Record<string, string>> = {
  "document.html": LETTRIO_TYPE.SESSION_PARTITION,
  "preview.html": "default",
  "standaloneLogin.html": codePartition,
  "webview.html": outsidePartition,
};

type WindowRequest = WindowOptions & {
  /** The business id: one live window each. */
  readonly id: string;
  readonly query?: Readonly<Record<string, string>>;
};

type NavigateOptions = {
  readonly queryObject?: WindowRequest["query"];
  /** Some callers name it. The session is never written into an address, since the browser keeps a history of them. */
  readonly needSidParam?: boolean;
};

/** What a page hears about its own window. */
const windowMessages = {
  show: "MSG_WINDOW_NIMBRA_SHOW",
  focus: "MSG_WINDOW_NIMBRA_FOCUS",
  maximize: "MSG_WINDOW_NIMBRA_MAXIMIZE",
  unmaximize: "MSG_WINDOW_NIMBRA_UNMAXIMIZE",
  enterFullScreen: "MSG_WINDOW_NIMBRA_ENTERFULLSCREEN",
  leaveFullScreen: "MSG_WINDOW_NIMBRA_LEAVEFULLSCREEN",
} as const satisfies Partial<Record<keyof WindowEvents, keyof WindowMessages>>;

/** The windows of one face, each registered under its business id from its creation until it closes. */
export class BaseWindowController {
  protected readonly log = new Logger("BaseWindowController");
  private readonly windows = new Map<string, AppWindow>();
  /** Windows that only hide when the user closes them. */
  private readonly forceHide = new Set<string>();
  /** Windows with nothing to see yet, and how they are to be shown when somebody has asked for them meanwhile. */
  private readonly unready = new Map<AppWindow, (() => void) | undefined>();
  private readonly openers = new WeakMap<AppWindow, Readonly<Partial<Record<"open" | "openHidden", () => unknown>>>>();
  protected readonly lost = new LostWindows((error) => this.log.error("a window does not come back", error));

  constructor(
    readonly appId: string,
    protected readonly desktop: Desktop,
    protected readonly events: EventCenter,
  ) {}

  /**
   * The address of a page of ours. Values of the query are written as they are: callers encode what may hold "&" or "#".
   * Nothing secret belongs there.
   */
  getNavigateUrl(page: string, { queryObject = {} }: NavigateOptions = {}): string {
    const parts = Object.entries(queryObject).map(([key, value]) => `${key}=${value}`);
    return `${ownOrigin}/${page}${parts.length > 0 ? `?${parts.join("&")}` : ""}`;
  }

  /**
   * Opens a page of ours by its file name, or a web page by its address, and shows it when there is something to see. One window
   * each: a second request raises it. Answers nothing for what gets no window.
   */
  openWindow(address: string, options: PageWindowOptions = {}, hooks: WindowHooks = {}): AppWindow | undefined {
    const url = this.findUrl(address);
    const isOwnPage = url?.origin === ownOrigin;
    const looks = {
      frame: !isOwnPage, // others draw no title bar
      ...readPageWindowOptions(options),
      ...(isOwnPage || url?.href === routingPage ? {} : { partition: outsidePartition }),
    };
    if (url) return this.openOnce(address, { ...looks, address: url.href }, options, hooks);
    this.log.error(`there is no window for ${address}`);
    return undefined;
  }

  /** A page by its file name. What it is opened with it reads from the global of that name with "option" behind it. */
  getOrOpenWindow(request: PageWindowOptions & { readonly url: string }): AppWindow | undefined {
    const [page = ""] = request.url.split(/[?#]/);
    const { published, windows } = this.desktop;
    if (!windows.hasPage(page)) {
      this.log.error(`this build has no page "${page}"`);
      return undefined;
    }
    const name = `${page}option`;
    const publish = (): void => published.set(name, { productName: productNames[this.appId], ...request });
    publish();
    const handleClosed = (): void => published.set(name, {});
    return this.openWindow(request.url, { ...request, id: page }, { handleLoadBefore: publish, handleClosed });
  }

  /** An outside page in a window of ours. It sits there like any page of the web, and nothing of the program is open to it. */
  openNewInnerBrowser(address: string, options: PageWindowOptions = {}, hooks: WindowHooks = {}): AppWindow | undefined {
    if (!outsideAddress(address)) {
      this.log.error(`the inner browser does not show ${address}`);
      return undefined;
    }
    const page = { ...readPageWindowOptions(options), address: "webview.html" };
    const urlOptions = hooks.getLoadUrlOptions?.() ?? {};
    const handleLoadBefore = (window: AppWindow): void => {
      hooks.handleLoadBefore?.(window);
      // Also after a reload of our page.
      window.page.on("domReady", () => window.page.send("MSG_WINDOW_BROWSER_LOAD_URL", { url: address, urlOptions }));
    };
    return this.openOnce(address, page, options, { ...hooks, handleLoadBefore });
  }

  private openOnce(
    name: string,
    { address, ...looks }: WindowOptions & { readonly address: string },
    options: PageWindowOptions,
    hooks: WindowHooks,
  ): AppWindow {
    const id = typeof options["id"] === "string" ? options["id"] : name;
    const known = this.getWindowByBizId(id);
    if (known) {
      this.whenReady(known, () => {
        known.show();
        known.focus();
      });
      return known;
    }
    const handleReadyShow = (): void => {
      hooks.handleReadyShow?.();
      if (options.show !== false) window.show();
    };
    const window = this.createWindow(address, { ...looks, id }, { ...hooks, handleReadyShow });
    this.reopenWhenLost(window, () => this.openOnce(name, { address, ...looks }, options, hooks));
    return window;
  }

  /** Answers the window at once, hidden; its page loads after the caller's turn has begun to listen. */
  protected createWindow(address: string, request: WindowRequest, hooks: WindowHooks = {}): AppWindow {
    const { id, query, ...options } = request;
    const { origin, pathname } = new URL(address, ownOrigin);
    const lost = this.lost.take(id);
    const webViewPartition = origin === ownOrigin ? webViewPartitions[pathname.slice(1)] : undefined;
    const window = this.desktop.windows.create({
      frame: false,
      background: "#F2F3F5",
      ...(webViewPartition === undefined ? {} : { webViewPartition }),
      ...options,
      ...lost?.bounds,
      show: false,
      appId: this.appId,
    });
    this.windows.set(id, window);
    this.unready.set(window, undefined);
    const endWaiting = (): void => {
      const show = this.unready.get(window);
      this.unready.delete(window);
      show?.();
    };
    window.on("readyToShow", endWaiting);
    window.page.on("failLoad", endWaiting); // more will not come
    window.on("close", (event) => {
      if (!this.forceHide.has(this.idOf(window))) return hooks.handleClose?.(window);
      event.cancel();
      window.hide();
    });
    window.on("lost", () => this.handleLost(window));
    window.on("closed", () => {
      this.forceHide.delete(this.idOf(window)); // the next one under this name is held by nobody
      this.windows.delete(this.idOf(window));
      this.unready.delete(window);
      hooks.handleClosed?.(window);
    });
    followWindow(window, hooks);
    for (const [event, channel] of Object.entries(windowMessages) as Array<[keyof typeof windowMessages, string]>)
      window.on(event, () => window.page.send(channel));
    for (const event of ["show", "hide", "closed"] as const) window.on(event, () => this.events.emit("windows_changed"));
    window.page.on("newWindow", (url) => this.openOutside(url));
    hooks.handleLoadBefore?.(window);
    if (lost?.isMaximized) window.maximize();
    for (const [channel, args] of lost?.page.unheard() ?? []) window.page.send(channel, ...args);
    this.loadPage(window, lost?.address ?? address, query, hooks.getLoadUrlOptions?.());
    return window;
  }

  /** A window that was kept ready has found its purpose. */
  protected rename(window: AppWindow, id: string): void {
    this.windows.delete(this.idOf(window));
    this.windows.set(id, window);
  }

  private idOf(window: AppWindow): string {
    return [...this.windows].find(([, known]) => known === window)?.[0] ?? "";
  }

  /** In front of other programs' windows, which a plain "show" is not allowed to leave behind. */
  protected showOnTop(window: AppWindow): void {
    this.whenReady(window, () => {
      window.setAlwaysOnTop(true);
      window.show();
      window.setAlwaysOnTop(false);
      window.focus(); // last: a window manager may put what no longer stays on top behind the window in use
    });
  }

  /** An empty window tells nobody anything: one that has only just been opened is shown as soon as there is something to see. */
  protected whenReady(window: AppWindow, show: () => void): void {
    if (this.unready.has(window)) this.unready.set(window, show);
    else show();
  }

  /** The browser may end at any moment. Whoever opens a window for the member says how it is opened again. */
  protected reopenWhenLost(window: AppWindow, open: () => unknown, openHidden?: () => unknown): void {
    this.openers.set(window, { open, openHidden });
  }

  private handleLost(window: AppWindow): void {
    const isWanted = window.isVisible() || this.unready.has(window);
    const open = this.openers.get(window)?.[isWanted ? "open" : "openHidden"];
    if (open) this.lost.add(this.idOf(window), window, open);
  }

  protected loadPage(window: AppWindow, address: string, query: WindowRequest["query"], options: LoadOptions = {}): void {
    const url = URL.canParse(address) ? address : this.getNavigateUrl(address, { queryObject: query });
    window.page.load(url, options).catch((error: unknown) => this.log.error(`${address} did not load`, error));
  }

  private findUrl(address: string): URL | undefined {
    if (!URL.canParse(address, ownOrigin)) return undefined;
    const url = new URL(address, ownOrigin);
    if (url.origin === ownOrigin) return this.desktop.windows.hasPage(url.pathname.slice(1)) ? url : undefined;
    return outsideAddress(url.href) ? url : undefined;
  }

  /** What a page wants in a new window opens in the system's browser. */
  private openOutside(url: string): void {
    if (!outsideAddress(url)) return this.log.warn(`no new window for ${url}`);
    this.desktop.system.openExternal(url).catch((error: unknown) => this.log.error(`${url} did not open`, error));
  }

  getWindowByBizId(id: string): AppWindow | undefined {
    return this.windows.get(id);
  }

  setWindowForceHide(id: string, on: boolean): void {
    if (on) this.forceHide.add(id);
    else this.forceHide.delete(id);
  }

  holdOwnWindow(isHeld: boolean): void {
    const window = this.desktop.published.caller();
    if (!window) return;
    this.setWindowForceHide(this.idOf(window), isHeld);
    if (!isHeld && !window.isVisible()) window.close(); // as the member wanted it meanwhile
  }

  /** From here on closing really closes. */
  setAllWindowForceClose(): void {
    this.forceHide.clear();
  }

  /** Whether the member sees this face as closed: what is left of it are hidden windows that wait for the next time. */
  checkAllWindowClose(): boolean {
    return [...this.windows].every(([id, window]) => keptIds.has(id) && !window.isVisible());
  }

  /** Ends the face while others go on. */
  closeAllWindowWithHideMainWindow(): void {
    for (const [id, window] of this.windows) {
      if (keptIds.has(id)) window.hide();
      else window.close();
    }
  }

  /** Done when the last page has ended: what it sends then still arrives. */
  async closeAllWindows(): Promise<void> {
    this.lost.clear();
    this.setAllWindowForceClose();
    const closing = [...this.windows.values()].map((window) => {
      const gone = new Promise<void>((resolve) => void window.page.on("destroyed", resolve));
      window.close();
      return gone;
    });
    await Promise.all(closing);
  }

  closeWindow(): void {
    windowMeant(this.desktop)?.close();
  }

  minWindow(): void {
    windowMeant(this.desktop)?.minimize();
  }

  /** Maximises, or restores what is maximised. */
  maxWindow(): void {
    const window = windowMeant(this.desktop);
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  }
}

/** Of a face's empty window that waits for its next page. */
export const spareId = "framework";
/** Of the main windows and the sign-in window, and of those that nobody has seen yet. */
const keptIds: ReadonlySet<string> = new Set(["main", "login", "blackboard", spareId, "word_framework", "excel_framework"]);

/** Whether the member is at work in it. */
export const isActive = (window: AppWindow): boolean => window.isFocused() && window.isVisible() && !window.isMinimized();
