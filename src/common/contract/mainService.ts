import type { WindowMessage } from "@/common/constants/windowMessages";
import type { PublicUser, SessionFields } from "@/common/contract/account";
import type { PageCommit } from "@/common/store/modules";
import type { TextValues } from "@/common/texts/translator";

/** Where the company's drive server is, as the host app tells it. */
export type AdminServerConfig = {
  readonly nimbra_enable_ssl: boolean;
  readonly nimbra_admin_address: string;
  readonly nimbra_admin_port: number;
  /** The company's own certificate authority; empty when there is none. */
  readonly cacert_path: string;
  /** How members reach it from outside the company and from within; empty when there is no such way. */
  readonly remote_address?: string;
  readonly remote_port?: string | number;
  readonly local_address?: string;
  readonly local_port?: string | number;
};

export type ProxySetting = {
  readonly switch: "on" | "off";
  readonly type: "http" | "socks" | "";
  readonly host: string;
  readonly port: number | string;
  readonly username: string;
  readonly password: string;
};

export type HalyxVidReply = {
  /** 0 success; -2 the drive is not opened for the member's company. */
  readonly ret: number;
  readonly data?: { readonly corpId?: string; readonly vid?: string; readonly code?: string; readonly vcode?: string };
};

export type MessageBox = {
  readonly type?: "none" | "info" | "error" | "warning" | "question";
  readonly title?: string;
  readonly buttons?: readonly string[];
  /** The button that the Enter key presses. */
  readonly defaultId?: number;
  readonly message: string;
  readonly detail?: string;
  /** For the places in `detail` that name something, as "{x}" does: all else is said in the member's language. */
  readonly values?: TextValues;
};

type PreviewConfig = {
  readonly isSupportPreviewFromCGI: boolean;
  readonly isVip: boolean;
  /** A list, though its name says otherwise: the suffixes that a double click previews. */
  readonly supportPreviewTypeMap: readonly string[];
};

export type SessionInUse = {
  /** A phone has signed the member in, past Halyx. */
  readonly isOfCode: boolean;
};

/** What the shell keeps of the session and its settings. */
export type MainSessionCalls = {
  "mainService.getCookie": (query: { name: string }) => string | Promise<string>;
  "mainService.getAllCookie": (query: object) => Promise<Readonly<Record<string, string | number | boolean>>>;
  "mainService.getOldCookie": (query: { onlyTollan: true }) => Promise<ReadonlyArray<{ name: string; value: string }>>;
  "mainService.setCookie": (cookies: Partial<SessionFields> & Readonly<Record<string, unknown>>) => Promise<void>;
  /** Who is signed in, and where his drive folder is, after each change of either. */
  "mainService.updateUser": (user: PublicUser) => void | Promise<void>;
  "mainService.checkIsStandalongLogin": () => Promise<boolean>;
  "mainService.getPreviewConfig": () => PreviewConfig;
  /** Documents keep what they need to open without a network. */
  "mainService.getDocOfflineSwitch": () => boolean;
  "mainService.getAutoLogin": () => Promise<boolean>;
  /** With which the member is at work while the local service starts anew; nothing at a start of the program. */
  "mainService.findSessionInUse": () => SessionInUse | undefined;
  /** Developers' fixed test server is in use, or no longer. */
  "mainService.openDocker": () => void | Promise<void>;
  "mainService.closeDocker": () => void | Promise<void>;
  /** Sets the cookies anew that lead developers' requests to a test server. */
  "mainService.toggleTollan": () => void | Promise<void>;
  /** The proxy setting has changed. */
  "mainService.updateProxy": () => void | Promise<void>;
};

export type MainHalyxCalls = {
  /** A request to Halyx by its path, such as "halyx/getCustomName". */
  "mainService.appIpcRequest": (
    path: string,
    fields: Readonly<Record<string, unknown>>,
    options?: { readonly timeout?: number },
  ) => Promise<object>;
  "mainService.halyx_getVid": (options: { isNotNeedCode?: boolean; timeout?: number }) => Promise<HalyxVidReply>;
  "mainService.halyx_getHalyxAdminServerConfig": (wantsResult?: boolean) => Promise<AdminServerConfig | "" | undefined>;
  "mainService.halyx_getHalyxProxyConfig": (wantsResult?: boolean) => Promise<ProxySetting | "" | undefined>;
  "mainService.halyx_getHalyxLangConfig": () => Promise<string>;
};

export type MainWindowCalls = {
  "mainService.hasInstanceLoginWindow": () => boolean | Promise<boolean>;
  "mainService.openLoginWindow": (options: { from: string }) => void | Promise<void>;
  "mainService.closeAllWindows": () => void | Promise<void>;
  "mainService.afterLoginOutFromNodeServer": (reason: string) => void | Promise<void>;
  /** Kinds without a window of their own are told with the reason, and end the program. */
  "mainService.openFatalErrorWindow": (kind: string, reason?: string) => void | Promise<void>;
  /** The index of the chosen button. No window can be named from afar: the box stands alone. */
  "mainService.showMessageBox": (owner: null, box: MessageBox) => Promise<number>;
  "dialog.showErrorBox": (title: string, text: string) => void;
  /** Menus and trays show something that has changed. */
  "mainService.checkUpdateMenu": () => void;
  /** Changes the state that windows share, or what each of them holds for itself. */
  "mainService.statesyncCommit": (...change: PageCommit) => void | Promise<void>;
  "mainService.broadcast": (...message: WindowMessage) => void | Promise<void>;
};

export type MainSystemCalls = {
  "mainService.getIsAutoRun": () => boolean | Promise<boolean>;
  "mainService.getLocale": () => string;
  "mainService.getTempPath": () => string;
  "mainService.getUserDataPath": () => string;
  /** With the system's program for it; what could run is shown in its folder. */
  "mainService.openFileInSystem": (path: string) => Promise<void>;
  "mainService.showInFolder": (path: string) => Promise<void>;
  /** Shows a file without opening it; only on a Mac. */
  "mainService.quickLookWithLocalPath": (path: string) => void;
  "mainService.openSchemeUrl": (url: string) => Promise<void>;
  "mainService.readFileListFromClipBoard": () => readonly string[];
  /** Of one face of the program: 0 the drive, 1 the documents. */
  "mainService.deleteAllShotcutInDesktop": (face: number) => Promise<void>;
  "mainService.relaunchApp": () => void;
};

/** Shell functions that the local service calls by name over the process channel; pages get some of them, too. */
export type MainServiceCalls = MainSessionCalls & MainHalyxCalls & MainWindowCalls & MainSystemCalls;
