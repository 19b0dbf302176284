import { eventMask, type XClient, type XEvent, type XScreen } from "x11";
import type { Undo } from "@/common/cleanup";
import { Events } from "@/common/events";
import { NewWindows, type WindowClaim } from "@/desktop/chromium/newWindows";
import type { SizeLimits, WindowState } from "@/desktop/desktopWindow";
import { openXClient } from "@/desktop/openXClient";
import type { Rect } from "@/desktop/types";

const atomNames = [
  "_MOTIF_WM_HINTS",
  "_NET_ACTIVE_WINDOW",
  "_NET_CURRENT_DESKTOP",
  "_NET_SUPPORTING_WM_CHECK",
  "_NET_WM_DESKTOP",
  "_NET_WM_ICON",
  "_NET_WM_PID",
  "_NET_WM_STATE",
  "_NET_WM_STATE_ABOVE",
  "_NET_WM_STATE_FULLSCREEN",
  "_NET_WM_STATE_HIDDEN",
  "_NET_WM_STATE_MAXIMIZED_HORZ",
  "_NET_WM_STATE_MAXIMIZED_VERT",
  "_NET_WM_STATE_MODAL",
  "_NET_WM_STATE_SKIP_PAGER",
  "_NET_WM_STATE_SKIP_TASKBAR",
  "_NET_WM_WINDOW_TYPE",
  "_NET_WM_WINDOW_TYPE_DIALOG",
  "_NET_WORKAREA",
  "WM_CHANGE_STATE",
  "WM_WINDOW_ROLE",
] as const;
type AtomName = (typeof atomNames)[number];

/** Numbers that every X server knows. */
const predefined = {
  anyType: 0,
  ATOM: 4,
  CARDINAL: 6,
  WINDOW: 33,
  WM_NORMAL_HINTS: 40,
  WM_SIZE_HINTS: 41,
  WM_TRANSIENT_FOR: 68,
} as const;

export type WantedStates = { readonly isMaximized: boolean; readonly isFullScreen: boolean; readonly isOnTop: boolean };

type WantedWindow = {
  readonly bounds: Rect;
  readonly states: WantedStates;
  /** In the taskbar and in lists of windows. */
  readonly isListed: boolean;
  /** The window that has to wait while this one is there. */
  readonly owner: number | undefined;
};

/** Of a window that stands on all of them. */
const everyDesktop = 0xffffffff;

const settleMs = 15;
const nobodyMs = 250;

type XEvents = {
  changed: (window: number, state: Omit<WindowState, "isFocused">) => void;
  /** The window that has the focus, whosever it is. */
  active: (window: number) => void;
  /** The screen is no longer there: the user has logged out. */
  gone: () => void;
};

/**
 * Our half of what a browser window is to the window manager: Chromium creates the windows, we hide, show and dress them.
 * One connection, and nothing is polled.
 */
export class XDisplay {
  /** Pixels of the screen to one of a page. All places and sizes outside of this class are those of pages. */
  scale = 1;
  private readonly events = new Events<XEvents>();
  private readonly changing = new Set<number>();
  /** Windows by the frames around them. A window manager may move the frame after its last word to the window. */
  private readonly framed = new Map<number, number>();
  private readonly newWindows: NewWindows;
  private readonly icons = new Map<number, Buffer>();
  /** On which desktop windows stand, those that have one. */
  private readonly desktops = new Map<number, number>();
  private currentDesktop: number | undefined;
  /** All screens together. */
  private sizePixels: { readonly width: number; readonly height: number };
  private workAreaPixels: Rect;
  /** Without one nobody minimises, maximises or hands on the focus. It may come later than we. */
  private hasWindowManager = false;
  private isClosed = false;

  private constructor(
    private readonly client: XClient,
    private readonly screen: XScreen,
    private readonly atoms: Readonly<Record<AtomName, number>>,
  ) {
    this.sizePixels = { width: screen.pixel_width, height: screen.pixel_height };
    this.workAreaPixels = { x: 0, y: 0, ...this.sizePixels };
    this.newWindows = new NewWindows(
      client,
      screen.root,
      (window, property) => readProperty(client, window, atoms[property]),
      (window) => this.withdraw(window),
    );
  }

