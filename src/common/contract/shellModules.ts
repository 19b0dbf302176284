export type Language = "zh-CN" | "zh-TW" | "en";

/**
 * The shell's controllers as own pages see them under the global `mainProcessModule`: functions answer promises, fields are
 * mirrored values that can be read at once and are fresh before any message about their change.
 */
export type ShellModules = {
  readonly LoginWindowController: {
    readonly openLoginWindow: (options?: { readonly from?: string }) => Promise<string | undefined>;
  };
  readonly CommonWindowController: {
    /** Acts on the focused window of whichever face. */
    readonly invoke: (operation: "closeWindow" | "minWindow" | "maxWindow") => Promise<void>;
  };
  readonly appConnectionManager: {
    readonly halyx_getHalyxLangConfig: () => Promise<Language>;
  };
  readonly loginAccount: {
    readonly corpId: string;
    readonly vid: string;
    /** Opens the local service's event stream. */
    readonly vlSkey: string;
    readonly openHalyxApp: () => Promise<void>;
  };
};

/** The shell's own side of an entry: it may answer at once or later. */
export type ShellModule<Key extends keyof ShellModules> = {
  [M in keyof ShellModules[Key]]: ShellModules[Key][M] extends (...args: infer A) => Promise<infer R>
    ? (...args: A) => R | Promise<R>
    : ShellModules[Key][M];
};

type Kind<Member> = Member extends (...args: never[]) => Promise<unknown> ? "call" : "value";

/** How each member reaches a page; also the whole list of what pages may call. */
export const shellModuleKinds: {
  readonly [K in keyof ShellModules]: { readonly [M in keyof ShellModules[K]]: Kind<ShellModules[K][M]> };
} = {
  LoginWindowController: { openLoginWindow: "call" },
  CommonWindowController: { invoke: "call" },
  appConnectionManager: { halyx_getHalyxLangConfig: "call" },
  loginAccount: { corpId: "value", vid: "value", vlSkey: "value", openHalyxApp: "call" },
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
};
