import type { WindowMessages } from "@/common/constants/windowMessages";
import { Logger } from "@/common/logsink";
import { ownOrigin } from "@/common/ownOrigin";
import type { AppWindow, Desktop, WindowEvents, WindowOptions } from "@/desktop/types";

export const faceId = { drive: "com.quorvane.nimbra" } as const;

/** Moments of a window's life at which its opener is called. */
export type WindowHooks = {
  readonly handleReadyShow?: () => void;
  readonly handleShow?: () => void;
  /** The window closes for good; hiding does not count. */
  readonly handleClosed?: () => void;
};

export type WindowRequest = WindowOptions & {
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
  protected readonly log = new Logger("main/common/controller/WindowController");
  private readonly windows = new Map<string, AppWindow>();
  /** Windows that only hide when the user closes them. */
  private readonly forceHide = new Set<string>();

  constructor(
    readonly appId: string,
    protected readonly desktop: Desktop,
  ) {}

  /**
   * The address of a page of ours. Values of the query are written as they are: callers encode what may hold "&" or "#".
   * Nothing secret belongs there.
   */
  getNavigateUrl(page: string, { queryObject = {} }: NavigateOptions = {}): string {
    const parts = Object.entries(queryObject).map(([key, value]) => `${key}=${value}`);
    return `${ownOrigin}/${page}${parts.length > 0 ? `?${parts.join("&")}` : ""}`;
  }

  /** Answers the window at once, hidden; its page loads after the caller's turn has begun to listen. */
  openWindow(page: string, request: WindowRequest, hooks: WindowHooks = {}): AppWindow {
    const { id, query, ...options } = request;
    const window = this.desktop.windows.create({
      frame: false,
      background: "#F2F3F5",
      ...options,
      show: false,
      appId: this.appId,
    });
    this.windows.set(id, window);
    window.on("close", (event) => {
      if (!this.forceHide.has(id)) return;
      event.cancel();
      window.hide();
    });
    window.on("closed", () => {
      if (this.windows.get(id) === window) this.windows.delete(id);
      hooks.handleClosed?.();
    });
    if (hooks.handleShow) window.on("show", hooks.handleShow);
    if (hooks.handleReadyShow) window.on("readyToShow", hooks.handleReadyShow);
    for (const [event, channel] of Object.entries(windowMessages) as Array<[keyof typeof windowMessages, string]>)
      window.on(event, () => window.page.send(channel));
    this.loadPage(window, page, query);
    return window;
  }

  protected loadPage(window: AppWindow, page: string, query: WindowRequest["query"]): void {
    window.page
      .load(this.getNavigateUrl(page, { queryObject: query }))
      .catch((error: unknown) => this.log.error(`${page} did not load`, error));
  }

  getWindowByBizId(id: string): AppWindow | undefined {
    return this.windows.get(id);
  }

  setWindowForceHide(id: string, on: boolean): void {
    if (on) this.forceHide.add(id);
    else this.forceHide.delete(id);
  }

  /** From here on closing really closes. */
  setAllWindowForceClose(): void {
    this.forceHide.clear();
  }

  closeAllWindows(): void {
    this.setAllWindowForceClose();
    for (const window of this.windows.values()) window.close();
  }

  closeWindow(): void {
    this.desktop.windows.focused()?.close();
  }

  minWindow(): void {
    this.desktop.windows.focused()?.minimize();
  }

  /** Maximises, or restores what is maximised. */
  maxWindow(): void {
    const window = this.desktop.windows.focused();
    if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
  }
}
