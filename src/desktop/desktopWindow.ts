import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import type { AppWindow, Page, Rect, WindowEvents, WindowOptions } from "@/desktop/types";

/** What a window looks like on the screen, as far as others than the shell can change it. */
export type WindowState = {
  readonly bounds: Rect;
  readonly isFocused: boolean;
  readonly isMinimized: boolean;
  readonly isMaximized: boolean;
  readonly isFullScreen: boolean;
};

export type SizeLimits = { readonly minimum: Size; readonly maximum: Size };
export type Size = { readonly width: number; readonly height: number };

/**
 * The window on the screen behind an `AppWindow`. Commands come in the order given, perhaps before it exists; what became
 * of them goes back through `DesktopWindow.report`.
 */
export interface Surface {
  /** The first call: where to report. */
  attach(window: DesktopWindow): void;
  /** Puts the window on the screen, in front and with the focus. */
  show(): void;
  hide(): void;
  /** In front and with the focus, restored when it was minimised. */
  activate(): void;
  place(bounds: Rect): void;
  setMinimized(on: boolean): void;
  setMaximized(on: boolean): void;
  setFullScreen(on: boolean): void;
  setOnTop(on: boolean): void;
  /** Both sizes the same: the user can't change it. */
  setLimits(limits: SizeLimits): void;
  setTitle(title: string): void;
  setIcon(file: string): void;
  /** Takes the window away without asking the page. */
  close(): void;
  nativeHandle(): string | undefined;
}

const changeEvents = {
  isFocused: ["focus", "blur"],
  isMinimized: ["minimize", "restore"],
  isMaximized: ["maximize", "unmaximize"],
  isFullScreen: ["enterFullScreen", "leaveFullScreen"],
} as const satisfies Partial<Record<keyof WindowState, readonly [keyof WindowEvents, keyof WindowEvents]>>;

/** Who keeps the list of windows. */
export interface WindowOwner {
  /** The screen without panels: where a window is centred. */
  workArea(): Rect;
  /** The mirror has changed; no listener of the window has heard of it yet. */
  changed(window: DesktopWindow): void;
  ended(window: DesktopWindow): void;
}

const nextTurn = setImmediate; // taken at load: a test's false clock must not hold back the desktop's events

/** The window that the shell holds, whatever draws it: a mirror that answers at once, and the rules of opening and closing. */
export class DesktopWindow implements AppWindow {
  appId: string;
  private readonly events = new Events<WindowEvents>();
  /** Events of the turn in which the window was created: its creator has no listeners yet. */
  private held: Array<() => void> | undefined = [];
  private state: WindowState;
  /** Where it returns to from being maximised or in full screen. */
  private usualBounds: Rect;
  private limits: SizeLimits;
  private isResizable: boolean;
  private isFullScreenable: boolean;
  private isCentred: boolean;
  private isShown = false;
  private isGone = false;

  constructor(
    readonly id: number,
    readonly page: Page,
    private readonly surface: Surface,
    private readonly options: WindowOptions,
    private readonly owner: WindowOwner,
  ) {
    surface.attach(this);
    this.appId = options.appId ?? "";
    this.isResizable = options.resizable ?? true;
    this.isFullScreenable = options.fullscreenable ?? true;
    const { minWidth = 0, minHeight = 0, maxWidth = Infinity, maxHeight = Infinity } = options;
    this.limits = { minimum: { width: minWidth, height: minHeight }, maximum: { width: maxWidth, height: maxHeight } };
    this.isCentred = options.x === undefined && options.y === undefined;
    const { x = 0, y = 0, width = 800, height = 600 } = options;
    const bounds = this.placeOnScreen({ x, y, width, height });
    this.state = { bounds, isFocused: false, isMinimized: false, isMaximized: false, isFullScreen: false };
    this.usualBounds = bounds;
    surface.place(bounds);
    this.applyLimits();
    if (options.title !== undefined) surface.setTitle(options.title);
    if (options.icon !== undefined) surface.setIcon(options.icon);
    nextTurn(() => {
      const events = this.held ?? [];
      this.held = undefined;
      for (const event of events) event();
    });
  }

