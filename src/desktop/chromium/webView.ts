import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import type { WebView, WebViewEvents } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import type { Target } from "@/desktop/chromium/devTools";
import { WindowRight } from "@/desktop/chromium/userActs";
import type { Cookie, Cookies } from "@/desktop/types";

/** Keeps the shown page from replacing ours. */
const sandbox = "allow-scripts allow-same-origin allow-forms allow-downloads";

/** The outside pages in frames of one of our own. */
export class WebViews {
  private readonly views = new Map<string, ChromiumWebView>();

  constructor(
    private readonly holder: Promise<{ readonly target: Target }>,
    private readonly sessionCookies: Cookies,
  ) {}

  named(frameName: string): ChromiumWebView {
    const view = this.views.get(frameName) ?? new ChromiumWebView(frameName, this.holder, this.sessionCookies);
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
  private userAgent: string | undefined;
  private hasFailed = false;

  constructor(
    private readonly frameName: string,
    private readonly holder: Promise<{ readonly target: Target }>,
    private readonly sessionCookies: Cookies,
  ) {}

  on<E extends keyof WebViewEvents>(name: E, handler: WebViewEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  async load(url: string, { userAgent }: { readonly userAgent?: string } = {}): Promise<void> {
    const { target: page } = await this.holder;
    this.userAgent = userAgent ?? this.userAgent;
    // The frame's first request goes out in the name of the page that holds it.
    await Promise.all([...this.nameBrowser(page), ...(this.frame ? this.nameBrowser(this.frame) : [])]);
    const { result: element } = await page.send("Runtime.evaluate", {
      expression: `[...document.querySelectorAll("iframe")].find(({ name }) => name === ${JSON.stringify(this.frameName)})`,
    });
    if (element.objectId === undefined) throw new Error(`the page has no frame "${this.frameName}"`);
    const { objectId } = element;
    this.frameId = (await page.send("DOM.describeNode", { objectId })).node.frameId;
    await page.send("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: `function (sandbox, src) {
        return new Promise((resolve) => Object.assign(this, { sandbox, onload: () => resolve(), src }));
      }`,
      arguments: [{ value: sandbox }, { value: url }],
      awaitPromise: true,
    });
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

  /** The frame shows its first outside page. Answers what it needs before it runs. */
  follow(frame: Target): Array<Promise<unknown>> {
    this.frame = frame;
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
      this.events.emit("console", args.map(({ value, description }) => String(value ?? description)).join(" "));
    });
    const windowRight = new WindowRight(frame);
    frame.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === "toView") this.receive(payload, windowRight);
    });
    this.events.emit("startLoading");
    return [
      frame.send("Page.enable"),
      frame.send("Runtime.enable"),
      frame.send("Runtime.addBinding", { name: "toView" }),
      ...this.nameBrowser(frame),
    ];
  }

  private navigated({ url, urlFragment = "", unreachableUrl }: Protocol.Page.Frame): void {
    this.hasFailed = unreachableUrl !== undefined;
    if (this.hasFailed) this.events.emit("failLoad", `can't reach ${unreachableUrl}`);
    else this.events.emit("navigated", url + urlFragment);
  }

  private receive(payload: string, right: WindowRight): void {
    let message: { readonly open?: unknown; readonly text?: unknown } | null;
    try {
      message = JSON.parse(payload) as typeof message;
    } catch {
      return; // the page has meddled with its own scripts
    }
    if (typeof message?.open === "string" && right.take()) this.events.emit("newWindow", message.open);
    if (typeof message?.text === "string") this.events.emit("hostMessage", message.text);
  }

  private nameBrowser(target: Target): Array<Promise<unknown>> {
    return this.userAgent === undefined ? [] : [target.send("Emulation.setUserAgentOverride", { userAgent: this.userAgent })];
  }
}
