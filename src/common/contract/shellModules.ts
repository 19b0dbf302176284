import type { WindowMessage } from "@/common/constants/windowMessages";
import type { PublicUser } from "@/common/contract/account";
import type { DocCookieKind, DocCookies, DocumentWindowOptions, WantedDocument } from "@/common/contract/documentWindows";
import type { HalyxVidReply, MessageBox } from "@/common/contract/mainService";
import type { WindowRef } from "@/common/contract/pageBridge";

export type Language = "zh-CN" | "zh-TW" | "en";

/** Place and size of a window on the screen, in pixels; what is missing is chosen by the desktop. */
export type WindowBounds = {
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  /** The others are where it returns to. */
  readonly isMaximized?: boolean;
};

/** How a window is opened. What else stands in it is for its page, which reads it from the global "<page file>option". */
export type PageWindowOptions = {
  readonly width?: number;
  readonly height?: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly resizable?: boolean;
  readonly minimizable?: boolean;
  readonly maximizable?: boolean;
  readonly frame?: boolean;
  readonly show?: boolean;
  readonly [forPage: string]: unknown;
};

/** Origins of the page that shows the code to scan, and of the drive server that the page then leads to. */
export type CodePlace = { readonly code: string; readonly drive: string };

/** An earlier version of a file. */
/** One version: `fileId` names its content, as pages call the `store_id`. */
export type HistoryFile = { readonly id: string; readonly name: string; readonly fileId: string };

export type FileFilter = { readonly name: string; readonly extensions: readonly string[] };

/** What is on the clipboard; what there is none of is empty. */
export type CopiedContent = {
  readonly text: string;
  readonly html: string;
  /** A PNG as a data address. */
  readonly image: string;
  /** Also marks in place of paths. */
  readonly files: readonly string[];
  /** Of files and documents of the drive, as Halyx reads it. */
  readonly card: string;
  /** It was copied in a chat of Halyx. */
  readonly isOfHalyx: boolean;
};

type OpenWindow = Promise<WindowRef | undefined>;

/** Where a window comes to the front. Without one it stays where it is. */
export type WindowPlace = {
  readonly position?: { readonly x?: number; readonly y?: number };
  readonly needShowInCenter?: boolean;
};

