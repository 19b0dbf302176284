/*
 * Shows an icon in the desktop's panel by making a small X window and asking the tray, found as
 * the owner of a selection, to take it in. The constructor listens before the first docking, and a
 * tray that announces itself later is docked into with a fresh window. Docking and changes of size
 * both end in a repaint, which asks the caller for pixels of the current size. The window and its
 * size are shared state that tells whether a drawing or an event still concerns the icon.
 */
import type { XEvent } from "x11";
import { type Pixels, XPictures } from "@/desktop/chromium/xPicture";
import { ask } from "@/desktop/chromium/x11";
import { XSelection } from "@/desktop/system/xSelection";

type TrayEvents = {
  /** In pixels of the screen. */
  readonly onPress: (button: number, x: number, y: number) => void;
  /** For a square of that side. */
  readonly draw: (size: number) => Promise<Pixels | undefined>;
};

const startSize = 24;
const [structureNotify, buttonPress] = [0x20000, 4];

/** An icon in the panel of the desktop. One that has no tray yet, or starts anew, gets it as soon as it has. */
export class XTrayIcon {
  private window: number | undefined;
  private size = 0;

  private constructor(
    private readonly x: XSelection,
    private readonly atoms: Readonly<Record<"tray" | "opcode" | "embed" | "manager", number>>,
    private readonly pictures: XPictures,
    private readonly events: TrayEvents,
  ) {
    x.client.on("event", (event: XEvent) => this.receive(event));
    x.client.ChangeWindowAttributes(x.root, { eventMask: structureNotify }); // where a new tray announces itself
  }

  static async show(display: string, events: TrayEvents): Promise<XTrayIcon> {
    const x = await XSelection.connect(display, "_NET_SYSTEM_TRAY_S0");
    const [tray, opcode, embed, manager] = await Promise.all(
      ["_NET_SYSTEM_TRAY_S0", "_NET_SYSTEM_TRAY_OPCODE", "_XEMBED_INFO", "MANAGER"].map((name) => x.atom(name)),
    );
    const atoms = { tray: tray!, opcode: opcode!, embed: embed!, manager: manager! };
    const icon = new XTrayIcon(x, atoms, await XPictures.open(x.client, x.root), events);
    await icon.dock();
    return icon;
  }

  async repaint(): Promise<void> {
    const { window, size } = this;
    if (window === undefined) return;
    const pixels = await this.events.draw(size);
    // Drawing takes time, and the window or its size may change meanwhile. If the size goes from
    // 24 to 32 during a draw, the 24-pixel picture is dropped and the repaint for 32 puts up its
    // own.
    if (pixels && window === this.window && size === this.size) this.pictures.paint(window, pixels);
  }

  close(): void {
    this.x.close(); // the window goes with it
  }

  private async dock(): Promise<void> {
    const { client, root } = this.x;
    const owner = await ask<number>((reply) => client.GetSelectionOwner(this.atoms.tray, reply));
    // No tray owns the selection: nothing is made, and a later announcement leads here again.
    if (owner === 0) return;
    if (this.window !== undefined) client.DestroyWindow(this.window);
    this.window = client.AllocID();
    this.size = startSize;
    const eventMask = structureNotify | buttonPress;
    client.CreateWindow(this.window, root, 0, 0, startSize, startSize, 0, 0, 1, 0, { eventMask });
    const [version, wantsToBeSeen] = [0, 1];
    const info = Buffer.from(Uint32Array.of(version, wantsToBeSeen).buffer);
    client.ChangeProperty(0, this.window, this.atoms.embed, this.atoms.embed, 32, info);
    const requestDock = 0;
    client.SendClientMessage(owner, owner, this.atoms.opcode, 32, [0, requestDock, this.window, 0, 0], 0);
    await this.repaint();
  }

  private receive(event: XEvent): void {
    const { name, wid1: window = event.wid, width = 0, height = 0, keycode: button = 0, rootx = 0, rooty = 0 } = event;
    if (name === "ClientMessage" && event.message_type === this.atoms.manager) this.dock().catch(() => {}); // it has gone again
    // The announcement above is not about the icon's window, so it has to be handled before this
    // drops it.
    if (window !== this.window) return;
    if (name === "ButtonPress") this.events.onPress(button, rootx, rooty);
    // The tray has gone, and left its icons on the bare screen.
    if (name === "ReparentNotify" && event.parent === this.x.root) this.x.client.UnmapWindow(window);
    // The picture is square, so the shorter side counts: 30 by 22 gives 22. A mere move repaints
    // nothing.
    if (name === "ConfigureNotify" && Math.min(width, height) !== this.size) {
      this.size = Math.min(width, height);
      void this.repaint();
    }
  }
}
