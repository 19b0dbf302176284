import type { Undo } from "@/common/cleanup";
import type { WebView } from "@/common/contract/pageBridge";
import type { TextValues } from "@/common/texts/translator";

/**
 * What the shell expects of a desktop framework. Two forms stand behind it: `chromium`, and `memory` for tests of the
 * shell's logic. Every `on` answers its undo; no event fires before the turn in which a window was created has ended.
 */
export interface Desktop {
  readonly app: App;
  readonly windows: Windows;
  readonly sessions: Sessions;
  readonly channels: Channels;
  readonly published: Published;
  readonly dialogs: Dialogs;
  readonly system: SystemShell;
  readonly clipboard: Clipboard;
  readonly menus: Menus;
  readonly trays: Trays;
  readonly hotkeys: Hotkeys;
  readonly drag: Drag;
  readonly screens: Screens;
  readonly power: Power;
  readonly updater: Updater;
  readonly crash: CrashReporter;
  readonly windowsApi: WindowsApi;
}

export type Rect = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

/** Handed to handlers that may keep the thing from happening. */
type Cancellable = { cancel(): void };

// ---- application

export type PathName = "userData" | "temp" | "exe" | "documents" | "downloads" | "desktop";

export type AppEvents = {
  ready: () => void;
  activate: () => void;
  allWindowsClosed: () => void;
  /** Awaited, one handler after the other, within a time limit: a hung peer can't keep the program from ending. */
  beforeQuit: (event: Cancellable) => void | Promise<void>;
  willQuit: () => void;
  windowFocus: (window: AppWindow) => void;
  /** Another start in the same profile hands over its arguments and ends. */
  secondStart: (args: readonly string[]) => void;
  openUrl: (url: string) => void;
};

export interface App {
  readonly name: string;
  readonly version: string;
  readonly appPath: string;
  readonly isPackaged: boolean;
  readonly isDevRun: boolean;
  isReady(): boolean;
  whenReady(): Promise<void>;
  path(name: PathName): string;
  setPath(name: "temp", path: string): void;
  locale(): string;
  /** False when another start holds this profile; it has then received our arguments. */
  takeSingleInstanceLock(): Promise<boolean>;
  quit(): void;
  exit(code: number): never;
  relaunch(args?: readonly string[]): void;
  registerScheme(word: string, program?: string, args?: readonly string[]): void;
  forceLightTheme(): void;
  isDarkMode(): boolean;
  setDockVisible(on: boolean): void;
  on<E extends keyof AppEvents>(name: E, handler: AppEvents[E]): Undo;
}

// ---- windows and pages

export type WindowOptions = {
  readonly width?: number;
  readonly height?: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly maxWidth?: number;
  readonly maxHeight?: number;
  /** Without both the window is centred. */
  readonly x?: number;
  readonly y?: number;
  readonly show?: boolean;
  /** Pages draw their own title bar; true only for debug and plain windows. */
  readonly frame?: boolean;
  readonly resizable?: boolean;
  readonly minimizable?: boolean;
  readonly maximizable?: boolean;
  readonly fullscreenable?: boolean;
  /** False keeps it out of taskbar and window list: for what goes again at once. */
  readonly listed?: boolean;
  readonly title?: string;
  /** An SVG or PNG file; without it the program's own. */
  readonly icon?: string;
  /** The window that has to wait while this one is there: this is a dialog of it. */
  readonly owner?: AppWindow;
  readonly appId?: string;
  readonly background?: string;
  readonly partition?: string;
  /**
   * A file that runs before the page's own scripts, with the bridge's message functions as its constant `desktop`. In an outside
   * page it hears nothing.
   */
  readonly startScript?: string;
  /**
   * The session of the page's web views, such as "persist:webviewsession"; without it the page has none. The page lives there
   * too, whatever `partition` says: a browser keeps a page and its frames in one session.
   */
  readonly webViewPartition?: string;
};