/** What every build offers. */
type OwnModules = {
  /** The drive's windows. */
  readonly windowManager: {
    /** Opens the page, or raises the window that shows it already. Answers nothing for a page that this build lacks. */
    readonly getOrOpenWindow: (request: PageWindowOptions & { readonly url: string }) => OpenWindow;
    readonly openWindow: (url: string, options?: PageWindowOptions) => OpenWindow;
    /** An outside page in a window of ours. */
    readonly getOrOpenInnerBrowser: (request: PageWindowOptions & { readonly url: string }) => OpenWindow;
    /** Opens the main window, or raises it. */
    readonly getOrOpenMainWindow: (focus?: boolean) => OpenWindow;
    /** With true it is opened or raised first. */
    readonly getMainWindow: (open?: boolean) => OpenWindow;
    readonly getInstanceMainWindow: () => OpenWindow;
    readonly getMainWindowBounds: () => Promise<WindowBounds>;
    /** The address of a page of ours. It never carries the session: addresses stay in the browser's history. */
    readonly getNavigateUrl: (page: string, options?: { readonly needSidParam?: boolean }) => Promise<string>;
    /** Those of the last run come from `getMainWindowBounds`. */
    readonly openMainWindow: (bounds?: WindowBounds) => Promise<void>;
    readonly openProxyWindow: () => Promise<void>;
    readonly openUnpackWindow: () => Promise<void>;
    readonly closeUnpackAndOpenMainWindow: () => Promise<void>;
    readonly closeWindow: () => Promise<void>;
    /** While the calling page has something to finish: closing its window only hides it until then. */
    readonly holdOwnWindow: (isHeld: boolean) => Promise<void>;
    readonly minWindow: () => Promise<void>;
    /** The chosen folder as the only entry; empty when the member has changed his mind. */
    readonly showSaveDialog: () => Promise<readonly string[]>;
    readonly openExternalBrowser: (url: string) => Promise<void>;
    /** The same for an address with a token or code. The program has to go on for a moment. */
    readonly openUnseen: (url: string, otherwise: string) => Promise<void>;
    /** After a change of the proxy setting. */
    readonly updateSessionProxy: () => Promise<void>;
  };
  /** The windows of online documents, and the one that lists them. */
  readonly LettrioWindowController: {
    /** The JSON text of what the member has chosen, over a window of this face. */
    readonly showOpenDialog: (
      kind: "file" | "directory" | "all",
      multiple: boolean,
      withSize: boolean,
      filters: readonly FileFilter[],
    ) => Promise<string>;
    readonly openWindow: (url: string, options?: PageWindowOptions) => OpenWindow;
    readonly getOrOpenWindow: (request: PageWindowOptions & { readonly url: string }) => OpenWindow;
    readonly openLettrioTmlStore: (options: { readonly query?: Readonly<Record<string, unknown>> }) => Promise<void>;
    /** Of the document window that asks; nothing in any other. */
    readonly getDocWindowId: () => Promise<number | undefined>;
    readonly closeDocWindow: (documentId: string) => Promise<void>;
    readonly foucsDocWindow: (documentId: string) => Promise<void>;
    /** Of this face's window with the focus, by which Halyx finds it; "" without one. */
    readonly getFocusWindowHandle: () => Promise<string>;
    readonly getFocusWindowPosition: () => Promise<WindowBounds>;
    /** An address of the documents service. One window for each document: a second request raises it. */
    readonly openLettrioWindow: (url: string, options?: DocumentWindowOptions) => OpenWindow;
    readonly openMainWindow: () => Promise<void>;
    readonly getOrOpenMainWindow: () => OpenWindow;
    readonly getInstanceMainWindow: () => OpenWindow;
    readonly hideMainWindow: () => Promise<void>;
    readonly insureMainWinowMoveTop: (place?: WindowPlace) => Promise<void>;
    /** With `isPreRender` it stays hidden until it is asked for. */
    readonly openMainFormWindow: (isPreRender?: boolean, query?: Readonly<Record<string, unknown>>) => Promise<void>;
    /** Signs document windows in. Nothing after a failure. */
    readonly setDocCookies: (kind?: DocCookieKind) => Promise<DocCookies | undefined>;
    /** The document stands: tells how long that took. */
    readonly reportLettrioInitTime: (documentId: string) => Promise<void>;
    readonly destroyAndReInitCacheLettrioFrameworkWindowByType: (kind: "WORD" | "EXCEL") => Promise<void>;
  };
  /** The window of the boards, and those of their task lists. */
  readonly ChalkraWindowController: {
    readonly openMainWindow: () => Promise<void>;
    readonly insureMainWinowMoveTop: (place?: WindowPlace) => Promise<void>;
    /** "<board>_<list>" */
    readonly openTasklistWindow: (id: string) => Promise<void>;
  };
  readonly LettrioSchemaProtocolController: {
    /** Opens the document's window, or raises it. */
    readonly openlettrio: (document: WantedDocument, options?: { readonly from?: string }) => OpenWindow;
  };
  readonly LoginWindowController: {
    readonly openLoginWindow: (options?: { readonly from?: string }) => Promise<string | undefined>;
    readonly closeLoginWindow: () => Promise<void>;
    readonly goBackToLoginScanPage: () => Promise<void>;
    /** In place of the page that waits for Halyx. */
    readonly openScanPage: () => Promise<void>;
    /** A code is about to be shown: what an earlier one has left is forgotten. */
    readonly beginScan: () => Promise<CodePlace>;
    /** Ends the sign-in of that member: the main window takes the place of this one. */
    readonly goToMainWindow: (corpId: string, vid: string) => Promise<void>;
    readonly updateSessionProxy: () => Promise<void>;
  };
  readonly CommonWindowController: {
    /** Acts on the focused window of whichever face. */
    readonly invoke: (operation: "closeWindow" | "minWindow" | "maxWindow") => Promise<void>;
  };
  readonly appConnectionManager: {
    readonly halyx_getVid: (options?: { readonly isNotNeedCode?: boolean; readonly timeout?: number }) => Promise<HalyxVidReply>;
    readonly halyx_getHalyxLangConfig: () => Promise<Language>;
    readonly halyx_encryptKeyWithToken: (text: string) => Promise<string>;
    readonly halyx_decryptKeyWithToken: (text: string) => Promise<string>;
    /** Hears a message of Halyx, or no longer. The same handler ends what it began. */
    readonly appIpcMessage: (mode: "on" | "off", name: string, handler: (record: object) => void) => Promise<void>;
    readonly nimbra_winTest: (name: string, fields: object) => Promise<unknown>;
  };
  readonly loginAccount: {
    readonly corpId: string;
    readonly vid: string;
    readonly vlSid: string;
    /** Opens the local service's event stream. */
    readonly vlSkey: string;
    /** Nothing until the local service has told who is signed in. */
    readonly user: PublicUser | undefined;
    /** The member's drive folder, likewise. */
    readonly rootDirectory: string | undefined;
    readonly isHalyxAppOnline: boolean;
    readonly openHalyxApp: () => Promise<void>;
    readonly getLoginDevice: () => Promise<{ readonly platform: string; readonly hostname: string }>;
    readonly getOldCookie: (query: { readonly name: string }) => Promise<string>;
    /** Leads a developer's requests to the test server of that name; "clearTollan" ends it. */
    readonly setTollaan: (name: string, tag: string) => Promise<void>;
    /** The sign-in page has finished. */
    readonly emit: (event: "loginIn") => Promise<void>;
  };
  readonly settingController: {
    readonly getLanguage: () => Promise<Language>;
    /** What the member has set; `getLanguage` names the one that follows from it. */
    readonly getChosenLanguage: () => Promise<Language | "systemLanguage">;
    readonly setLanguage: (language: Language | "systemLanguage") => Promise<void>;
    readonly getAutoLogin: () => Promise<boolean>;
    readonly setAutoLogin: (isOn: boolean) => Promise<void>;
  };
  readonly CommonController: {
    readonly getPath: (name: "userData" | "temp" | "exe" | "documents" | "downloads" | "desktop") => Promise<string>;
    readonly setCookie: (
      cookies: Readonly<Record<string, string>>,
      options?: { readonly url?: string; readonly domain?: string },
    ) => Promise<void>;
  };
  readonly mainService: {
    /** With the system's program for it; what could run is shown in its folder. */
    readonly openFileInSystem: (path: string) => Promise<void>;
    /** Shows it without opening it; only on a Mac. */
    readonly quickLookWithLocalPath: (path: string) => Promise<void>;
    readonly openSchemeUrl: (url: string) => Promise<void>;
    readonly readFileListFromClipBoard: () => Promise<readonly string[]>;
    readonly getLocale: () => Promise<string>;
    /** A request to Halyx by its path, such as "halyx/selectContactsForNimbra". */
    readonly appIpcRequest: (
      path: string,
      fields: Readonly<Record<string, unknown>>,
      options?: { readonly timeout?: number },
    ) => Promise<object>;
    /** Every window hears it, the own one too. */
    readonly broadcast: (...message: WindowMessage) => Promise<void>;
    readonly checkUpdateMenu: () => Promise<void>;
    readonly closeDocker: () => Promise<void>;
    readonly relaunchApp: () => Promise<void>;
  };
  readonly HistoryFileDownloader: {
    readonly downloadHistoryFile: (file: HistoryFile, source?: "fileList" | "preview") => Promise<void>;
  };
  readonly PreviewImageDownloader: {
    /** Answers where it lies once it is whole; "" when it can't be had, or when another one was asked for meanwhile. */
    readonly downloadImage: (file: HistoryFile, source?: "preview") => Promise<string>;
    /** Behind `Logic.serverBase` it shows the plain content, for an hour. */
    readonly getContentAddress: (file: HistoryFile) => Promise<string>;
  };
  readonly ThirdPartyAppChecker: {
    readonly isHalyxInstalled: () => Promise<boolean>;
    readonly getHalyxVersion: () => Promise<string>;
    readonly checkLettrioInstalled: (refresh?: boolean) => Promise<string | false>;
  };
  readonly LaunchProcessWatcher: {
    /** 1 once the main page has loaded. */
    readonly setLaunchResult: (result: 0 | 1) => Promise<void>;
  };
  readonly DBFatalErrorHelper: {
    /** The accounts' stores give way to new ones at the next start. */
    readonly removeDBFile: () => Promise<void>;
    readonly quitApp: () => Promise<void>;
  };
  readonly windowsPlatformApi: {
    readonly readRegAttribute: (key: string, name: string) => Promise<string>;
    readonly getFileTypeOpenList: (extension: string) => Promise<readonly string[]>;
    readonly readFileListFromClipBoard: () => Promise<readonly string[]>;
    readonly copyFileListToClipBoard: (paths: readonly string[]) => Promise<boolean>;
    /** Puts the text on under the named format as well. */
    readonly copyFileListToClipBoardMultiType: (paths: readonly string[], text?: string, format?: string) => Promise<boolean>;
  };
  readonly clipboard: {
    readonly writeText: (text: string) => Promise<void>;
    readonly writeFormat: (text: string, format: string) => Promise<void>;
    /** Blocks the page, like the next one. */
    readonly readText: () => string;
    readonly readHtml: () => string;
    /** All that a paste may need, at once. */
    readonly read: () => Promise<CopiedContent>;
    /** Tells whether something else has been copied since. */
    readonly digest: () => Promise<string>;
    /** All of it at the same time. The picture is a PNG as a data address. */
    readonly write: (content: Partial<Pick<CopiedContent, "text" | "html" | "image">>) => Promise<void>;
    /** Into the page that asks, as the keys do it. */
    readonly paste: () => Promise<void>;
  };
  readonly systemShell: {
    readonly showInFolder: (path: string) => Promise<void>;
    /** Beside all windows, in plain text. Answers when it has gone: whether it was clicked. A newer one replaces that of its `tag`. */
    readonly notify: (notification: Readonly<Record<"title" | "body" | "tag", string>>) => Promise<boolean>;
  };
  /** Boxes of the system's own look, in front of the focused window. */
  readonly nativeDialog: {
    /** The index of the chosen button. */
    readonly showMessageBox: (box: MessageBox) => Promise<number>;
    readonly showErrorBox: (title: string, text: string) => Promise<void>;
  };
};

