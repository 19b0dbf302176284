/*
 * Joins the shell to the documents that follow one another in a window's page. What a page sends
 * is parsed, matched with the current document and acted on; answers are posted through the
 * document that asked, and reach the page by `ChromiumPage.write`. Blocking calls come in through
 * `answer` instead and get their result as its return value. An own page has to make one without a
 * target first, since that creates its document, while any other page gets its document by a
 * "begin" message. What is sent while there is no document is held.
 */
import type { Undo } from "@/common/cleanup";
import { toErrorRecord } from "@/common/ipc/errorRecord";
import type { ChromiumPage } from "@/desktop/chromium/page";
import { HeldMessages } from "@/desktop/heldMessages";
import { PageDocument } from "@/desktop/pageDocument";
import { WindowGrip } from "@/desktop/chromium/windowGrip";
import type { DesktopChannels } from "@/desktop/desktopChannels";
import type { DesktopPublished, PublishedEntry } from "@/desktop/desktopPublished";
import { DesktopWindow } from "@/desktop/desktopWindow";
import type { DesktopWindows } from "@/desktop/desktopWindows";
import { ownOrigin } from "@/common/ownOrigin";
import { callWebView } from "@/desktop/page/webViewReference";
import { fromText, type Kept, toText } from "@/desktop/page/jsonText";
import type {
  BlockingAnswer,
  BlockingCall,
  DocumentStart,
  PageMessage,
  ShellMessage,
  Target,
  WindowFacts,
} from "@/desktop/page/messages";
import type { KeyPress } from "@/desktop/system/accelerators";
import type { Dialogs, Sender } from "@/desktop/types";

/** What all pages share. */
export type PageServices = {
  readonly channels: DesktopChannels;
  readonly published: DesktopPublished;
  readonly windows: DesktopWindows;
  readonly heldChannels: ReadonlySet<string>;
  /** Whether a menu or hotkey has acted. */
  press(keys: KeyPress): boolean;
  chooseFiles: Dialogs["open"];
  reportFault(error: unknown): void;
};

/** The document that a message comes from. */
export type Speaker = {
  /** Of its scripts: unlike any other's, in whatever process. */
  readonly contextId: string;
  /**
   * Decides whether functions and windows in its messages are looked up, whether it may call the
   * shell beyond plain channels, and whether its faults are reported.
   */
  readonly isOwnPage: boolean;
  readonly frameUrl: string;
  /** Asked once for each new window. */
  mayOpenWindow(): boolean;
};

/** Only own pages can. */
const blockingSpeaker = { isOwnPage: true, frameUrl: ownOrigin } satisfies Partial<Speaker>;

/**
 * Covers both the wait for the page's earlier messages and the call itself.
 */
const blockingLimitMs = 5_000;

/** The shell's end of the bridge in one window's page. */
export class PageLink {
  /**
   * Undefined until a page has announced itself, and again after `end`.
   */
  private document: PageDocument | undefined;
  /**
   * Own documents count from 1, because `begin` raises it before use. 0 is left for the documents
   * of other pages.
   */
  private lastNumber = 0;
  private grip: WindowGrip | undefined;
  /**
   * Belongs to the link and not to a document, so what is waiting outlives a change of pages.
   */
  readonly held: HeldMessages;

  constructor(
    private readonly page: ChromiumPage,
    private readonly services: PageServices,
  ) {
    this.held = new HeldMessages(services.heldChannels);
  }

  send(channel: string, args: readonly unknown[]): void {
    if (this.document) this.document.send(channel, args);
    else this.held.put(channel, args);
  }

  tellWindow(): void {
    this.document?.tellWindow(windowFacts(this.page.window));
  }

  /**
   * Other pages are passed over: only `begin` hands out the entries, and only own pages call it.
   */
  tellPublished(entry: PublishedEntry): void {
    if (this.document?.isOwnPage) this.document.post({ kind: "published", entry });
  }

  /**
   * Runs the undos that the document's calls have left, then forgets it, so a second call does
   * nothing.
   */
  end(): void {
    this.document?.cleanup.run();
    this.document = undefined;
  }

  receive(text: string, from: Speaker): void {
    try {
      // In the text of another page, something that looks like a reference to a function or window
      // stays plain data.
      if (from.isOwnPage) this.take(fromText(text, (kept) => this.find(kept)) as PageMessage, from);
      else this.take(JSON.parse(text) as PageMessage, from);
    } catch (error) {
      if (from.isOwnPage) this.services.reportFault(error); // a bad handler must not cost the messages behind it
    }
  }

