import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import type { WebView, WebViewEvents, WebViewOptions } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import type { Target } from "@/desktop/chromium/devTools";
import { ActRight, onUserAct } from "@/desktop/chromium/userActs";
import type { KeyPress } from "@/desktop/system/accelerators";
import type { Cookie, Cookies } from "@/desktop/types";

/** Keeps the shown page from replacing ours. */
const sandbox = "allow-scripts allow-same-origin allow-forms allow-downloads";
const dialogs = "allow-modals";

/** What the shown pages of a view may say: all of it passes through the shell. Documents keep theirs here for work offline. */
const mostSaid = { signs: 64_000_000, messages: 10_000 };
const saidWithinMs = 10_000;

/** The outside pages in frames of one of our own. */
export class WebViews {
  private readonly views = new Map<string, ChromiumWebView>();

  constructor(
    private readonly holder: Promise<{ readonly target: Target }>,
    private readonly sessionCookies: Cookies,
    /** Menus and hotkeys of the program act on keys that are pressed in a view, too. */
    private readonly press: (keys: KeyPress) => void,
  ) {}

  named(frameName: string): ChromiumWebView {
    const view = this.views.get(frameName) ?? new ChromiumWebView(frameName, this.holder, this.sessionCookies, this.press);
    this.views.set(frameName, view);
    return view;
  }

  /** Frames that no view has loaded a page into are the own page's affair. */
  inFrame(frameId: string): ChromiumWebView | undefined {
    return [...this.views.values()].find((view) => view.frameId === frameId);
  }
}

/** To the browser the frame is a target from its first outside page on. */
export class ChromiumWebView implements WebView {
  /** The same from page to page. */
  frameId: string | undefined;
  private readonly events = new Events<WebViewEvents>();
  private frame: Target | undefined;
  private options: WebViewOptions = {};
  private startScriptId: Promise<string> | undefined;
  private hasFailed = false;
  private said = { sinceMs: -Infinity, signs: 0, messages: 0 };
  private readonly right = new ActRight();

  constructor(
    private readonly frameName: string,
    private readonly holder: Promise<{ readonly target: Target }>,
    private readonly sessionCookies: Cookies,
    private readonly press: (keys: KeyPress) => void,
  ) {}