/**
 * The shell's controllers as own pages see them under the global `mainProcessModule`: functions answer promises, fields are
 * mirrored values that can be read at once and are fresh before any message about their change.
 */
export type ShellModules = OwnModules;

type Kind<Member> = Member extends (...args: never) => infer Answer
  ? Answer extends Promise<unknown>
    ? "call" | "missing"
    : "sync"
  : "value";

/**
 * How each member reaches a page; also the whole list of what pages may call. "missing" is what the shell does not do yet: such
 * a call fails. Whoever builds it changes the word, and the compiler then asks for the function.
 */
export const shellModuleKinds = {
  windowManager: {
    getOrOpenWindow: "call",
    openWindow: "call",
    getOrOpenInnerBrowser: "call",
    getOrOpenMainWindow: "call",
    getMainWindow: "call",
    getInstanceMainWindow: "call",
    getMainWindowBounds: "call",
    getNavigateUrl: "call",
    openMainWindow: "call",
    openProxyWindow: "call",
    openUnpackWindow: "call",
    closeUnpackAndOpenMainWindow: "call",
    closeWindow: "call",
    holdOwnWindow: "call",
    minWindow: "call",
    showSaveDialog: "call",
    openExternalBrowser: "call",
    openUnseen: "call",
    updateSessionProxy: "call",
  },
  LettrioWindowController: {
    showOpenDialog: "call",
    openWindow: "call",
    getOrOpenWindow: "call",
    openLettrioTmlStore: "call",
    getDocWindowId: "call",
    closeDocWindow: "call",
    foucsDocWindow: "call",
    getFocusWindowHandle: "call",
    getFocusWindowPosition: "call",
    openLettrioWindow: "call",
    openMainWindow: "call",
    getOrOpenMainWindow: "call",
    getInstanceMainWindow: "call",
    hideMainWindow: "call",
    insureMainWinowMoveTop: "call",
    openMainFormWindow: "call",
    setDocCookies: "call",
    reportLettrioInitTime: "call",
    destroyAndReInitCacheLettrioFrameworkWindowByType: "call",
  },
  ChalkraWindowController: { openMainWindow: "call", insureMainWinowMoveTop: "call", openTasklistWindow: "call" },
  LettrioSchemaProtocolController: { openlettrio: "call" },
  LoginWindowController: {
    openLoginWindow: "call",
    closeLoginWindow: "call",
    goBackToLoginScanPage: "call",
    openScanPage: "call",
    beginScan: "call",
    goToMainWindow: "call",
    updateSessionProxy: "call",
  },
  CommonWindowController: { invoke: "call" },
  appConnectionManager: {
    halyx_getVid: "call",
    halyx_getHalyxLangConfig: "call",
    halyx_encryptKeyWithToken: "call",
    halyx_decryptKeyWithToken: "call",
    appIpcMessage: "call",
    nimbra_winTest: "call",
  },
  loginAccount: {
    corpId: "value",
    vid: "value",
    vlSid: "value",
    vlSkey: "value",
    user: "value",
    rootDirectory: "value",
    isHalyxAppOnline: "value",
    openHalyxApp: "call",
    getLoginDevice: "call",
    getOldCookie: "call",
    setTollaan: "call",
    emit: "call",
  },
  settingController: {
    getLanguage: "call",
    getChosenLanguage: "call",
    setLanguage: "call",
    getAutoLogin: "call",
    setAutoLogin: "call",
  },
  CommonController: { getPath: "call", setCookie: "call" },
  mainService: {
    openFileInSystem: "call",
    quickLookWithLocalPath: "call",
    openSchemeUrl: "call",
    readFileListFromClipBoard: "call",
    getLocale: "call",
    appIpcRequest: "call",
    broadcast: "call",
    checkUpdateMenu: "call",
    closeDocker: "call",
    relaunchApp: "call",
  },
  HistoryFileDownloader: { downloadHistoryFile: "call" },
  PreviewImageDownloader: { downloadImage: "call", getContentAddress: "call" },
  ThirdPartyAppChecker: { isHalyxInstalled: "call", getHalyxVersion: "call", checkLettrioInstalled: "call" },
  LaunchProcessWatcher: { setLaunchResult: "call" },
  DBFatalErrorHelper: { removeDBFile: "call", quitApp: "call" },
  windowsPlatformApi: {
    readRegAttribute: "call",
    getFileTypeOpenList: "call",
    readFileListFromClipBoard: "call",
    copyFileListToClipBoard: "call",
    copyFileListToClipBoardMultiType: "call",
  },
  clipboard: {
    writeText: "call",
    writeFormat: "call",
    readText: "sync",
    readHtml: "sync",
    read: "call",
    digest: "call",
    write: "call",
    paste: "call",
  },
  systemShell: { showInFolder: "call", notify: "call" },
  nativeDialog: { showMessageBox: "call", showErrorBox: "call" },
} as const satisfies {
  readonly [Key in keyof OwnModules]: { readonly [Member in keyof OwnModules[Key]]: Kind<OwnModules[Key][Member]> };
};

