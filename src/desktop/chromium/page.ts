import type { Protocol } from "devtools-protocol";
import type { Undo } from "@/common/cleanup";
import type { WebView } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import type { BrowserProcess, Preparer } from "@/desktop/chromium/browserProcess";
import type { Target } from "@/desktop/chromium/devTools";
import { ownOrigin } from "@/common/ownOrigin";
import { navigationTo } from "@/desktop/chromium/ownPages";
import { answerFileChooser } from "@/desktop/chromium/pageFileChooser";
import { PageLink, type PageServices, type Speaker } from "@/desktop/chromium/pageLink";
import type { OpenedPage } from "@/desktop/chromium/pageOpener";
import { ActRight, onUserAct } from "@/desktop/chromium/userActs";
import type { WebViews } from "@/desktop/chromium/webView";
import type { DesktopWindow } from "@/desktop/desktopWindow";
import type { Page, PageEvents, Rect } from "@/desktop/types";

/** Sent to every page before it runs. `toShell` is a page's only way to us. */
export const preparePage: Preparer = (target) =>
  target.info.type === "page"
    ? [
        target.send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-color-scheme", value: "light" }] }),
        target.send("Runtime.enable"),
        target.send("Runtime.addBinding", { name: "toShell" }),
        target.send("Page.setLifecycleEventsEnabled", { enabled: true }),
        target.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      ]
    : [];

const silenceLimitMs = 15_000;

/** A script may be wanted in a document that has only just begun. */
const untilBody = `document.body ? 0 : new Promise((resolve) => new MutationObserver((_, observer) => {
  if (document.body) resolve(observer.disconnect());
}).observe(document, { childList: true, subtree: true }))`;

/** The document in a window, from before the window exists until after it has gone. */
export class ChromiumPage implements Page {
  window!: DesktopWindow;
  readonly link: PageLink;
  private readonly events = new Events<PageEvents>();
  /** Who may speak, by the numbers of the script contexts. Each process of the browser counts them anew. */
  private readonly contexts = new Map<number, { readonly uniqueId: string; readonly origin: string }>();
  private state: "idle" | "starting" | "loading" = "idle";
  private settle: { resolve(): void; reject(error: Error): void } | undefined;
  /** The one asked for last, and that of the document which is there. */
  private address = "";
  private shownAddress = "";
  private target: Target | undefined;
  private hasPainted = false;
  private devToolsId: string | undefined;
  private title: string | undefined;

  constructor(
    readonly id: number,
    readonly opened: Promise<OpenedPage>,
    private readonly services: PageServices,
    private readonly startDownload: (url: string) => void,
    private readonly webViews: WebViews | undefined,
  ) {
    this.link = new PageLink(this, services);
    opened.then(
      (page) => this.follow(page),
      (error: unknown) => {
        if (!this.window.isDestroyed()) services.reportFault(error);
        this.gone();
      },
    );
  }

  /** The first call. */
  attach(window: DesktopWindow): void {
    this.window = window;
  }