  static async connect(display: string | undefined): Promise<XDisplay> {
    const options = { ...(display === undefined ? {} : { display }), disableBigRequests: true, shm: false };
    const { client, screen } = await openXClient(options);
    client.on("error", () => {}); // a window that is gone; nothing else can fail here
    const numbers = await Promise.all(
      atomNames.map(async (name) => [name, await ask<number>((reply) => client.InternAtom(false, name, reply))] as const),
    );
    const atoms = Object.fromEntries(numbers) as Record<AtomName, number>;
    const root = screen[0]!;
    const x = new XDisplay(client, root, atoms);
    client.on("event", (event: XEvent) => x.receive(event));
    client.stream.on("close", () => {
      if (!x.isClosed) x.events.emit("gone");
    });
    client.ChangeWindowAttributes(root.root, { eventMask: eventMask.SubstructureNotify | eventMask.PropertyChange });
    await Promise.all([x.readScreen(), x.readManager(), x.readCurrentDesktop()]);
    return x;
  }

  on<E extends keyof XEvents>(name: E, handler: XEvents[E]): Undo {
    return this.events.on(name, handler);
  }

  get size(): { readonly width: number; readonly height: number } {
    return scaled({ x: 0, y: 0, ...this.sizePixels }, 1 / this.scale);
  }

  get workArea(): Rect {
    return scaled(this.workAreaPixels, 1 / this.scale);
  }

  /** The next page window of a browser process. It stays unseen until `show`. */
  claimNext(): WindowClaim {
    return this.newWindows.claimNext();
  }

  /** Brings a window to the screen, in front and with the focus. */
  show(window: number, { bounds, states, isListed, owner }: WantedWindow): void {
    this.newWindows.release(window);
    this.place(window, bounds);
    // The window manager reads the property as it takes the window over, and has removed it when the window was hidden.
    const { _NET_WM_STATE_ABOVE: above, _NET_WM_STATE_FULLSCREEN: fullScreen } = this.atoms;
    const wanted = [
      ...(states.isOnTop ? [above] : []),
      ...(states.isFullScreen ? [fullScreen] : []),
      ...(states.isMaximized ? this.maximized : []),
      ...(isListed ? [] : [this.atoms._NET_WM_STATE_SKIP_TASKBAR, this.atoms._NET_WM_STATE_SKIP_PAGER]),
      ...(owner === undefined ? [] : [this.atoms._NET_WM_STATE_MODAL]),
    ];
    this.client.ChangeProperty(0, window, this.atoms._NET_WM_STATE, predefined.ATOM, 32, numbers(...wanted));
    if (owner !== undefined) {
      const { _NET_WM_WINDOW_TYPE: type, _NET_WM_WINDOW_TYPE_DIALOG: dialog } = this.atoms;
      this.client.ChangeProperty(0, window, type, predefined.ATOM, 32, numbers(dialog));
      this.client.ChangeProperty(0, window, predefined.WM_TRANSIENT_FOR, predefined.WINDOW, 32, numbers(owner));
    }
    this.client.MapWindow(window);
    this.activate(window);
  }

  /** Out of taskbar and window list too; the page goes on. */
  hide(window: number): void {
    if (!this.newWindows.holds(window)) this.withdraw(window);
  }

  /** Restores a minimised window too. */
  activate(window: number): void {
    if (this.hasWindowManager) {
      const desktop = this.desktops.get(window) ?? everyDesktop;
      // Not every window manager goes there by itself.
      if (desktop !== everyDesktop && desktop !== this.currentDesktop)
        this.tell(this.screen.root, "_NET_CURRENT_DESKTOP", desktop, 0);
      this.tell(window, "_NET_ACTIVE_WINDOW", 2, 0, 0); // 2: the user wants it, so that no rule against stealing the focus applies
      return;
    }
    this.client.ConfigureWindow(window, { stackMode: 0 });
    this.client.SetInputFocus(window, 2);
    this.events.emit("active", window);
  }

  place(window: number, bounds: Rect): void {
    const { x, y, width, height } = scaled(bounds, this.scale);
    this.client.ConfigureWindow(window, { x, y, width: Math.max(1, width), height: Math.max(1, height) });
  }

  minimize(window: number): void {
    this.tell(window, "WM_CHANGE_STATE", 3);
  }

  setMaximized(window: number, on: boolean): void {
    this.tell(window, "_NET_WM_STATE", Number(on), ...this.maximized, 2);
  }