export type WindowEvents = {
  readyToShow: () => void;
  show: () => void;
  hide: () => void;
  focus: () => void;
  blur: () => void;
  resize: () => void;
  move: () => void;
  maximize: () => void;
  unmaximize: () => void;
  enterFullScreen: () => void;
  leaveFullScreen: () => void;
  minimize: () => void;
  restore: () => void;
  unresponsive: () => void;
  /** The browser has ended, and takes the window with it. */
  lost: () => void;
  /** Cancelling keeps the window; callers then hide it. */
  close: (event: Cancellable) => void;
  closed: () => void;
};

/** Exists as soon as it is asked for: getters answer from a mirror, commands are queued until the real window is there. */
export interface AppWindow {
  readonly id: number;
  readonly page: Page;
  appId: string;
  show(): void;
  hide(): void;
  focus(): void;
  raise(): void;
  /** Asks, as the user's close button does. */
  close(): void;
  /** Closes without asking. */
  destroy(): void;
  minimize(): void;
  restore(): void;
  maximize(): void;
  unmaximize(): void;
  center(): void;
  setAlwaysOnTop(on: boolean): void;
  setFullScreen(on: boolean): void;
  setResizable(on: boolean): void;
  setFullScreenable(on: boolean): void;
  setMinimumSize(width: number, height: number): void;
  setMaximumSize(width: number, height: number): void;
  setSize(width: number, height: number): void;
  setPosition(x: number, y: number): void;
  setBounds(bounds: Rect): void;
  setTitle(title: string): void;
  setIcon(file: string): void;
  setAppUserModelId(id: string): void;
  bounds(): Rect;
  /** Where it returns to from being maximised or in full screen. */
  normalBounds(): Rect;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isFullScreen(): boolean;
  nativeHandle(): string;
  on<E extends keyof WindowEvents>(name: E, handler: WindowEvents[E]): Undo;
}

export interface Windows {
  create(options: WindowOptions): AppWindow;
  all(): readonly AppWindow[];
  byId(id: number): AppWindow | undefined;
  focused(): AppWindow | undefined;
  /** Whether this build has an own page of that file name. */
  hasPage(file: string): boolean;
}

export type PageEvents = {
  startLoading: () => void;
  domReady: () => void;
  finishLoad: () => void;
  failLoad: (reason: string) => void;
  titleUpdated: (title: string) => void;
  crashed: () => void;
  destroyed: () => void;
  /** The top frame shows a new document. */
  navigated: (url: string) => void;
  newWindow: (url: string) => void;
};

type Heard = readonly [channel: string, args: readonly unknown[]];

export interface Page {
  /** Whole number, the same after a reload, never reused. */
  readonly id: number;
  load(url: string, options?: { readonly userAgent?: string }): Promise<void>;
  reload(): void;
  url(): string;
  isLoading(): boolean;
  run<T>(code: string): Promise<T>;
  insertStyleLink(url: string): Promise<void>;
  insertScriptElement(url: string): Promise<void>;
  openDevTools(options: { readonly detached: true }): void;
  closeDevTools(): void;
  download(url: string): void;
  /** Where the caret is, as the keys do it: only so does the page get all that is on the clipboard. */
  paste(): Promise<void>;
  /** Nothing happens when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  /** What still waits on held channels, also when the page is gone. */
  unheard(): readonly Heard[];
  on<E extends keyof PageEvents>(name: E, handler: PageEvents[E]): Undo;
  /** The one in the page's frame of that name, when the window was created with `webViewPartition`. Pages have the same. */
  webView(frameName: string): WebView | undefined;
}

// ---- messages

export type Sender = {
  readonly page: Page;
  readonly window: AppWindow;
  readonly frameUrl: string;
  /** A top frame of our own origin; everything else gets only what its channel admits. */
  readonly isOwnPage: boolean;
};

/** Who else than own pages may use a channel. */
export type Admit = (from: Sender) => boolean;

/** Values travel as JSON copies. One page's messages arrive in the order sent. Handlers hear own pages only, unless `admit` says more. */
export interface Channels {
  on(channel: string, handler: (from: Sender, ...args: never[]) => void, admit?: Admit): Undo;
  handle(channel: string, handler: (from: Sender, ...args: never[]) => unknown, admit?: Admit): Undo;
  /** Answers a page that blocks: must not wait for any page. Only own pages can block. */
  handleSync(channel: string, handler: (from: Sender, ...args: never[]) => unknown): Undo;
}

