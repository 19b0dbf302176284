import type { Undo } from "@/common/cleanup";

/** What a page may know of the process that holds it; constant for the life of the page. */
export type PageFacts = {
  /** The page's id in the shell: the same after a reload, never reused. */
  readonly pageId: number;
  readonly processId: number;
  readonly platform: string;
  readonly release: string;
  readonly hostName: string;
  /** Names the machine in reports. */
  readonly hardwareHash: string;
  readonly platformBranch: "win" | "mac";
  readonly locale: string;
  readonly appName: string;
  readonly version: string;
  readonly versionCode: string;
  /** The shell can carry on a drag of files, out of the window and into other programs. */
  readonly isDragNative: boolean;
  readonly paths: Readonly<Record<string, string>>;
};

/** The own window as the shell sees it, fresh before any message that depends on it. */
export type OwnWindowState = {
  readonly isMaximized: boolean;
  readonly isFullScreen: boolean;
  /** Neither hidden nor minimised. `document.hidden` and its event say the same. */
  readonly isVisible: boolean;
  readonly isFocused: boolean;
};

/** A window that the shell holds, as pages may use it. */
export interface WindowRef {
  readonly id: number;
  focus(): Promise<void>;
  close(): Promise<void>;
  send(channel: string, ...args: unknown[]): Promise<void>;
  /** Called with each new address of the window's page. */
  onNavigated(listener: (url: string) => void): Promise<void>;
  /** Blocks, like the next one. */
  isMaximized(): boolean;
  isFullScreen(): boolean;
}

/** How a page is shown in a web view. What is not said stays as it was at the last load. */
export type WebViewOptions = {
  readonly userAgent?: string;
  /** Runs before the page's own first script, with its function `sendToHost`: only in the view's own document, and only below that address. */
  readonly startScript?: { readonly source: string; readonly below: string };
  /** Lets `print()` do something. */
  readonly mayPrint?: boolean;
};

export type WebViewEvents = {
  startLoading: () => void;
  domReady: () => void;
  finishLoad: () => void;
  failLoad: (reason: string, url: string) => void;
  navigated: (url: string) => void;
  /** The shown page wants a new window; it gets none by itself. */
  newWindow: (url: string) => void;
  console: (text: string) => void;
  /** What the shown page has given to its function `sendToHost`. Frames in that page can't speak. */
  hostMessage: (text: string, origin: string) => void;
  /** It shows nothing until it is loaded anew. */
  crashed: () => void;
};

/** An outside page in a frame of an own page. It gets no bridge. */
export interface WebView {
  /** Ends when the frame shows something, be it an error page: `failLoad` tells. */
  load(url: string, options?: WebViewOptions): Promise<void>;
  reload(): Promise<void>;
  /** Runs a script in the shown page. */
  run<T>(code: string): Promise<T>;
  insertCss(css: string): Promise<void>;
  /** Arrives in the shown page as the event "message" of its window. */
  send(message: unknown): Promise<void>;
  /** What a request to that address would carry. */
  cookies(url: string): Promise<ReadonlyArray<{ readonly name: string; readonly value: string; readonly domain?: string }>>;
  /**
   * Whether the user has clicked there or pressed a key a moment before, which no script can do in their name. Each click counts once,
   * for a new window or for whoever asks.
   */
  takeAct(): Promise<boolean>;
  on<E extends keyof WebViewEvents>(name: E, listener: WebViewEvents[E]): Undo;
}

export type BridgeListener = (event: object, ...args: never[]) => void;

/** The road from an own page to the shell: `window.desktop`, in place before the page's first script. */
export interface PageBridge {
  readonly facts: PageFacts;
  readonly ownWindow: OwnWindowState;
  on(channel: string, listener: BridgeListener): Undo;
  off(channel: string, listener: BridgeListener): void;
  send(channel: string, ...args: unknown[]): void;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Blocks the page until the shell has answered; for the few reads that cannot wait. */
  sendSync(channel: string, ...args: unknown[]): unknown;
  /** What the shell has published under that name: a value, a function or an object of functions. */
  getGlobal(name: string): unknown;
  /** Blocks. The own window has the page's id. */
  windowById(id: number): WindowRef | undefined;
  /** The web view in this page's frame of that name. Only windows that the shell opens with a session for them have any. */
  webView(frameName: string): WebView;
  /** Where dropped, pasted or chosen files lie on the disk; "" for a file that a script has made. */
  filePaths(files: readonly object[]): Promise<readonly string[]>;
}