/** Where the local service listens. The spelling of the last two is the one that its callers look up. */
export type ServiceConfig = {
  readonly NODE_SVR_PORT: number;
  readonly NODE_GRPC_MIN_PROT: number;
  readonly NODE_GRPC_MAX_PROT: number;
};

/** What `getGlobal(name)` gives in an own page. */
export type ShellGlobals = {
  readonly mainProcessModule: ShellModules;
  /** The loopback token, at once. */
  readonly httpIpcToken: number;
  /** Where failures of pages are reported, and of how many, 1 for all. */
  readonly pageFaults: { readonly address: string; readonly share: number };
  /** The JSON text of the shared state, at once: for the store's first moment in a page. */
  readonly getStatesyncStore: () => string;
  readonly BaseController: {
    readonly getConfig: () => Promise<ServiceConfig>;
    /** Waits until the local service answers. */
    readonly getNodeServerState: () => Promise<void>;
  };
  /** Whether a sign-in page was shown in this run. */
  readonly launchAfterLoginPage: boolean;
  /** When the main window was first on the screen, in milliseconds since the epoch; 0 before. */
  readonly mainWindowShownTime: number;
  /** As Halyx has told it; "" while unknown. */
  readonly halyxLanguage: Language | "";
  /** Where pages reach the drive server: "/~/" and its host. "" before a member is signed in. */
  readonly serverBase: string;
  /** What the system's variables name, without passwords; "" for none. */
  readonly systemProxies: { readonly http: string; readonly https: string };
  /** What the window of that page file was opened with. */
  readonly [option: `${string}option`]: PageWindowOptions | undefined;
};
