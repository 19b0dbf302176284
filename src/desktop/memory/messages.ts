/*
 * Joins a page played by a test to the shell's channels, published objects and windows, turning
 * what crosses into text and back. Calls from the page are written as text at once, wait in an
 * outbox and are performed one per turn, while a blocking call first empties the outbox. Messages
 * from the shell pass through a `PageDocument` and reach the page's listeners in a later turn.
 * Functions and windows cross as numbers that the receiving side resolves. A bridge serves one
 * document, and `end` must be called when that document goes.
 */
import type { Undo } from "@/common/cleanup";
import type { BridgeListener, OwnWindowState, PageBridge, PageFacts, WebView, WindowRef } from "@/common/contract/pageBridge";
import { Events } from "@/common/events";
import { fromErrorRecord, toErrorRecord } from "@/common/ipc/errorRecord";
import type { HeldMessages } from "@/desktop/heldMessages";
import { PageDocument } from "@/desktop/pageDocument";
import type { DesktopChannels } from "@/desktop/desktopChannels";
import { DesktopPublished, type PublishedEntry } from "@/desktop/desktopPublished";
import { DesktopWindow } from "@/desktop/desktopWindow";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import type { Turns } from "@/desktop/memory/turns";
import { fromText, type Kept, toText } from "@/desktop/page/jsonText";
import type { ShellMessage, Target } from "@/desktop/page/messages";
import { PublishedGlobals } from "@/desktop/page/publishedGlobals";
import type { Sender } from "@/desktop/types";

type Callable = (...args: unknown[]) => unknown;

export class MemoryPublished extends DesktopPublished {
  /** The paths that were refreshed, oldest first. */
  readonly refreshed: string[] = [];

  override refresh(path: string): void {
    // Noted first, so the path is on record even if the refresh throws.
    this.refreshed.push(path);
    super.refresh(path);
  }
}

type MemoryShell = {
  readonly channels: DesktopChannels;
  readonly published: DesktopPublished;
  readonly windows: DesktopWindows;
  readonly turns: Turns;
  /** Of the page. */
  readonly held: HeldMessages;
};

/** What a value is on the other side of a process border. */
export const copy = <T>(value: T): T => (fromText(toText([value])) as [T])[0]; // in a list, where `undefined` stays itself

/**
 * Replaces a window by its id in the text; undefined leaves any other value to the usual
 * conversion.
 */
const keepWindow = (value: unknown): Kept | undefined =>
  value instanceof DesktopWindow ? { kind: "window", id: value.id } : undefined;

/** The bridge of one document, for a test that plays the page. Everything crosses over as text, as it does in a browser. */
export class MemoryBridge implements PageBridge {
  private readonly listeners = new Events<Record<string, BridgeListener>>();
  /**
   * The position in this list is the number by which the shell calls the function back, so entries
   * may not be removed or moved.
   */
  private readonly functions: Callable[] = [];
  private readonly globals = new PublishedGlobals({ ask: (target) => this.ask(target), block: (target) => this.block(target) });
  private readonly document: PageDocument;
  /**
   * Calls the shell has not handled yet, oldest first.
   */
  private outbox: Array<() => void> = [];

  constructor(
    readonly facts: PageFacts,
    private readonly from: Sender,
    private readonly shell: MemoryShell,
  ) {
    this.document = new PageDocument(0, from.isOwnPage, undefined, shell.held, (message) => {
      // Made into text now and read in a later turn, so the page gets the values as they were when
      // sent, even if the shell changes the object meanwhile.
      const text = toText(message, keepWindow);
      shell.turns.later(() => this.receive(this.toPage(text) as ShellMessage));
    });
    this.document.begin("");
    // Put in place at once, so an own page finds its globals without waiting a turn. An outside
    // page gets none.
    if (from.isOwnPage)
      for (const entry of shell.published.entries()) this.globals.put(this.toPage(toText(entry)) as PublishedEntry);
  }

  get ownWindow(): OwnWindowState {
    const { window } = this.from;
    // Read from the window at each access, without a turn in between.
    return {
      isMaximized: window.isMaximized(),
      isFullScreen: window.isFullScreen(),
      isVisible: window.isVisible(),
      isFocused: window.isFocused(),
    };
  }

  on(channel: string, listener: BridgeListener): Undo {
    // Messages released by this call arrive in a later turn, when the listener below is already
    // registered.
    this.document.listen(channel);
    return this.listeners.on(channel, listener);
  }

  off(channel: string, listener: BridgeListener): void {
    this.listeners.off(channel, listener);
  }