  on<E extends keyof WindowEvents>(name: E, handler: WindowEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  show(): void {
    if (this.isGone) return;
    const wasShown = this.isShown;
    this.isShown = true;
    if (!wasShown) this.owner.changed(this);
    this.surface.show();
    if (!wasShown) this.emit("show");
  }

  hide(): void {
    if (this.isGone || !this.isShown) return;
    this.isShown = false;
    this.surface.hide();
    this.report({ isFocused: false });
    this.emit("hide");
  }

  focus(): void {
    if (!this.isGone && this.isShown) this.surface.activate();
  }

  raise(): void {
    this.focus();
  }

  close(): void {
    if (this.isGone) return;
    let isRefused = false;
    this.events.emit("close", { cancel: () => (isRefused = true) });
    if (!isRefused) this.destroy();
  }

  destroy(): void {
    if (this.isGone) return;
    this.surface.close();
    this.markGone();
  }

  /** Closes for good: listeners learn of it and can't refuse. Also for a window that is gone already. */
  end(): void {
    if (this.isGone) return;
    this.events.emit("close", { cancel() {} });
    this.destroy();
  }

  minimize(): void {
    if (!this.isGone && this.options.minimizable !== false) this.surface.setMinimized(true);
  }

  restore(): void {
    if (!this.isGone) this.surface.setMinimized(false);
  }

  maximize(): void {
    if (!this.isGone && this.canMaximize()) this.surface.setMaximized(true);
  }

  unmaximize(): void {
    if (!this.isGone) this.surface.setMaximized(false);
  }

  canMaximize(): boolean {
    return this.isResizable && this.options.maximizable !== false;
  }

  canResize(): boolean {
    return this.isResizable && !this.state.isMaximized && !this.state.isFullScreen;
  }

  center(): void {
    this.setBounds({ ...this.state.bounds, ...this.centred(this.state.bounds) });
    this.isCentred = true;
  }

  /** For the surface: the screen is known better now than when the window was asked for, or has become smaller. */
  placeAgain(): void {
    const { isCentred } = this;
    const bounds = this.placeOnScreen(this.usualBounds);
    this.setBounds(bounds);
    this.usualBounds = bounds; // also of a window that opens maximised
    this.isCentred = isCentred;
    this.applyLimits();
  }

  setAlwaysOnTop(on: boolean): void {
    if (!this.isGone) this.surface.setOnTop(on);
  }

  setFullScreen(on: boolean): void {
    if (!this.isGone && (!on || this.isFullScreenable)) this.surface.setFullScreen(on);
  }

  setResizable(on: boolean): void {
    this.isResizable = on;
    this.applyLimits();
    this.owner.changed(this);
  }

  setFullScreenable(on: boolean): void {
    this.isFullScreenable = on;
  }

  setMinimumSize(width: number, height: number): void {
    this.limits = { ...this.limits, minimum: { width, height } };
    this.applyLimits();
  }

  setMaximumSize(width: number, height: number): void {
    // 0 takes the limit away
    this.limits = { ...this.limits, maximum: { width: width || Infinity, height: height || Infinity } };
    this.applyLimits();
  }

  setSize(width: number, height: number): void {
    this.setBounds({ ...this.state.bounds, width, height });
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ ...this.state.bounds, x, y });
  }

  setBounds(bounds: Rect): void {
    if (this.isGone) return;
    this.isCentred = false;
    const wanted = { x: Math.round(bounds.x), y: Math.round(bounds.y), ...this.fit(bounds) };
    if (!this.isResizable) this.surface.setLimits({ minimum: wanted, maximum: wanted });
    this.surface.place(wanted);
    this.report({ bounds: wanted });
  }

  setTitle(title: string): void {
    if (!this.isGone) this.surface.setTitle(title);
  }

  setIcon(file: string): void {
    if (!this.isGone) this.surface.setIcon(file);
  }

  /** Windows groups its taskbar buttons by it; elsewhere nobody asks. */
  setAppUserModelId(): void {}

  bounds(): Rect {
    return this.state.bounds;
  }

  normalBounds(): Rect {
    return this.usualBounds;
  }

  isDestroyed(): boolean {
    return this.isGone;
  }

  isVisible(): boolean {
    return this.isShown;
  }

  isFocused(): boolean {
    return this.state.isFocused;
  }

  isMinimized(): boolean {
    return this.state.isMinimized;
  }

  isMaximized(): boolean {
    return this.state.isMaximized;
  }

  isFullScreen(): boolean {
    return this.state.isFullScreen;
  }

  nativeHandle(): string {
    return this.surface.nativeHandle() ?? String(this.id);
  }

  /** For the surface and the page: what has happened to the window. The mirror is right before the first listener runs. */
  report(change: Partial<WindowState>): void {
    if (this.isGone) return;
    const before = this.state;
    this.state = { ...before, ...change };
    if (!this.state.isMaximized && !this.state.isFullScreen) this.usualBounds = this.state.bounds;
    this.owner.changed(this);
    const { bounds } = this.state;
    if (bounds.width !== before.bounds.width || bounds.height !== before.bounds.height) this.emit("resize");
    if (bounds.x !== before.bounds.x || bounds.y !== before.bounds.y) this.emit("move");
    for (const [name, [on, off]] of Object.entries(changeEvents) as Array<[keyof typeof changeEvents, [never, never]]>)
      if (this.state[name] !== before[name]) this.emit(this.state[name] ? on : off);
  }

  /** For the surface and the page: events without a state. */
  emit(name: Exclude<keyof WindowEvents, "close" | "closed">): void {
    if (this.held) this.held.push(() => this.events.emit(name));
    else this.events.emit(name);
  }

  private markGone(): void {
    this.report({ isFocused: false });
    this.isGone = true;
    this.isShown = false;
    this.owner.ended(this);
    this.events.emit("closed");
  }

  private applyLimits(): void {
    if (this.isGone) return;
    const { width, height } = this.state.bounds;
    const size = { width, height };
    this.surface.setLimits(this.isResizable ? this.limits : { minimum: size, maximum: size });
    const fitting = this.fit(size);
    if (fitting.width !== width || fitting.height !== height) this.setBounds({ ...this.state.bounds, ...fitting });
  }

  /** The nearest size that the limits allow. */
  fit({ width, height }: Size): Size {
    const { minimum, maximum } = this.limits;
    const between = (low: number, value: number, high: number): number => Math.max(low, Math.min(Math.round(value), high));
    return { width: between(minimum.width, width, maximum.width), height: between(minimum.height, height, maximum.height) };
  }

  /** A window opens with all of it on the screen, even where that is smaller than its least size. */
  private placeOnScreen({ x, y, ...size }: Rect): Rect {
    const area = this.owner.workArea();
    const { minimum, maximum } = this.limits;
    this.limits = { minimum: smaller(minimum, area), maximum };
    const { width, height } = smaller(this.fit(size), area);
    if (this.isCentred) return { ...this.centred({ width, height }), width, height };
    const within = (from: number, start: number, end: number): number => Math.max(from, Math.min(start, end));
    const [right, bottom] = [area.x + area.width - width, area.y + area.height - height];
    return { x: within(area.x, x, right), y: within(area.y, y, bottom), width, height };
  }

  private centred({ width, height }: Size): { x: number; y: number } {
    const area = this.owner.workArea();
    const middle = (from: number, space: number, size: number): number => from + Math.max(0, Math.round((space - size) / 2));
    return { x: middle(area.x, area.width, width), y: middle(area.y, area.height, height) };
  }
}

const smaller = (one: Size, other: Size): Size => ({
  width: Math.min(one.width, other.width),
  height: Math.min(one.height, other.height),
});