/**
 * How a published member reaches a page. `call`: a function answering a promise. `sync`: a function that blocks the page.
 * `value`: a mirrored field, sent anew by `refresh`. Functions answer a window as a `WindowRef`. Functions among the arguments
 * stay in the page and can be called; the same one arrives as the same function. What such a call answers as a function is
 * its undo, run when the page's document goes.
 */
type MemberKind = "call" | "sync" | "value";
export type MemberTable = Readonly<Record<string, MemberKind>>;

/** Objects that own pages read by name. Nothing but the listed members is reachable. */
export interface Published {
  /** A plain value, copied into every own page before its first script and again at each call. */
  set(name: string, value: unknown): void;
  /** `path` is a global's name, or "<global>.<key>" for an entry of a global table. */
  setObject(path: string, object: object, members: MemberTable): void;
  /** A function that pages call by the global's name and whose answer they get at once. */
  setFunction(name: string, answer: () => unknown): void;
  /** Sends the `value` members of a published object anew, ahead of any later message. */
  refresh(path: string): void;
  /** The window whose page has called the published function that runs now, up to its first wait. */
  caller(): AppWindow | undefined;
}

// ---- sessions

export type Cookie = {
  readonly name: string;
  readonly value: string;
  readonly domain?: string;
  readonly path?: string;
  readonly secure?: boolean;
  readonly httpOnly?: boolean;
  /** Milliseconds since the epoch; absent for a cookie that ends with the session. */
  readonly expiresMs?: number;
};

export type CookieFilter = {
  readonly url?: string;
  readonly name?: string;
  readonly domain?: string;
  readonly sessionOnly?: boolean;
};

export interface Cookies {
  get(filter: CookieFilter): Promise<readonly Cookie[]>;
  set(cookie: Cookie & { readonly url: string }): Promise<void>;
  remove(url: string, name: string): Promise<void>;
  /** The layer's own writes at once; what pages and servers write only for the `watched` names, some seconds later. */
  onChanged(handler: (cookie: Cookie, removed: boolean) => void, watched?: readonly string[]): Undo;
}

export type SessionRequest = {
  readonly url: string;
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | Uint8Array | AsyncIterable<Uint8Array>;
  /** For everything, to the last byte of the answer. */
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
};

export type SessionResponse = {
  readonly statusCode: number;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  readonly body: AsyncIterable<Uint8Array>;
};

export type PageRequest = {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly uploadData?: readonly Uint8Array[];
};

export type PageAnswer = {
  readonly statusCode: number;
  readonly headers: Readonly<Record<string, string | readonly string[]>>;
  readonly data: string | Uint8Array;
};

export type DownloadState = "completed" | "cancelled" | "interrupted";

export interface Download {
  readonly url: string;
  setSavePath(path: string): void;
  setSaveFilters(filters: readonly FileFilter[]): void;
  cancel(): void;
  on(name: "interrupted" | "done", handler: (state: DownloadState) => void): Undo;
}

export interface Session {
  readonly cookies: Cookies;
  clearStorage(options: { readonly origin: string; readonly storages: readonly string[] }): Promise<void>;
  /** Known once a browser runs. */
  userAgent(): Promise<string>;
  /** For all that the session sends from now on, whatever the host. */
  setUserAgent(text: string): Promise<void>;
  /** Node's own client with this session's cookies and proxy; redirects are not followed. */
  request(request: SessionRequest): Promise<SessionResponse>;
  /** "" for none, "http://host:port" or "socks5://host:port". Takes effect with the next request. */
  setProxy(options: { readonly rules: string; readonly bypass: string }): Promise<void>;
  onProxyLogin(answer: () => Promise<{ readonly username: string; readonly password: string } | undefined>): Undo;
  /**
   * Off with `null`. No answer fails the request; "pass" lets it go out. Each request makes a detour of some milliseconds: with
   * `addresses`, in which "*" stands for any text, only those do.
   */
  answerRequests(
    answer: ((request: PageRequest) => Promise<PageAnswer | "pass" | undefined>) | null,
    addresses?: readonly string[],
  ): Promise<void>;
  /** Header names are in lower case. Only requests to these hosts pass through the shell. */
  onRequestHeaders(
    hosts: readonly string[],
    change: (url: string, headers: Readonly<Record<string, string>>) => Readonly<Record<string, string>>,
  ): Undo;
  onDownload(handler: (download: Download) => void): Undo;
}

