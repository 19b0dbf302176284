/*
 * Stands in for the shell behind a page under test. `createFakeBridge` lays what the test gives
 * over plain defaults and returns a bridge whose outgoing traffic collects in `sent`, in order.
 * Traffic the other way starts with `emit`, which calls the listeners registered by `on`. Modules
 * of the shell are proxies, so a test names only the members whose answers matter to it.
 */
import type { BridgeListener, OwnWindowState, PageBridge, PageFacts } from "@/common/contract/pageBridge";
import { shellModuleKinds, type ShellGlobals, type ShellModules } from "@/common/contract/shellModules";

/**
 * Optional on two levels: a module may be left out, and so may members of a given one. Functions
 * are not taken apart.
 */
type Parts<Whole> = { [K in keyof Whole]?: Whole[K] extends (...args: never[]) => unknown ? Whole[K] : Partial<Whole[K]> };

export type FakeShell = {
  readonly facts?: Partial<PageFacts>;
  readonly ownWindow?: Partial<OwnWindowState>;
  readonly modules?: Parts<ShellModules>;
  readonly globals?: Partial<ShellGlobals>;
  readonly webView?: PageBridge["webView"];
  /** To what pages ask by channel. */
  readonly answers?: Readonly<Record<string, (...args: any[]) => unknown>>;
};

export type FakeBridge = PageBridge & {
  /** Speaks as the shell. */
  readonly emit: (channel: string, ...args: unknown[]) => void;
  /**
   * The same array for the bridge's whole life, so a test may hold it and watch it grow. Module
   * calls appear under "module.member".
   */
  readonly sent: ReadonlyArray<readonly [channel: string, ...args: unknown[]]>;
};

const noWebView: PageBridge["webView"] = () => {
  throw new Error("this test gives no web view");
};

/** A shell for tests of pages. Every call of a module that a test does not give answers nothing and is kept in `sent`. */
export function createFakeBridge({
  facts,
  ownWindow,
  modules = {},
  globals = {},
  webView = noWebView,
  answers = {},
}: FakeShell = {}): FakeBridge {
  const listeners = new Map<string, Set<BridgeListener>>();
  const sent: Array<readonly [string, ...unknown[]]> = [];

  const mainProcessModule = proxy((module) =>
    proxy((member) => {
      const given = (modules as Record<string, Record<string, unknown> | undefined>)[module]?.[member];
      // Plain values are handed out as they are, without a call and without a trace in `sent`.
      if (given !== undefined && typeof given !== "function") return given;
      const kinds = shellModuleKinds as Readonly<Record<string, Readonly<Record<string, string>> | undefined>>;
      // Members of kind "sync" must answer at once, so they get no promise around them. Their
      // calls are not recorded, and one that is not given returns "".
      if (kinds[module]?.[member] === "sync") return given ?? (() => "");
      // All others answer by promise, even if the test gave a plain function, and a throw in it
      // becomes a rejection. The call is recorded before the answer is sought, so failed calls are
      // in `sent` too.
      return async (...args: unknown[]) => {
        sent.push([`${module}.${member}`, ...args]);
        return (given as ((...values: unknown[]) => unknown) | undefined)?.(...args);
      };
    }),
  );
  // `globals` comes last and replaces entries whole: a test that gives `BaseController` must give
  // all the functions it needs of it.
  const published: Record<string, unknown> = {
    mainProcessModule,
    httpIpcToken: 7,
    getStatesyncStore: () => "{}",
    launchAfterLoginPage: false,
    mainWindowShownTime: 0,
    halyxLanguage: "",
    serverBase: "",
    systemProxies: { http: "", https: "" },
    BaseController: {
      getConfig: async () => ({ NODE_SVR_PORT: 1, NODE_GRPC_MIN_PROT: 2, NODE_GRPC_MAX_PROT: 3 }),
      getNodeServerState: async () => {},
    },
    ...globals,
  };

  const off: PageBridge["off"] = (channel, listener) => void listeners.get(channel)?.delete(listener);
  return {
    facts: {
      pageId: 1,
      processId: 1,
      platform: "linux",
      release: "",
      hostName: "",
      hardwareHash: "0123456789abcdef",
      platformBranch: "win",
      locale: "zh-CN",
      appName: "Nimbra",
      version: "3.0.0",
      versionCode: "",
      isDragNative: false,
      paths: {},
      ...facts,
    },
    ownWindow: { isMaximized: false, isFullScreen: false, isVisible: true, isFocused: true, ...ownWindow },
    on(channel, listener) {
      // A set for each channel: the same listener added twice is called once, and one removal is
      // enough.
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
      return () => off(channel, listener);
    },
    off,
    send: (channel, ...args) => void sent.push([channel, ...args]),
    invoke: async (channel, ...args) => {
      // Recorded even if `answers` has nothing for the channel; the result is then `undefined`.
      sent.push([channel, ...args]);
      return answers[channel]?.(...args);
    },
    sendSync: (channel, ...args) => void sent.push([channel, ...args]),
    getGlobal: (name) => published[name],
    windowById: () => undefined,
    webView,
    filePaths: async () => [],
    // Listeners get an empty object in place of the event, then the arguments.
    emit: (channel, ...args) => listeners.get(channel)?.forEach((listener) => listener({}, ...(args as never[]))),
    sent,
  };
}

/**
 * "then" must read as `undefined`: otherwise `await` would take the proxy for a promise, call its
 * `then` and wait forever.
 */
const proxy = (read: (name: string) => unknown): object =>
  new Proxy({}, { get: (_target, name) => (typeof name === "string" && name !== "then" ? read(name) : undefined) });
