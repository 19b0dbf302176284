/*
 * Plays a browser page and the web views inside it, recording what the shell asks of them. A load
 * ends the bridge of the previous document, opens a new one, runs the test's script and then
 * reports its events through the shared turns. What the shell sends goes to the current document,
 * or into the held messages while there is none. After `end` the page sends and reports nothing
 * more.
 */
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { PublishedEntry } from "@/desktop/desktopPublished";
import type { HeldMessages } from "@/desktop/heldMessages";
import { copy, type MemoryBridge } from "@/desktop/memory/messages";
import type { Turns } from "@/desktop/memory/turns";
import type { WebView, WebViewEvents } from "@/common/contract/pageBridge";
import type { Cookie, Page, PageEvents } from "@/desktop/types";

/** What pages do, told by the test. */
export type PageScript = {
  /** Runs before DOM-ready, as the page's own scripts do, and may use `page.bridge`; a throw fails the load. */
  load?(page: MemoryPage, url: string): void | Promise<void>;
  /** Answers `run`. */
  run?(page: MemoryPage, code: string): unknown;
};

type PageSurroundings = {
  /**
   * The same store is given to the page's bridges, so what is put here before a document exists
   * can be found by the first one.
   */
  readonly held: HeldMessages;
  readonly turns: Turns;
  readonly script: PageScript;
  /** A fresh bridge for the document at that address. */
  openBridge(url: string): MemoryBridge;
  download(url: string): void;
  cookies(url: string): Promise<readonly Cookie[]>;
  /** Told once, when the first document is there. */
  onFirstPaint(): void;
};

type Load = { readonly url: string; readonly userAgent?: string };

export class MemoryPage implements Page {
  /** Everything that was sent to the page, oldest first. */
  readonly sent: Array<{ readonly channel: string; readonly args: readonly unknown[] }> = [];
  /**
   * The last entry is the current address and what `reload` repeats.
   */
  readonly loads: Load[] = [];
  /** Addresses of inserted style sheets and scripts. */
  readonly inserted: string[] = [];
  hasDevTools = false;
  private readonly events = new Events<PageEvents>();
  private readonly views = new Map<string, MemoryWebView>();
  private document: MemoryBridge | undefined;
  private loading = false;
  /**
   * Belongs to the page and not to the document, so later loads do not tell the first paint again.
   */
  private hasPainted = false;
  /**
   * Set once by `end` and never cleared.
   */
  private isGone = false;

  constructor(
    readonly id: number,
    private readonly allowsWebViews: boolean,
    private readonly surroundings: PageSurroundings,
  ) {}

  /** What `window.desktop` is in the document now shown. */
  get bridge(): MemoryBridge {
    // There is no bridge before the first `load`; during a load it is already the new document's.
    if (!this.document) throw new Error("the page shows nothing yet");
    return this.document;
  }