/** Where own pages find pictures, sound and films on the disk, and where pages of documents, which they hold like any stranger's. */
export type ShownFolders = { readonly media: readonly string[]; readonly documents: readonly string[] };

export interface Sessions {
  readonly default: Session;
  named(partition: string): Session;
  /** The one server whose certificate may come from the company's own authority. `null`: none. */
  trustCompany(server: { readonly base: string; readonly caFile: string } | null): void;
  /** Own pages find the files below these folders at "/_local" and their path. Asked at each request: they change with the account. */
  showFiles(folders: () => ShownFolders): void;
  /**
   * Own pages reach these origins at "/~/<host>/…" with the default session's cookies. Those of `readSignIn` go along, by name; they stay
   * in the shell.
   */
  forwardTo(origins: readonly string[], readSignIn?: () => Readonly<Record<string, string>>): void;
}

// ---- dialogs, system, clipboard

export type FileFilter = { readonly name: string; readonly extensions: readonly string[] };

export type OpenDialogOptions = {
  /** What the choice is for. */
  readonly title: string;
  readonly files: boolean;
  readonly folders: boolean;
  readonly multiple: boolean;
  readonly createFolders?: boolean;
  readonly buttonLabel?: string;
  readonly filters?: readonly FileFilter[];
};

export type MessageBoxOptions = {
  readonly type?: "none" | "info" | "error" | "warning" | "question";
  readonly title?: string;
  readonly icon?: string;
  readonly buttons?: readonly string[];
  readonly defaultId?: number;
  readonly message: string;
  readonly detail?: string;
  /** What `detail` names. */
  readonly values?: TextValues;
};

export interface Dialogs {
  /** `undefined` when the dialog could not be shown; an empty list when the user chose nothing. */
  open(owner: AppWindow | null, options: OpenDialogOptions): Promise<readonly string[] | undefined>;
  /** The index of the chosen button. */
  messageBox(owner: AppWindow | null, options: MessageBoxOptions): Promise<number>;
  errorBox(title: string, text: string): void;
}

/** Plain texts. A newer one takes the place of the older one with the same tag. */
export type Notification = { readonly title: string; readonly body: string; readonly tag: string };

export interface SystemShell {
  openExternal(url: string): Promise<void>;
  /**
   * The same for an address that holds a secret, also one that doesn't look it: no other account of the machine gets to see it.
   * A browser that can't come by for it gets `otherwise`, which all may see.
   */
  openUnseen(url: string, otherwise: string): Promise<void>;
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  /** Names of the programs that open files of that type, the preferred one first. */
  fileTypePrograms(extension: string): Promise<readonly string[]>;
  /** The SVG or PNG file that shows such a file; nothing when the system has none. */
  fileIcon(path: string): Promise<string | undefined>;
  freeDiskBytes(path: string): Promise<number>;
  /** Answers when it has gone: whether it was clicked. */
  notify(notification: Notification): Promise<boolean>;
}

export type ClipboardContent = {
  readonly text?: string;
  readonly html?: string;
  readonly rtf?: string;
  readonly bookmark?: { readonly title: string; readonly url: string };
  readonly image?: Uint8Array;
  readonly files?: readonly string[];
  readonly formats?: Readonly<Record<string, Uint8Array>>;
};

/** What is on a clipboard. All of it fails when that can't be read, which is no empty one. */
export interface ClipboardReader {
  readText(): string;
  readHtml(): string;
  readRtf(): string;
  readBookmark(): { readonly title: string; readonly url: string };
  /** A PNG as a data address, or "". */
  readImage(): string;
  readFiles(): readonly string[];
  has(format: string): boolean;
  readFormat(format: string): Uint8Array;
}