  private take(message: PageMessage, from: Speaker): void {
    // Own pages have announced themselves by a blocking call, which may overtake what the page before them still had to say.
    const isAwaited = this.document?.isOwnPage === true && !this.document.hasBegun;
    // Other pages make no blocking call, so their document starts here. While an own page has
    // announced itself but not begun, a late "begin" of the page before it must not push it out.
    if (message.kind === "begin" && !from.isOwnPage && !isAwaited) this.replaceDocument(0, false, undefined);
    const { document } = this;
    // With document 4 in place, a message from document 3 is not present: a "send" still goes
    // through, an "ask" is dropped.
    const isPresent = document?.number === message.document && document.isOwnPage === from.isOwnPage;
    if (isPresent && message.kind === "begin") document.begin(from.contextId);
    try {
      // Of a document that has gone, only what it has reported still counts.
      if (isPresent || message.kind === "send") this.act(message, from);
    } finally {
      // Also after a handler has thrown. Otherwise a blocking call that waits for this number
      // would run into its time limit.
      if (isPresent) document.markHandled(message.number);
    }
  }

  /** The answer to a page that blocks until it has come. */
  async answer(text: string): Promise<string> {
    // Without a target it is the announcement of a new own page, and the document number is not
    // looked at.
    const { document, number, target } = fromText(text, (kept) => this.find(kept)) as BlockingCall;
    let answer: BlockingAnswer;
    try {
      answer = { value: target ? await this.inTime(document, number, target) : this.begin() };
    } catch (error) {
      // The page is blocked until some text comes back, so a failure has to travel as an answer
      // too.
      answer = { error: toErrorRecord(error) };
    }
    return toText(answer, keepWindow);
  }

  private begin(): DocumentStart {
    const ownWindow = windowFacts(this.page.window);
    this.replaceDocument(++this.lastNumber, true, ownWindow);
    return { document: this.lastNumber, entries: this.services.published.entries(), ownWindow };
  }

  private replaceDocument(number: number, isOwnPage: boolean, window: WindowFacts | undefined): void {
    // The old document's undos run before its successor exists.
    this.end();
    const document = new PageDocument(number, isOwnPage, window, this.held, (message, contextId) => {
      // Hands over the very document it was made for, so `write` can tell later whether another
      // has taken its place.
      void this.write(message, contextId, document);
    });
    // Has to be set before `tellWindow`, which speaks to the current document.
    this.document = document;
    this.tellWindow();
  }

  /** A document may have gone before anybody knows: what it should have heard is for the next one. */
  private async write(message: ShellMessage, contextId: string, document: PageDocument): Promise<void> {
    const isHeard = await this.page.write(toText(message, keepWindow), contextId);
    // Answers, entries and window facts mean nothing to another document; only channel messages
    // are worth keeping.
    if (isHeard || message.kind !== "message") return;
    this.held.giveBack(message.channel, message.args);
    // A successor that is already there is told to pass them on. Otherwise they wait for the next
    // one.
    if (this.document !== document) this.document?.passHeld(message.channel);
  }