  setFullScreen(window: number, on: boolean): void {
    this.tell(window, "_NET_WM_STATE", Number(on), this.atoms._NET_WM_STATE_FULLSCREEN, 0, 2);
  }

  setOnTop(window: number, on: boolean): void {
    this.tell(window, "_NET_WM_STATE", Number(on), this.atoms._NET_WM_STATE_ABOVE, 0, 2);
  }

  /** Stays when the browser puts the small one of the page in its place. */
  setIcon(window: number, pixels: Buffer): void {
    this.icons.set(window, pixels);
    this.client.ChangeProperty(0, window, this.atoms._NET_WM_ICON, predefined.CARDINAL, 32, pixels);
  }

  /** Without a frame the page draws its own title bar. */
  setFrame(window: number, on: boolean): void {
    const hints = this.atoms._MOTIF_WM_HINTS;
    this.client.ChangeProperty(0, window, hints, hints, 32, numbers(2, 0, Number(on), 0, 0));
  }

  setLimits(window: number, { minimum, maximum }: SizeLimits): void {
    const [userPosition, minimumSize, maximumSize, gravity] = [1, 16, 32, 512];
    const pixels = (size: number): number => Math.min(Math.round(size * this.scale), 32_767);
    const flags = userPosition | minimumSize | maximumSize | gravity;
    const outOfUse = [0, 0, 0, 0];
    const sizes = [minimum.width, minimum.height, maximum.width, maximum.height].map(pixels);
    const steps = [0, 0, 0, 0, 0, 0, 0, 0];
    const gravityStatic = 10; // places are those of the page, whatever the frame
    const hints = numbers(flags, ...outOfUse, ...sizes, ...steps, gravityStatic);
    this.client.ChangeProperty(0, window, predefined.WM_NORMAL_HINTS, predefined.WM_SIZE_HINTS, 32, hints);
  }

  close(): void {
    this.isClosed = true;
    this.client.terminate();
  }

  private withdraw(window: number): void {
    this.desktops.delete(window);
    this.client.UnmapWindow(window);
    const unmapNotify = Buffer.alloc(32);
    unmapNotify[0] = 18;
    unmapNotify.writeUInt32LE(this.screen.root, 4);
    unmapNotify.writeUInt32LE(window, 8);
    this.sendToRoot(unmapNotify);
  }

  private get maximized(): [number, number] {
    return [this.atoms._NET_WM_STATE_MAXIMIZED_VERT, this.atoms._NET_WM_STATE_MAXIMIZED_HORZ];
  }

  private receive(event: XEvent): void {
    this.newWindows.receive(event);
    if (event.name === "ReparentNotify" && event.parent !== this.screen.root) this.framed.set(event.parent!, event.wid);
    if (event.name === "DestroyNotify") for (const known of [this.framed, this.icons, this.desktops]) known.delete(event.wid);
    if (event.name === "ConfigureNotify") {
      const { wid1: changed = event.wid } = event;
      const window = this.framed.get(changed) ?? changed;
      this.afterwards(window, () => this.readState(window));
    }
    if (event.name === "PropertyNotify") this.noticeProperty(event.wid, event.atom);
  }

  private noticeProperty(window: number, atom: number | undefined): void {
    if (window === this.screen.root) {
      if (atom === this.atoms._NET_ACTIVE_WINDOW) this.afterwards(window, () => this.readActive());
      if (atom === this.atoms._NET_CURRENT_DESKTOP) void this.readCurrentDesktop();
      if (atom === this.atoms._NET_WORKAREA) void this.readScreen();
      if (atom === this.atoms._NET_SUPPORTING_WM_CHECK) void this.readManager();
    } else if (atom === this.atoms._NET_WM_STATE) this.afterwards(window, () => this.readState(window));
    else if (atom === this.atoms._NET_WM_DESKTOP) void this.readDesktop(window);
    else if (atom === this.atoms._NET_WM_ICON) void this.keepIcon(window);
  }

  private async keepIcon(window: number): Promise<void> {
    const icon = this.icons.get(window);
    if (!icon) return;
    const [width] = await this.read(window, this.atoms._NET_WM_ICON);
    if (width !== icon.readUInt32LE()) this.setIcon(window, icon);
  }

