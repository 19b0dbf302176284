import type { OwnWindowState, PageFacts } from "@/common/contract/pageBridge";
import type { ErrorRecord } from "@/common/ipc/errorRecord";
import type { PublishedEntry } from "@/desktop/desktopPublished";
import type { KeyPress } from "@/desktop/system/accelerators";

/** What the bridge in a page and the shell say to each other. */

/** Stands in front of the bridge's script; the same for every document of a page. */
export type PageStart = {
  readonly facts: PageFacts;
  /** Only a page with this origin gets `window.desktop`. */
  readonly ownOrigin: string;
  /** Proves to the server of blocking calls which page asks. */
  readonly key: string;
  /** Whether the page draws the title bar itself, and moves and sizes the window. */
  readonly isFrameless: boolean;
  /** Set by the bridge for the start script behind it. */
  desktop?: object;
};

/** What an own page asks for, blocking, before its first script runs. */
export type DocumentStart = {
  /** Tells the documents of a page apart: late messages of the last one may still be on their way. */
  readonly document: number;
  readonly entries: readonly PublishedEntry[];
  readonly ownWindow: WindowFacts;
};

export type WindowFacts = OwnWindowState & { readonly canResize: boolean };

export type Target =
  | { readonly channel: string; readonly args: readonly unknown[] }
  | { readonly path: string; readonly member: string; readonly args: readonly unknown[] }
  | { readonly windowId: number; readonly member: string; readonly args: readonly unknown[] }
  | { readonly webView: string; readonly member: string; readonly args: readonly unknown[] };

/** The part of the window that the user has got hold of: its title bar, or edges such as "n" and "se". */
export type Grip = "title" | "n" | "e" | "s" | "w" | "ne" | "se" | "sw" | "nw";

export type PageMessage = { readonly document: number; readonly number: number } &
  /** The document is there and hears us. */
  (
    | { readonly kind: "begin" }
    /** Its first listener for the channel. */
    | { readonly kind: "listen"; readonly channel: string }
    | { readonly kind: "send"; readonly channel: string; readonly args: readonly unknown[] }
    | { readonly kind: "ask"; readonly id: number; readonly target: Target }
    | { readonly kind: "grip"; readonly grip: Grip; readonly x: number; readonly y: number }
    | { readonly kind: "drag"; readonly x: number; readonly y: number }
    | { readonly kind: "toggleMaximized" }
    | { readonly kind: "open"; readonly url: string }
    | { readonly kind: "title"; readonly title: string }
    | { readonly kind: "files"; readonly id: number }
  );

/** Something that the user has done in a frame: a click or a key, with `keys` where the program may want them. */
export type UserAct = { readonly keys?: KeyPress };

export type ShellMessage =
  | { readonly kind: "message"; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly kind: "answer"; readonly id: number; readonly value: unknown }
  | { readonly kind: "failure"; readonly id: number; readonly error: ErrorRecord }
  | { readonly kind: "published"; readonly entry: PublishedEntry }
  | { readonly kind: "ownWindow"; readonly state: WindowFacts }
  | { readonly kind: "listener"; readonly id: number; readonly args: readonly unknown[] };

/** Travels behind the page's key and a line break. */
export type BlockingCall = {
  readonly document: number;
  /** The last message sent before: it is handled first. */
  readonly number: number;
  /** Nothing at the start of a document. */
  readonly target?: Target;
};

export type BlockingAnswer = { readonly value: unknown } | { readonly error: ErrorRecord };