export interface Clipboard extends ClipboardReader {
  /** All of it at this moment, of the named formats those given. Other programs may take their time: nobody is held up. */
  snapshot(formats?: readonly string[]): Promise<ClipboardReader>;
  /** Puts all given kinds on at the same time; whatever was there before is gone. */
  write(content: ClipboardContent): Promise<void>;
  /** The same for a while: what it answers brings back what was there before, unless something newer has come. */
  lend(content: ClipboardContent): Promise<() => Promise<void>>;
}

// ---- menus, trays, keys, drag

export type MenuItem = {
  readonly label?: string;
  readonly id?: string;
  readonly accelerator?: string;
  visible?: boolean;
  readonly type?: "separator" | "checkbox";
  checked?: boolean;
  readonly role?: string;
  readonly submenu?: readonly MenuItem[];
  readonly click?: (item: MenuItem) => void;
};

export interface Menus {
  setApplicationMenu(menu: readonly MenuItem[] | null): void;
  applicationMenu(): readonly MenuItem[] | null;
}

export interface Tray {
  setIcon(icon: string): void;
  setContextMenu(menu: readonly MenuItem[]): void;
  on(name: "click" | "rightClick", handler: () => void): Undo;
  destroy(): void;
}

export interface Trays {
  /** An SVG or PNG file; without it the program's own. */
  create(icon?: string): Tray;
}

export interface Hotkeys {
  register(accelerator: string, handler: () => void): boolean;
  unregisterAll(): void;
}

export type DraggedFile = {
  readonly file: string;
  /** An SVG or PNG file, which the pointer takes along; without it the program's own. */
  readonly icon?: string | undefined;
  /** What pages read from the drag, by names in lower case. */
  readonly data?: Readonly<Record<string, string>>;
};

export interface Drag {
  /** False where nothing can start a drag on behalf of a page: the page then keeps its own. */
  readonly native: boolean;
  /** Ends when the file has been let go of, and taken by whoever wanted it. */
  start(window: AppWindow, options: DraggedFile): Promise<void>;
}

// ---- screens, power, updates

export interface Screens {
  primary(): { readonly size: { readonly width: number; readonly height: number }; readonly workArea: Rect };
}

export interface Power {
  on(name: "suspend" | "resume" | "lock" | "unlock", handler: () => void): Undo;
}

export type UpdaterEvents = {
  error: (error: Error) => void;
  "checking-for-update": () => void;
  "update-available": (info: object) => void;
  "update-not-available": (info: object) => void;
  "download-progress": (progress: { readonly percent: number; readonly total: number; readonly transferred: number }) => void;
  "update-downloaded": (info: object) => void;
};

export interface Updater {
  setFeed(address: string): void;
  /** Downloads too. */
  check(): Promise<void>;
  installAndQuit(): void;
  on<E extends keyof UpdaterEvents>(name: E, handler: UpdaterEvents[E]): Undo;
}

export interface CrashReporter {
  start(options: {
    readonly product: string;
    readonly company: string;
    readonly submitUrl: string;
    readonly upload: boolean;
    readonly extra: Readonly<Record<string, string>>;
    /** Texts that must not leave inside a memory image, asked for at each crash. */
    readonly secrets: () => readonly string[];
  }): void;
}

/** Windows' own services; on other systems a stand-in that keeps its values in the profile. */
export interface WindowsApi {
  addRegAttribute(key: string, name: string, value: string): Promise<void>;
  readRegAttribute(key: string, name: string): Promise<string>;
  readRegAttributeFromHKLM(key: string, name: string): Promise<string>;
  removeRegAttribute(key: string, name: string): Promise<void>;
  readFileListFromClipBoard(): readonly string[];
  copyFileListToClipBoard(paths: readonly string[]): Promise<boolean>;
  /** Puts the text on under the named format as well, when there is one. */
  copyFileListToClipBoardMultiType(paths: readonly string[], text?: string, format?: string): Promise<boolean>;
  getFileTypeOpenList(extension: string): Promise<readonly string[]>;
  deleteAllShotcutInDesktop(face: number): Promise<void>;
  /** `program` would do it with higher rights on Windows. */
  deleteFileHighLevel(program: string, path: string): Promise<void>;
}
