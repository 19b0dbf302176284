import { eventMask, type XClient, type XEvent } from "x11";

/** Somebody waits for the next window of a browser process. */
export type WindowClaim = {
  /** Resolves when the browser believes that its window is to be seen. */
  readonly window: Promise<number>;
  /** The process may have begun only after the claim. */
  belongsTo(pid: number): void;
  drop(): void;
};

type Claim = { pid: number | undefined; take(window: number): void };
type Held = { readonly claim: Claim; parent: number };

/** How Chromium marks the windows that hold pages; its dialogs and menus have other marks, or none. */
const pageRoles: ReadonlySet<string> = new Set(["browser", "pop-up"]);

/**
 * Takes the browser's new windows aside, into an unseen window of ours, before it puts them on the screen: neither the user
 * nor the window manager notices them, and the focus stays where it is. The browser leaves us a tenth of a second for it; where
 * we are late, a window is taken from the screen again.
 */
export class NewWindows {
  private readonly claims = new Set<Claim>();
  /** Created while somebody waits, with their parents. Whose they are is not known yet. */
  private readonly unknown = new Map<number, number>();
  /** Ours, until they are shown. */
  private readonly held = new Map<number, Held>();
  private readonly unseen: number;

  constructor(
    private readonly client: XClient,
    private readonly root: number,
    /** Empty when the window has no such property. */
    private readonly read: (window: number, property: "WM_WINDOW_ROLE" | "_NET_WM_PID") => Promise<Buffer>,
    /** Takes a window from the window manager. */
    private readonly withdraw: (window: number) => void,
  ) {
    this.unseen = client.AllocID();
    client.CreateWindow(this.unseen, root, 0, 0, 1, 1, 0, 0, 1, 0, { eventMask: 0, overrideRedirect: true });
  }

  claimNext(): WindowClaim {
    const claim: Claim = { pid: undefined, take: () => {} };
    const window = new Promise<number>((resolve) => (claim.take = resolve));
    this.claims.add(claim);
    return { window, belongsTo: (pid) => void (claim.pid = pid), drop: () => void this.claims.delete(claim) };
  }

  /** Whether it has never been shown. */
  holds(window: number): boolean {
    return this.held.has(window);
  }

  /** Brings a window back to where a window manager finds it. */
  release(window: number): void {
    const held = this.held.get(window);
    this.held.delete(window);
    if (held?.parent !== this.unseen) return;
    this.client.UnmapWindow(window);
    this.client.ReparentWindow(window, this.root, 0, 0);
  }

  receive({ name, wid: window, parent = 0, overrideRedirect }: XEvent): void {
    const held = this.held.get(window);
    switch (name) {
      case "CreateNotify":
        if (parent !== this.root || overrideRedirect || this.claims.size === 0) break;
        this.unknown.set(window, parent);
        this.client.ChangeWindowAttributes(window, { eventMask: eventMask.StructureNotify | eventMask.PropertyChange });
        void this.examine(window); // it may have told of itself already
        break;
      case "PropertyNotify":
        void this.examine(window);
        break;
      case "ReparentNotify":
        if (held) held.parent = parent;
        if (this.unknown.has(window)) this.unknown.set(window, parent);
        break;
      case "MapNotify":
        if (held) this.appeared(window, held);
        else void this.examine(window).then(() => this.forgetStranger(window));
        break;
      case "DestroyNotify":
        this.held.delete(window);
        this.unknown.delete(window);
    }
  }

  private async examine(window: number): Promise<void> {
    if (!this.unknown.has(window)) return;
    const [role, id] = await Promise.all([this.read(window, "WM_WINDOW_ROLE"), this.read(window, "_NET_WM_PID")]);
    const parent = this.unknown.get(window);
    if (parent === undefined || id.length === 0 || !pageRoles.has(role.toString())) return;
    const claim = [...this.claims].find(({ pid }) => pid === id.readUInt32LE());
    if (!claim) return;
    this.claims.delete(claim);
    this.unknown.delete(window);
    const held = { claim, parent };
    this.held.set(window, held);
    if (parent === this.root) this.client.ReparentWindow(window, this.unseen, 0, 0);
    else this.appeared(window, held);
  }

  private appeared(window: number, { claim, parent }: Held): void {
    if (parent !== this.unseen) this.withdraw(window);
    claim.take(window);
  }

  private forgetStranger(window: number): void {
    if (this.unknown.delete(window)) this.client.ChangeWindowAttributes(window, { eventMask: 0 });
  }
}