  on<E extends keyof PageEvents>(name: E, handler: PageEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  /** Reports an event as the browser would, in a later turn. */
  emit<E extends keyof PageEvents>(name: E, ...args: Parameters<PageEvents[E]>): void {
    this.surroundings.turns.later(() => {
      // Checked when the turn comes and not when the event is reported, so events still on their
      // way when the page ends are dropped.
      if (!this.isGone) this.events.emit(name, ...args);
    });
  }

  async load(url: string, options: { readonly userAgent?: string } = {}): Promise<void> {
    const { turns, script } = this.surroundings;
    this.loads.push({ url, ...options });
    // The old document must end before the new one opens, so its waiting messages and
    // registrations do not mix with those of the new one.
    this.document?.end();
    // Opened before the script runs, because the script may use `page.bridge`.
    this.document = this.surroundings.openBridge(url);
    this.loading = true;
    this.emit("startLoading");
    this.emit("navigated", url);
    // Lets `startLoading` and `navigated` be heard before the page's own script begins.
    await turns.settledUpTo();
    try {
      await script.load?.(this, url);
    } catch (error) {
      // A failed load leaves `hasPainted` alone, so the first paint is told by the next load that
      // succeeds. The caller gets the error too, besides the event.
      this.loading = false;
      this.emit("failLoad", String(error));
      throw error;
    }
    this.loading = false;
    this.emit("domReady");
    // Queued between `domReady` and `finishLoad`, which is why a window hears `readyToShow` after
    // the page's `domReady`.
    if (!this.hasPainted) turns.later(() => this.surroundings.onFirstPaint());
    this.hasPainted = true;
    this.emit("finishLoad");
    await turns.settledUpTo();
  }

  reload(): void {
    const last = this.loads.at(-1);
    // Passes the last entry as options, so the user agent of that load is kept. Does nothing if
    // the page was never loaded.
    if (last) this.load(last.url, last).catch(() => {}); // told by `failLoad`
  }

  url(): string {
    // The address last asked for, even while it is loading or after it failed; empty before the
    // first load.
    return this.loads.at(-1)?.url ?? "";
  }

  isLoading(): boolean {
    return this.loading;
  }

  async run<T>(code: string): Promise<T> {
    if (this.isGone) throw new Error("the page is gone");
    // The result is copied as if it had left the page's process, so the shell never holds the
    // script's own object. Without a `run` in the script the result is undefined.
    return copy(await this.surroundings.script.run?.(this, code)) as T;
  }

  async insertStyleLink(url: string): Promise<void> {
    this.inserted.push(url);
  }

  async insertScriptElement(url: string): Promise<void> {
    this.inserted.push(url);
  }

  openDevTools(): void {
    this.hasDevTools = true;
  }

  closeDevTools(): void {
    this.hasDevTools = false;
  }

  async paste(): Promise<void> {}

  download(url: string): void {
    this.surroundings.download(url);
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.isGone) return;
    // Copied before it is recorded, so `sent` shows the values as they were at the call.
    const message = { channel, args: copy(args) };
    this.sent.push(message);
    // With a document present, its bridge decides what happens to the message; the page holds
    // messages itself only before the first load.
    if (this.document) this.document.tell(channel, message.args);
    else this.surroundings.held.put(channel, message.args);
  }

  unheard(): ReturnType<Page["unheard"]> {
    return this.surroundings.held.unheard();
  }

  /** For the layer: a published thing has changed. */
  tellPublished(entry: PublishedEntry): void {
    // Nothing is lost without a document, as an own one reads all published entries when it opens.
    this.document?.tellPublished(entry);
  }

  webView(frameName: string): MemoryWebView | undefined {
    if (!this.allowsWebViews) return undefined;
    // A frame name stands for one view: the first request creates it, and later ones get the same
    // view with its records and handlers.
    const view = this.views.get(frameName) ?? new MemoryWebView(this.surroundings);
    this.views.set(frameName, view);
    return view;
  }

  /** For the window, when it closes. */
  end(): void {
    // Set first, so that nothing done while the document ends can send to this page any more.
    this.isGone = true;
    this.document?.end();
    // Emitted directly, because the page's `emit` drops events once the page is gone.
    this.events.emit("destroyed");
  }
}

class MemoryWebView implements WebView {
  readonly loads: Load[] = [];
  readonly sent: unknown[] = [];
  readonly styles: string[] = [];
  /** Answers `run`. */
  answer: (code: string) => unknown = () => undefined;
  private readonly events = new Events<WebViewEvents>();

  constructor(private readonly surroundings: PageSurroundings) {}

  on<E extends keyof WebViewEvents>(name: E, handler: WebViewEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  emit<E extends keyof WebViewEvents>(name: E, ...args: Parameters<WebViewEvents[E]>): void {
    // Handlers run in a later turn, so one added right after `load` is called still hears its
    // events.
    this.surroundings.turns.later(() => this.events.emit(name, ...args));
  }

  /**
   * Has no script and no failure: the four events are queued together, and the promise waits for
   * their turn.
   */
  async load(url: string, options: { readonly userAgent?: string } = {}): Promise<void> {
    this.loads.push({ url, ...options });
    this.emit("startLoading");
    this.emit("navigated", url);
    this.emit("domReady");
    this.emit("finishLoad");
    await this.surroundings.turns.settledUpTo();
  }

  async reload(): Promise<void> {
    const last = this.loads.at(-1);
    if (last) await this.load(last.url, last);
  }

  async run<T>(code: string): Promise<T> {
    // Copied like a page's result. A test replaces `answer` to decide what comes back.
    return copy(this.answer(code)) as T;
  }

  async insertCss(css: string): Promise<void> {
    this.styles.push(css);
  }

  async send(message: unknown): Promise<void> {
    this.sent.push(copy(message));
  }

  cookies(url: string): Promise<readonly Cookie[]> {
    return this.surroundings.cookies(url);
  }

  async takeAct(): Promise<boolean> {
    return false;
  }
}