  /** The page's earlier messages first: they have left it, even where it blocked right after them. */
  private async inTime(documentNumber: number, number: number, target: Target): Promise<unknown> {
    // Kept for the whole call, so that an undo lands with the document that asked, even if it is
    // replaced during the wait.
    const { document } = this;
    if (document?.number !== documentNumber) throw new Error("the document has gone");
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      timer = setTimeout(() => reject(new Error("the shell took too long")), blockingLimitMs);
    });
    const perform = async (): Promise<unknown> => {
      await document.untilHandled(number);
      return withUndo(await this.perform(target, blockingSpeaker, true), document);
    };
    try {
      // Losing the race does not stop the work. It runs on, and its value is dropped.
      return await Promise.race([perform(), late]);
    } finally {
      clearTimeout(timer);
    }
  }

  /**
   * For a document that has gone, `take` lets only "send" get here.
   */
  private act(message: PageMessage, from: Speaker): void {
    const { services, page } = this;
    const { window } = page;
    switch (message.kind) {
      case "begin":
        // `take` has dealt with it already.
        return undefined;
      case "listen":
        return this.document?.listen(message.channel);
      case "send":
        return services.channels.tell(this.sender(from), message.channel, message.args);
      case "ask":
        return this.reply(message.id, () => this.perform(message.target, from, false));
      case "files":
        // The id serves twice: it names the files within the page and marks the answer. Other
        // pages get an empty list.
        return this.reply(message.id, () => (from.isOwnPage ? page.filePaths(message.id, from.contextId) : []));
      case "open":
        // Asking may use up the user's act that allows the window, so it must not be asked a
        // second time for the same message.
        return from.mayOpenWindow() ? page.tell("newWindow", String(message.url)) : undefined;
      case "title":
        // The text was parsed without a check of its shape, so the title may be of any type until
        // it is made a string.
        return page.tell("titleUpdated", String(message.title));
      case "grip":
        this.grip = new WindowGrip(window, message.grip, message.x, message.y);
        return undefined;
      case "drag":
        // Without a "grip" before it, a drag does nothing.
        return this.grip?.drag(message.x, message.y);
      case "toggleMaximized":
        return window.isMaximized() ? window.unmaximize() : window.maximize();
    }
  }

  private reply(id: number, work: () => unknown): void {
    // The answer goes to the document that asked, not to one that has come while the work went on.
    const { document } = this;
    if (!document) return;
    // The async wrapper turns an error thrown at once into a rejection, so it is posted as a
    // "failure" like a later one.
    (async () => withUndo(await work(), document))().then(
      (value) => document.post({ kind: "answer", id, value }),
      (error: unknown) => document.post({ kind: "failure", id, error: toErrorRecord(error) }),
    );
  }

  private perform(target: Target, speaker: Pick<Speaker, "isOwnPage" | "frameUrl">, isBlocking: boolean): unknown {
    const { channels, published, windows } = this.services;
    // Channels are open to every page, with the sender telling the handler who asks. All targets
    // below are for own pages.
    if ("channel" in target) {
      const from = this.sender(speaker);
      return isBlocking ? channels.askSync(from, target.channel, target.args) : channels.ask(from, target.channel, target.args);
    }
    if (!speaker.isOwnPage) throw new Error("only own pages can call the shell");
    if ("path" in target) return published.call(this.page.window, target.path, target.member, target.args);
    if ("webView" in target) return callWebView(this.page.webView(target.webView), target.member, target.args);
    const window = windows.byId(target.windowId);
    // A window that can't be found gives undefined, not an error.
    return window && callWindow(window, target.member, target.args);
  }

  private sender({ isOwnPage, frameUrl }: Pick<Speaker, "isOwnPage" | "frameUrl">): Sender {
    return { page: this.page, window: this.page.window, frameUrl, isOwnPage };
  }

  private find({ kind, id }: Kept): unknown {
    // Function ids count within the current document alone; windows are found by id whichever
    // document asks.
    return kind === "function" ? this.document?.functionOf(id) : this.services.windows.byId(id);
  }
}

/** A function in an answer is the undo of the call. */
function withUndo(value: unknown, document: PageDocument): unknown {
  if (typeof value !== "function") return value;
  // When a page asks for "onNavigated", for example, the undo stays here and `end` runs it, so the
  // handler does not outlive the page. The page itself gets undefined.
  document.cleanup.add(value as Undo);
  return undefined;
}

/**
 * A window crosses as its id alone, and `find` turns that back into the window when a page returns
 * it.
 */
const keepWindow = (value: unknown): Kept | undefined =>
  value instanceof DesktopWindow ? { kind: "window", id: value.id } : undefined;

const windowFacts = (window: DesktopWindow): WindowFacts => ({
  isMaximized: window.isMaximized(),
  isFullScreen: window.isFullScreen(),
  isVisible: window.isVisible() && !window.isMinimized(),
  isFocused: window.isFocused(),
  canResize: window.canResize(),
});

/** The members of a `WindowRef`. */
function callWindow(window: DesktopWindow, member: string, args: readonly unknown[]): unknown {
  // The name comes from a page, so it is matched against this list and never looked up on the
  // window itself.
  switch (member) {
    case "self":
      return window;
    case "focus":
      return window.focus();
    case "close":
      return window.close();
    case "send":
      // Goes to the page of the window that was named, which need not be the caller's.
      return window.page.send(...(args as [string, ...unknown[]]));
    case "onNavigated":
      return window.page.on("navigated", args[0] as (url: string) => void);
    case "isMaximized":
      return window.isMaximized();
    case "isFullScreen":
      return window.isFullScreen();
    default:
      throw new Error(`pages can't call a window's "${member}"`);
  }
}
