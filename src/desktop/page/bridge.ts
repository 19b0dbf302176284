/*
 * Joins a frame to the shell or, where tellAct exists, does nothing but report the user's acts. In
 * the outermost frame, connect writes through toShell and hears replies through window.fromShell,
 * with a ShellLink between them. Own pages also get window.desktop, built from that link and the
 * published globals. The window's facts live in one variable of connect, which messages replace
 * and others read through functions.
 */
import type { PageBridge, WebView, WindowRef } from "@/common/contract/pageBridge";
import { refuseBrowserHabits } from "@/desktop/page/browserHabits";
import { askBeforeClosing, askForNewWindows } from "@/desktop/page/leaving";
import type { PageStart, WindowFacts } from "@/desktop/page/messages";
import { reportTitle } from "@/desktop/page/pageTitle";
import { printAfterActs } from "@/desktop/page/printing";
import { PublishedGlobals } from "@/desktop/page/publishedGlobals";
import { ShellLink } from "@/desktop/page/shellLink";
import { reportActs } from "@/desktop/page/userActs";
import { referToWebView } from "@/desktop/page/webViewReference";
import { connectView } from "@/desktop/page/viewFrame";
import { announceVisibility } from "@/desktop/page/visibility";
import { drawFrame } from "@/desktop/page/windowFrame";

/** Runs in every frame before its first script. What only the shell knows stands in front; frames of web views have none. */
declare const pageStart: PageStart | undefined;

declare global {
  interface Window {
    /** Put there by the browser for us, and taken away before anyone else sees it. */
    toShell?: (text: string) => void;
  }
}

type Messages = Pick<PageBridge, "on" | "off" | "send" | "invoke">;

/**
 * Held in constants because joinPage deletes two of them from the window, where page scripts would
 * find them.
 */
const { toShell, toView, tellAct } = window;
if (tellAct) reportActs(tellAct);
else joinPage();

function joinPage(): void {
  delete window.toShell;
  delete window.toView;
  refuseBrowserHabits();
  if (self !== top) printAfterActs();
  if (pageStart && toShell && self === top) connect(pageStart, toShell);
  // Only direct children of the outermost frame connect as views; frames deeper down get no link
  // at all.
  if (toView && parent === top) connectView(toView);
}

function connect(start: PageStart, write: (text: string) => void): void {
  let ownWindow: WindowFacts = { isMaximized: false, isFullScreen: false, isVisible: true, isFocused: false, canResize: false };
  const isOwnPage = self.origin === start.ownOrigin; // `location` would also name the origin of a page in a sandbox
  // A page of strangers that has bent the browser's functions could read what our script holds.
  const link = new ShellLink(isOwnPage ? start.key : "", write, (message) => {
    // Uses globals and tellVisibility, which are declared further down: a message received before
    // connect reaches those lines would throw.
    if (message.kind === "ownWindow") {
      ownWindow = message.state;
      tellVisibility();
    }
    if (message.kind === "published") globals.put(message.entry);
  });
  const globals = new PublishedGlobals(link);
  // The shell's way in. A page that calls it deceives nobody but itself.
  Object.defineProperty(window, "fromShell", { value: (text: string) => link.receive(text) });

  const messages: Messages = {
    on: (channel, listener) => link.on(channel, listener),
    off: (channel, listener) => link.off(channel, listener),
    send: (channel, ...args) => link.post({ kind: "send", channel, args }),
    invoke: (channel, ...args) => link.ask({ channel, args }),
  };
  // Set for pages of other origins too, which get no window.desktop.
  start.desktop = messages;
  // Must come before begin, whose answer is read through it: a window mark in a published value
  // would otherwise turn into undefined.
  link.windowOf = (id) => referTo(id, link);
  const begun = link.begin(isOwnPage);
  // Undefined for a page of another origin, which keeps the starting facts until the shell reports
  // its own.
  if (begun) {
    ownWindow = begun.ownWindow;
    for (const entry of begun.entries) globals.put(entry);
    const desktop = ownBridge(start, link, messages, globals, () => ownWindow);
    // Neither writable nor configurable, so page scripts can't replace or delete it.
    Object.defineProperty(window, "desktop", { value: desktop, enumerable: true });
  }

  const tellVisibility = announceVisibility(() => ownWindow.isVisible);
  askBeforeClosing();
  askForNewWindows((url) => link.post({ kind: "open", url }));
  reportTitle((title) => link.post({ kind: "title", title }));
  if (!start.isFrameless) return;
  drawFrame(() => ownWindow, {
    take: (grip, x, y) => link.post({ kind: "grip", grip, x, y }),
    drag: (x, y) => link.post({ kind: "drag", x, y }),
    toggleMaximized: () => link.post({ kind: "toggleMaximized" }),
  });
}

function ownBridge(
  start: PageStart,
  link: ShellLink,
  messages: Messages,
  globals: PublishedGlobals,
  ownWindow: () => WindowFacts,
): PageBridge {
  const webViews = new Map<string, WebView>();
  const files = new Map<number, readonly object[]>();
  // Gives each list out once: a second call with the same id returns undefined, and the page no
  // longer holds on to the files.
  const takeFiles = (id: number): readonly object[] | undefined => {
    const taken = files.get(id);
    files.delete(id);
    return taken;
  };
  Object.defineProperty(window, "filesForShell", { value: takeFiles });
  return {
    ...messages,
    facts: start.facts,
    // A getter, because connect replaces the whole facts object with each report; a plain field
    // would stay at the first one.
    get ownWindow() {
      return ownWindow();
    },
    sendSync: (channel, ...args) => link.block({ channel, args }),
    getGlobal: (name) => globals.read(name),
    // The same name gives the same object each time, so pages may compare references.
    webView(frameName) {
      const view = webViews.get(frameName) ?? referToWebView((member, args) => link.ask({ webView: frameName, member, args }));
      webViews.set(frameName, view);
      return view;
    },
    // A window mark in the answer becomes a referTo object by way of windowOf.
    windowById: (id) => link.block({ windowId: id, member: "self", args: [] }) as WindowRef | undefined,
    // The file objects stay in the page and only a number travels. If the link's last id was 6,
    // the list is stored under 7, the message carries 7, takeFiles(7) empties the slot, and the
    // answer numbered 7 resolves the promise.
    filePaths: (chosen) =>
      link.open((id) => {
        // Stored before the message goes out, so the list is there when the shell asks for it;
        // copied, so later changes to the page's own list don't show.
        files.set(id, [...chosen]);
        link.post({ kind: "files", id });
      }) as Promise<readonly string[]>,
  };
}

function referTo(id: number, link: ShellLink): WindowRef {
  const ask = (member: string, ...args: unknown[]): Promise<void> => link.ask({ windowId: id, member, args }) as Promise<void>;
  const read = (member: string): boolean => link.block({ windowId: id, member, args: [] }) as boolean;
  return {
    id,
    focus: () => ask("focus"),
    close: () => ask("close"),
    send: (channel, ...args) => ask("send", channel, ...args),
    // The listener stays in this page and goes out as a number, which the link keeps the same for
    // the same function.
    onNavigated: (listener) => ask("onNavigated", listener),
    isMaximized: () => read("isMaximized"),
    isFullScreen: () => read("isFullScreen"),
  };
}