  on<E extends keyof PageEvents>(name: E, handler: PageEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  load(url: string, { userAgent }: { readonly userAgent?: string } = {}): Promise<void> {
    this.address = url;
    return this.go(async (target) => {
      await target.revive();
      if (userAgent !== undefined) await target.send("Emulation.setUserAgentOverride", { userAgent });
      const { errorText } = await target.send("Page.navigate", navigationTo(url));
      if (errorText) throw new Error(errorText);
    });
  }

  reload(): void {
    void this.go((target) => target.send("Page.reload"));
  }

  url(): string {
    return this.address;
  }

  isLoading(): boolean {
    return this.state !== "idle";
  }

  async run<T>(code: string): Promise<T> {
    const { target } = await this.opened;
    if (target.isCrashed()) throw new Error("the page has crashed"); // it would never answer
    if (this.state === "starting") await this.documentBegun();
    if (this.state === "loading") await target.run(untilBody);
    return target.run<T>(code);
  }

  insertStyleLink(url: string): Promise<void> {
    return this.insert("link", { rel: "stylesheet", href: url });
  }

  insertScriptElement(url: string): Promise<void> {
    return this.insert("script", { src: url });
  }

  openDevTools(): void {
    void this.command(async ({ info }, { browser }) => {
      const { targetId } = await browser.send("Target.openDevTools", { targetId: info.targetId });
      this.devToolsId = targetId;
    });
  }

  closeDevTools(): void {
    const targetId = this.devToolsId;
    this.devToolsId = undefined;
    if (targetId !== undefined) void this.command((_page, { browser }) => browser.send("Target.closeTarget", { targetId }));
  }

  download(url: string): void {
    this.startDownload(url);
  }

  async paste(): Promise<void> {
    await this.command((target) => target.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: ["paste"] }));
  }

  send(channel: string, ...args: unknown[]): void {
    this.link.send(channel, args);
  }

  unheard(): ReturnType<Page["unheard"]> {
    return this.link.held.unheard();
  }

  webView(frameName: string): WebView | undefined {
    return this.webViews?.named(frameName);
  }

  setTitle(title: string): void {
    this.title = title;
    if (this.state === "idle" && this.address !== "")
      void this.command((target) => target.run(`document.title = ${JSON.stringify(title)}`));
  }

  resize({ x: left, y: top, width, height }: Rect): void {
    void this.command(async ({ info }, { browser }) => {
      const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId: info.targetId });
      await browser.send("Browser.setWindowBounds", { windowId, bounds: { left, top, width, height } });
    });
  }

  /** Does not ask the page. Developer tools that are open for it would have it asked. */
  close(): void {
    this.closeDevTools();
    void this.command(async ({ info }, process) => {
      await process.lastingAnchor(); // this page may stand in for it, and the browser ends with its last window
      await process.browser.send("Target.closeTarget", { targetId: info.targetId });
    });
  }

  /** Chromium knows them; a path that a page sends would prove nothing. "" for files that a script has made. */
  async filePaths(id: number, uniqueContextId: string): Promise<readonly string[]> {
    const { target } = await this.opened;
    const expression = `filesForShell(${JSON.stringify(id)})`;
    const { result } = await target.send("Runtime.evaluate", { expression, uniqueContextId, objectGroup: "files" });
    if (result.objectId === undefined) return [];
    const list = await target.send("Runtime.getProperties", { objectId: result.objectId, ownProperties: true });
    const files = list.result.filter(({ name }) => /^\d+$/.test(name));
    const paths = await Promise.all(
      files.map(async ({ value }) => {
        const { path } = await target.send("DOM.getFileInfo", { objectId: value?.objectId ?? "" }).catch(() => ({ path: "" }));
        return path;
      }),
    );
    void this.command(() => target.send("Runtime.releaseObjectGroup", { objectGroup: "files" }));
    return paths;
  }

  /**
   * For the page's link: a text for the bridge of that document, and of no other that may have come meanwhile. Answers whether
   * it was still there.
   */
  async write(text: string, uniqueContextId: string): Promise<boolean> {
    if (this.target?.isCrashed()) return false;
    const silence = setTimeout(() => this.window.emit("unresponsive"), silenceLimitMs);
    const expression = `fromShell(${JSON.stringify(text)})`;
    const isThere = await this.command((target) => target.send("Runtime.evaluate", { expression, uniqueContextId }));
    clearTimeout(silence);
    return isThere;
  }

  /** For the page's link: what the page itself tells. */
  tell(name: "newWindow" | "titleUpdated", text: string): void {
    this.events.emit(name, text);
  }

  /** Commands leave in the order given. A page that is gone ignores them; the answer tells. */
  private async command(send: (page: Target, process: BrowserProcess) => Promise<unknown>): Promise<boolean> {
    try {
      const { target, process } = await this.opened;
      await send(target, process);
      return true;
    } catch {
      return false; // the page is gone, or its document has changed meanwhile
    }
  }

  private documentBegun(): Promise<void> {
    return new Promise((resolve, reject) => {
      const undos = [
        this.events.once("navigated", () => end(resolve)),
        this.events.once("failLoad", (reason) => end(() => reject(new Error(reason)))),
      ];
      const end = (settle: () => void): void => {
        for (const undo of undos) undo();
        settle();
      };
    });
  }

  private async insert(element: "link" | "script", properties: Readonly<Record<string, string>>): Promise<void> {
    await this.run(`new Promise((resolve, reject) => {
      const element = Object.assign(document.createElement("${element}"), ${JSON.stringify(properties)});
      element.onload = () => resolve();
      element.onerror = () => reject(new Error("can't load " + ${JSON.stringify(Object.values(properties).at(-1))}));
      document.head.append(element);
    })`);
  }

  private go(command: (target: Target) => Promise<unknown>): Promise<void> {
    this.settle?.reject(new Error("another address was loaded instead"));
    const finished = new Promise<void>((resolve, reject) => (this.settle = { resolve, reject }));
    finished.catch(() => {}); // `failLoad` tells it too: not everyone waits
    const { settle } = this;
    this.state = "starting";
    this.opened
      .then(({ target }) => command(target))
      .catch((error: Error) => {
        if (this.settle === settle) this.fail(error.message);
      });
    return finished;
  }

  private follow({ target, process }: OpenedPage): void {
    this.target = target;
    const mainFrame = target.info.targetId; // the same by the browser's own rule
    const right = new ActRight();
    right.follow(target);
    target.on("Runtime.executionContextCreated", ({ context }) => {
      const { isDefault, frameId } = context.auxData as { isDefault: boolean; frameId: string };
      if (isDefault && frameId === mainFrame) this.contexts.set(context.id, context);
    });
    target.on("Runtime.executionContextDestroyed", ({ executionContextId }) => this.contexts.delete(executionContextId));
    target.on("Runtime.executionContextsCleared", () => this.contexts.clear());
    target.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      const context = this.contexts.get(executionContextId);
      if (name === "toShell" && context) this.link.receive(payload, this.speakerIn(context, right));
    });
    answerFileChooser(
      target,
      (options) => this.services.chooseFiles(this.window, options),
      (error) => this.services.reportFault(error),
    );
    onUserAct(target, ({ keys }) => keys && this.services.press(keys));
    target.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      if (frameId !== mainFrame || target.isCrashed() || /sameDocument/i.test(navigationType)) return;
      this.state = "starting";
      this.events.emit("startLoading");
    });
    target.on("Page.frameStoppedLoading", ({ frameId }) => {
      // Some addresses bring a file instead of a page. What the shell loads has an outcome of its own.
      if (frameId === mainFrame && this.state === "starting" && !this.settle) this.fail("no page came");
    });
    target.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === mainFrame) this.address = this.shownAddress = url;
    });
    target.on("Page.frameNavigated", ({ frame }) => {
      if (frame.parentId === undefined) this.navigated(frame);
    });
    target.on("Page.domContentEventFired", () => this.domReady(target));
    target.on("Page.loadEventFired", () => this.loaded());
    target.on("Page.lifecycleEvent", ({ name, frameId }) => {
      if (name === "firstPaint" && frameId === mainFrame) this.painted();
    });
    target.on("Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (frameId !== mainFrame) {
        // Over the whole window, and in its name. A page in a frame may be left, and gets no answer to its questions.
        void this.command(() => target.send("Page.handleJavaScriptDialog", { accept: type === "beforeunload" }));
        return;
      }
      if (type !== "beforeunload") return; // the browser shows those to the user
      const isLeaving = this.state === "starting"; // for another page; what the page itself starts is not even asked
      void this.command(() => target.send("Page.handleJavaScriptDialog", { accept: isLeaving }));
      if (!isLeaving) this.window.close(); // the user wants it: the shell decides, and closes it itself
    });
    target.on("Inspector.targetCrashed", () => {
      this.link.end();
      this.fail("the page has crashed");
      this.events.emit("crashed");
    });
    target.onDetached(() => {
      if (process.isGone && !this.window.isDestroyed()) this.window.emit("lost");
      this.gone();
    });
  }

  private gone(): void {
    this.window.end();
    this.link.end();
    this.events.emit("destroyed");
  }

  /** Pages before and after it share the window, and what was asked for may never come. */
  private speakerIn({ uniqueId, origin }: { readonly uniqueId: string; readonly origin: string }, right: ActRight): Speaker {
    const isShown = URL.canParse(this.shownAddress) && new URL(this.shownAddress).origin === origin;
    return {
      contextId: uniqueId,
      isOwnPage: origin === ownOrigin,
      frameUrl: isShown ? this.shownAddress : "about:blank", // a page in a sandbox doesn't speak for its address
      mayOpenWindow: () => origin === ownOrigin || right.take(),
    };
  }

  private navigated({ url, urlFragment = "", unreachableUrl }: Protocol.Page.Frame): void {
    this.shownAddress = url + urlFragment;
    if (this.target?.isCrashed() || url === "about:blank") return;
    if (unreachableUrl !== undefined) return this.fail(`can't reach ${unreachableUrl}`);
    this.state = "loading";
    this.address = url + urlFragment;
    this.events.emit("navigated", this.address);
  }

  private domReady(target: Target): void {
    if (this.state !== "loading") return;
    // Pages that nobody has touched are closed without a question. A stranger would take it for a click.
    if (this.shownAddress.startsWith(`${ownOrigin}/`)) void this.command(() => target.run("0", { userGesture: true }));
    if (this.title !== undefined) void this.command(() => target.run(`document.title ||= ${JSON.stringify(this.title)}`));
    this.events.emit("domReady");
  }

  private loaded(): void {
    if (this.state !== "loading") return;
    this.state = "idle";
    this.settle?.resolve();
    this.settle = undefined;
    this.painted(); // an empty page never paints
    this.events.emit("finishLoad");
  }

  private fail(reason: string): void {
    if (this.state === "idle") return;
    this.state = "idle";
    this.settle?.reject(new Error(reason));
    this.settle = undefined;
    this.events.emit("failLoad", reason);
  }

  private painted(): void {
    if (this.hasPainted || this.state === "starting" || this.address === "") return;
    this.hasPainted = true;
    this.window.emit("readyToShow");
  }
}