  private async readActive(isSecondLook = false): Promise<void> {
    const [window = 0] = await this.read(this.screen.root, this.atoms._NET_ACTIVE_WINDOW);
    // Nobody has the focus for a moment while it changes hands, and even when it stays where it is.
    if (window === 0 && !isSecondLook) setTimeout(() => void this.readActive(true), nobodyMs);
    else this.events.emit("active", window);
  }

  private async readCurrentDesktop(): Promise<void> {
    [this.currentDesktop] = await this.read(this.screen.root, this.atoms._NET_CURRENT_DESKTOP);
  }

  private async readDesktop(window: number): Promise<void> {
    const [desktop] = await this.read(window, this.atoms._NET_WM_DESKTOP);
    if (desktop === undefined) this.desktops.delete(window);
    else this.desktops.set(window, desktop);
  }

  private async readManager(): Promise<void> {
    this.hasWindowManager = (await this.read(this.screen.root, this.atoms._NET_SUPPORTING_WM_CHECK)).length > 0;
  }

  private async readScreen(): Promise<void> {
    const { root } = this.screen;
    this.sizePixels = await ask<{ width: number; height: number }>((reply) => this.client.GetGeometry(root, reply));
    const [x, y, width, height] = await this.read(this.screen.root, this.atoms._NET_WORKAREA);
    if (x !== undefined && y !== undefined && width && height) this.workAreaPixels = { x, y, width, height };
  }

  /** The window manager changes things in several steps, the focus by way of nobody; only the outcome counts. */
  private afterwards(window: number, read: () => Promise<void>): void {
    if (this.changing.has(window)) return;
    this.changing.add(window);
    setTimeout(() => {
      this.changing.delete(window);
      void read();
    }, settleMs);
  }

  private async readState(window: number): Promise<void> {
    const { client, atoms } = this;
    const [place, size, states] = await Promise.all([
      ask<{ destX: number; destY: number }>((reply) => client.TranslateCoordinates(window, this.screen.root, 0, 0, reply)),
      ask<{ width: number; height: number }>((reply) => client.GetGeometry(window, reply)),
      this.read(window, atoms._NET_WM_STATE),
    ]).catch(() => []); // the window is gone
    if (!place || !size || !states) return;
    this.events.emit("changed", window, {
      bounds: scaled({ x: place.destX, y: place.destY, width: size.width, height: size.height }, 1 / this.scale),
      isMinimized: states.includes(atoms._NET_WM_STATE_HIDDEN),
      isMaximized: states.includes(atoms._NET_WM_STATE_MAXIMIZED_VERT),
      isFullScreen: states.includes(atoms._NET_WM_STATE_FULLSCREEN),
    });
  }

  private async read(window: number, property: number): Promise<number[]> {
    const data = await readProperty(this.client, window, property);
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(4 * at));
  }

  /** A request to the window manager. */
  private tell(window: number, type: AtomName, ...data: number[]): void {
    const message = Buffer.alloc(32);
    message[0] = 33;
    message[1] = 32;
    message.writeUInt32LE(window, 4);
    message.writeUInt32LE(this.atoms[type], 8);
    numbers(...data).copy(message, 12);
    this.sendToRoot(message);
  }

  private sendToRoot(event: Buffer): void {
    this.client.SendEvent(this.screen.root, 0, eventMask.SubstructureNotify | eventMask.SubstructureRedirect, event);
  }
}

function scaled({ x, y, width, height }: Rect, factor: number): Rect {
  const round = (value: number): number => Math.round(value * factor);
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}

/** What the server answers. */
export function ask<T>(request: (reply: (error: Error | null | undefined, value: T) => boolean) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    request((error, value) => {
      if (error) reject(error);
      else resolve(value);
      return true; // handled
    });
  });
}

/** Empty when the window has no such property, or is gone. */
async function readProperty(client: XClient, window: number, property: number): Promise<Buffer> {
  try {
    const { data } = await ask<{ data: Buffer }>((reply) =>
      client.GetProperty(0, window, property, predefined.anyType, 0, 1_000, reply),
    );
    return data;
  } catch {
    return Buffer.alloc(0);
  }
}

function numbers(...values: number[]): Buffer {
  const buffer = Buffer.alloc(4 * values.length);
  values.forEach((value, at) => buffer.writeInt32LE(value | 0, 4 * at));
  return buffer;
}