  send(channel: string, ...args: unknown[]): void {
    // Taken before the message is queued, so changes the page makes to its arguments afterwards
    // are not seen by the shell.
    const text = this.textOf(args);
    this.post(() => this.shell.channels.tell(this.from, channel, this.toShell(text) as unknown[]));
  }

  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    return this.ask({ channel, args });
  }

  sendSync(channel: string, ...args: unknown[]): unknown {
    return this.block({ channel, args });
  }

  getGlobal(name: string): unknown {
    return this.globals.read(name);
  }

  windowById(id: number): WindowRef | undefined {
    const window = this.shell.windows.byId(id);
    return window && this.reference(window);
  }

  webView(frameName: string): WebView {
    const view = this.from.page.webView(frameName);
    if (!view) throw new Error("this window was opened without a session for web views");
    return view;
  }

  /** A file made by a script lies nowhere; tests hand over objects with a `path`. */
  async filePaths(files: readonly object[]): Promise<readonly string[]> {
    // A file without a `path` gives an empty string, so the result keeps the length and order of
    // the list.
    return files.map((file) => ("path" in file ? String(file.path) : ""));
  }

  /** For the shell's side of the page. */
  tell(channel: string, args: readonly unknown[]): void {
    this.document.send(channel, args);
  }

  tellPublished(entry: PublishedEntry): void {
    if (this.from.isOwnPage) this.document.post({ kind: "published", entry });
  }

  end(): void {
    // What the old document had not yet delivered is dropped. An `invoke` still waiting here stays
    // unsettled, and the turns queued for it find nothing to do.
    this.outbox = [];
    // Undoes what was registered for the document, such as the undo functions kept by `answer`.
    this.document.cleanup.run();
  }

  private receive(message: ShellMessage): void {
    // Listeners get an empty object in the place of the event, ahead of the arguments.
    if (message.kind === "message") this.listeners.emit(message.channel, {}, ...(message.args as never[]));
    if (message.kind === "listener") this.functions[message.id]?.(...message.args);
    if (message.kind === "published") this.globals.put(message.entry);
  }

  private ask(target: Target): Promise<unknown> {
    const text = this.textOf(target);
    return new Promise((resolve, reject) => {
      this.post(() => {
        // The inner async function turns a direct throw, for example from `perform`, into a
        // rejection as well, so it reaches the caller and not the turn.
        const answer = (async () => this.answer(await this.perform(this.toShell(text) as Target, false)))();
        // The error is taken through its record form, so the page gets a rebuilt error and not the
        // shell's own object.
        answer.then(resolve, (error: unknown) => reject(fromErrorRecord(toErrorRecord(error))));
      });
    });
  }

  private block(target: Target): unknown {
    const text = this.textOf(target);
    for (const message of this.outbox.splice(0)) message(); // what was sent before is handled before
    // Nothing is awaited here, so the handler must answer directly. An error thrown by it reaches
    // the page as it is.
    return this.answer(this.perform(this.toShell(text) as Target, true));
  }

  private post(message: () => void): void {
    this.outbox.push(message);
    // A turn is not tied to its message but takes the oldest one left. After two sends, a blocking
    // call and a third send, the first of three turns delivers the third message and the others
    // find the outbox empty.
    this.shell.turns.later(() => this.outbox.shift()?.());
  }

  private perform(target: Target, isBlocking: boolean): unknown {
    const { channels, published } = this.shell;
    // Published calls take the same way whether blocking or not; `isBlocking` matters for channels
    // alone.
    if ("path" in target) return published.call(this.from.window, target.path, target.member, target.args);
    if ("windowId" in target || "webView" in target) throw new Error("a test has the window and its web views themselves");
    const { channel, args } = target;
    return isBlocking ? channels.askSync(this.from, channel, args) : channels.ask(this.from, channel, args);
  }

  /** The same function of the page keeps its number. */
  private textOf(value: unknown): string {
    return toText(value, (part) => {
      if (typeof part !== "function") return undefined;
      const known = this.functions.indexOf(part as Callable);
      // The first function passed gets 0 and the next 1; passing the first again gives 0, so the
      // shell can recognise it. `push` returns the new length, hence the minus one.
      return { kind: "function", id: known >= 0 ? known : this.functions.push(part as Callable) - 1 };
    });
  }

  private toShell(text: string): unknown {
    // The shell gets callable functions and real windows, where `toPage` gives references.
    return fromText(text, ({ kind, id }) => (kind === "function" ? this.document.functionOf(id) : this.shell.windows.byId(id)));
  }

  private toPage(text: string): unknown {
    return fromText(text, ({ id }) => this.windowById(id));
  }

  /** A function in an answer is the undo of the call. */
  private answer(value: unknown): unknown {
    if (typeof value !== "function") return (this.toPage(toText([value], keepWindow)) as unknown[])[0];
    // A function is not sent to the page: it is kept to run when the document ends, and the page
    // gets undefined.
    this.document.cleanup.add(value as Undo);
    return undefined;
  }

  private reference(window: DesktopWindow): WindowRef {
    return {
      id: window.id,
      focus: async () => window.focus(),
      close: async () => window.close(),
      send: async (channel, ...args) => window.page.send(channel, ...args),
      // The subscription belongs to the document that asked for it and ends with it, even if the
      // other window lives on.
      onNavigated: async (listener) => this.document.cleanup.add(window.page.on("navigated", listener)),
      isMaximized: () => window.isMaximized(),
      isFullScreen: () => window.isFullScreen(),
    };
  }
}
