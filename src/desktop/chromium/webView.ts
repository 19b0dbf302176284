import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { Target } from "@/desktop/chromium/devTools";
import type { Cookie, Cookies, WebView, WebViewEvents } from "@/desktop/types";

/** The frame that an own page holds for its web view. */
const frameName = "webview";

/** Keeps the shown page from replacing ours. */
const sandbox = "allow-scripts allow-same-origin allow-forms allow-downloads";

/** An outside page in a frame of one of our own. To the browser the frame is a target from its first outside page on. */
export class ChromiumWebView implements WebView {
  private readonly events = new Events<WebViewEvents>();
  private frame: Target | undefined;
  private userAgent: string | undefined;
  private address = "";
  private hasFailed = false;

  constructor(
    private readonly holder: Promise<{ readonly target: Target }>,
    private readonly sessionCookies: Cookies,
  ) {}

  on<E extends keyof WebViewEvents>(name: E, handler: WebViewEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  /** Ends when the frame shows something, be it an error page: `failLoad` tells. */
  async load(url: string, { userAgent }: { readonly userAgent?: string } = {}): Promise<void> {
    const { target: page } = await this.holder;
    this.userAgent = userAgent ?? this.userAgent;
    // The frame's first request goes out in the name of the page that holds it.
    await Promise.all([...this.nameBrowser(page), ...(this.frame ? this.nameBrowser(this.frame) : [])]);
    await page.run(`new Promise((resolve, reject) => {
      const frame = document.querySelector("iframe[name=${frameName}]");
      if (!frame) return reject(new Error("the page has no frame for its web view"));
      frame.sandbox = "${sandbox}";
      frame.onload = () => resolve();
      frame.src = ${JSON.stringify(url)};
    })`);
  }

  reload(): void {
    this.run("location.reload()").catch(() => {}); // nothing is shown, or already something else
  }

  url(): string {
    return this.address;
  }

  async run<T>(code: string): Promise<T> {
    if (!this.frame) throw new Error("the web view shows nothing");
    return this.frame.run(code);
  }

  async insertCss(css: string): Promise<void> {
    const style = `Object.assign(document.createElement("style"), { textContent: ${JSON.stringify(css)} })`;
    await this.run(`void document.head.append(${style})`);
  }

  send(message: unknown): void {
    const event = `new MessageEvent("message", { data: ${JSON.stringify(message)} })`;
    this.run(`void window.dispatchEvent(${event})`).catch(() => {}); // nobody is there to hear it
  }

  cookies(): Promise<readonly Cookie[]> {
    return this.sessionCookies.get({});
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
    frame.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === "toView") this.receive(payload);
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
    this.address = unreachableUrl ?? url + urlFragment;
    if (this.hasFailed) this.events.emit("failLoad", `can't reach ${this.address}`);
    else this.events.emit("navigated", this.address);
  }

  private receive(payload: string): void {
    let message: { readonly open?: unknown; readonly text?: unknown } | null;
    try {
      message = JSON.parse(payload) as typeof message;
    } catch {
      return; // the page has meddled with its own scripts
    }
    if (typeof message?.open === "string") this.events.emit("newWindow", message.open);
    if (typeof message?.text === "string") this.events.emit("hostMessage", message.text);
  }

  private nameBrowser(target: Target): Array<Promise<unknown>> {
    return this.userAgent === undefined ? [] : [target.send("Emulation.setUserAgentOverride", { userAgent: this.userAgent })];
  }
}