  on<E extends keyof WebViewEvents>(name: E, handler: WebViewEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  async load(url: string, options: WebViewOptions = {}): Promise<void> {
    const { target: page } = await this.holder;
    this.options = { ...this.options, ...options };
    if (this.frame?.isCrashed()) await this.renewFrame(page);
    // The frame's first request goes out in the name of the page that holds it.
    await Promise.all([
      ...this.nameBrowser(page),
      ...(this.frame ? this.nameBrowser(this.frame) : []),
      ...this.placeStartScript(),
    ]);
    const { result: element } = await page.send("Runtime.evaluate", { expression: this.element });
    if (element.objectId === undefined) throw new Error(`the page has no frame "${this.frameName}"`);
    const { objectId } = element;
    this.frameId = (await page.send("DOM.describeNode", { objectId })).node.frameId;
    await page.send("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: `function (sandbox, src) {
        return new Promise((resolve) => Object.assign(this, { sandbox, onload: () => resolve(), src }));
      }`,
      arguments: [{ value: this.options.mayPrint ? `${sandbox} ${dialogs}` : sandbox }, { value: url }],
      awaitPromise: true,
    });
  }

  /** The page's element that holds the frame, as its scripts find it. */
  private get element(): string {
    return `[...document.querySelectorAll("iframe")].find(({ name }) => name === ${JSON.stringify(this.frameName)})`;
  }

  /** The same element holds a new frame. Whoever shows a crashed one anew twice ends the whole browser. */
  private async renewFrame(page: Target): Promise<void> {
    await page.run(`(() => {
      const element = ${this.element};
      const { parentNode, nextSibling } = element;
      element.remove();
      element.removeAttribute("src");
      parentNode.insertBefore(element, nextSibling);
    })()`);
    this.frame = undefined;
  }

  async reload(): Promise<void> {
    await this.run("location.reload()");
  }

  async run<T>(code: string): Promise<T> {
    if (!this.frame) throw new Error("the web view shows nothing");
    return this.frame.run(code);
  }

  async insertCss(css: string): Promise<void> {
    const style = `Object.assign(document.createElement("style"), { textContent: ${JSON.stringify(css)} })`;
    await this.run(`void document.head.append(${style})`);
  }

  async send(message: unknown): Promise<void> {
    await this.run(`void window.dispatchEvent(new MessageEvent("message", { data: ${JSON.stringify(message)} }))`);
  }

  cookies(url: string): Promise<readonly Cookie[]> {
    return this.sessionCookies.get({ url });
  }

  async takeAct(): Promise<boolean> {
    return this.right.take();
  }

  /** The frame shows its first outside page. Answers what it needs before it runs. */
  follow(frame: Target): Array<Promise<unknown>> {
    this.frame = frame;
    this.startScriptId = undefined;
    frame.onDetached(() => {
      if (this.frame === frame) this.frame = undefined;
    });
    const isShown = (id: string): boolean => id === frame.info.targetId; // the shown page may hold frames as well
    frame.on("Page.frameStartedLoading", ({ frameId }) => {
      if (isShown(frameId)) this.events.emit("startLoading");
    });
    frame.on("Page.frameNavigated", (event) => {
      if (isShown(event.frame.id)) this.navigated(event.frame);
    });
    frame.on("Page.domContentEventFired", () => {
      if (!this.hasFailed) this.events.emit("domReady");
    });
    frame.on("Page.loadEventFired", () => {
      if (!this.hasFailed) this.events.emit("finishLoad");
    });
    frame.on("Runtime.consoleAPICalled", ({ args }) => {
      const line = args.map(({ value, description }) => String(value ?? description)).join(" ");
      if (this.maySay(line, frame)) this.events.emit("console", line);
    });
    this.right.follow(frame);
    onUserAct(frame, ({ keys }) => keys && this.press(keys));
    /** Who may speak: the scripts of the view's own document. */
    const origins = new Map<number, string>();
    frame.on("Runtime.executionContextCreated", ({ context }) => {
      const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
      if (isDefault && isShown(frameId)) origins.set(context.id, context.origin);
    });
    frame.on("Runtime.executionContextDestroyed", ({ executionContextId }) => origins.delete(executionContextId));
    frame.on("Runtime.executionContextsCleared", () => origins.clear());
    frame.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const origin = origins.get(executionContextId);
      if (name === "toView" && origin !== undefined && this.maySay(payload, frame)) this.receive(payload, origin);
    });
    frame.on("Inspector.targetCrashed", () => this.events.emit("crashed"));
    this.events.emit("startLoading");
    return [
      frame.send("Page.enable"),
      frame.send("Runtime.enable"),
      frame.send("Runtime.addBinding", { name: "toView" }),
      ...this.nameBrowser(frame),
    ];
  }

  /** In place of that of an earlier load. */
  placeStartScript(): Array<Promise<unknown>> {
    const { frame } = this;
    const { source, below } = this.options.startScript ?? {};
    const last = this.startScriptId;
    this.startScriptId = undefined;
    if (!frame) return [];
    const removal = last?.then((identifier) => frame.send("Page.removeScriptToEvaluateOnNewDocument", { identifier }));
    if (source === undefined) return removal ? [removal] : [];
    const isWanted = `parent === top && location.href.startsWith(${JSON.stringify(below)})`;
    const script = `if (${isWanted}) (() => {\n${source}\n})();`;
    const placed = frame.send("Page.addScriptToEvaluateOnNewDocument", { source: script });
    this.startScriptId = placed.then(({ identifier }) => identifier);
    this.startScriptId.catch(() => {}); // told by the other one
    return removal ? [removal, placed] : [placed];
  }

  private navigated({ url, urlFragment = "", unreachableUrl }: Protocol.Page.Frame): void {
    this.hasFailed = unreachableUrl !== undefined;
    if (unreachableUrl !== undefined) this.events.emit("failLoad", `can't reach ${unreachableUrl}`, unreachableUrl);
    else this.events.emit("navigated", url + urlFragment);
  }

  /** Whoever says more than that counts as crashed: what nobody has read yet fills the browser's memory. */
  private maySay(text: string, frame: Target): boolean {
    if (this.frame !== frame) return false;
    const now = performance.now();
    if (now - this.said.sinceMs > saidWithinMs) this.said = { sinceMs: now, signs: 0, messages: 0 };
    this.said.signs += text.length;
    this.said.messages++;
    if (this.said.signs <= mostSaid.signs && this.said.messages <= mostSaid.messages) return true;
    this.said.sinceMs = -Infinity; // the next page begins anew
    this.frame = undefined;
    const renewed = this.holder.then(({ target }) => this.renewFrame(target));
    renewed.then(() => this.events.emit("crashed")).catch(() => {}); // its window has closed
    return false;
  }

  private receive(payload: string, origin: string): void {
    let message: { readonly open?: unknown; readonly text?: unknown } | null;
    try {
      message = JSON.parse(payload) as typeof message;
    } catch {
      return; // the page has meddled with its own scripts
    }
    if (typeof message?.open === "string" && this.right.take()) this.events.emit("newWindow", message.open);
    if (typeof message?.text === "string") this.events.emit("hostMessage", message.text, origin);
  }

  private nameBrowser(target: Target): Array<Promise<unknown>> {
    const { userAgent } = this.options;
    return userAgent === undefined ? [] : [target.send("Emulation.setUserAgentOverride", { userAgent })];
  }
}
