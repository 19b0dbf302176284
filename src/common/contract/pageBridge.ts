import type { Undo } from "@/common/cleanup";

/** What a page may know of the process that holds it; constant for the life of the page. */
export type PageFacts = {
  /** The page's id in the shell: the same after a reload, never reused. */
  readonly pageId: number;
  readonly processId: number;
  readonly platform: string;
  readonly release: string;
  readonly hostName: string;
  /** Names the machine in reports. */
  readonly hardwareHash: string;
  readonly platformBranch: "win" | "mac";
  readonly locale: string;
  readonly appName: string;
  readonly version: string;
  readonly versionCode: string;
  readonly paths: Readonly<Record<string, string>>;
};

/** The own window as the shell sees it, fresh before any message that depends on it. */
export type OwnWindowState = {
  readonly isMaximized: boolean;
  readonly isFullScreen: boolean;
  /** Neither hidden nor minimised. `document.hidden` and its event say the same. */
  readonly isVisible: boolean;
  readonly isFocused: boolean;
};

/** A window that the shell holds, as pages may use it. */
export interface WindowRef {
  readonly id: number;
  focus(): Promise<void>;
  close(): Promise<void>;
  send(channel: string, ...args: unknown[]): Promise<void>;
  /** Called with each new address of the window's page. */
  onNavigated(listener: (url: string) => void): Promise<void>;
  /** Blocks, like the next one. */
  isMaximized(): boolean;
  isFullScreen(): boolean;
}

export type BridgeListener = (event: object, ...args: never[]) => void;

/** The road from an own page to the shell: `window.desktop`, in place before the page's first script. */
export interface PageBridge {
  readonly facts: PageFacts;
  readonly ownWindow: OwnWindowState;
  on(channel: string, listener: BridgeListener): Undo;
  off(channel: string, listener: BridgeListener): void;
  send(channel: string, ...args: unknown[]): void;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Blocks the page until the shell has answered; for the few reads that cannot wait. */
  sendSync(channel: string, ...args: unknown[]): unknown;
  /** What the shell has published under that name: a value, a function or an object of functions. */
  getGlobal(name: string): unknown;
  /** Blocks. The own window has the page's id. */
  windowById(id: number): WindowRef | undefined;
  /** Where dropped, pasted or chosen files lie on the disk; "" for a file that a script has made. */
  filePaths(files: readonly object[]): Promise<readonly string[]>;
}
