import { setTimeout as sleep } from "node:timers/promises";
import type { XEvent, XPointer } from "x11";
import { type Pixels, XPictures } from "@/desktop/chromium/xPicture";
import { ask } from "@/desktop/chromium/x11";
import { XSelection } from "@/desktop/system/xSelection";

const stepMs = 16;
/** How long the window under the pointer may think about a place, and about what it was given. */
const answerLimitMs = 5_000;
const takeLimitMs = 10_000;
const secondThoughtMs = 500;
const firstButton = 0x100;
const escapeKey = 9;
const newestVersion = 5;
/** Right below the pointer. */
const pictureGap = 12;

const messages = ["Enter", "Position", "Status", "Leave", "Drop", "Finished"] as const;
type Message = (typeof messages)[number];
type Place = Pick<XPointer, "rootX" | "rootY">;
/** A window that takes what is dragged, and how much of the protocol it knows. */
type Taker = { readonly window: number; readonly version: number };
type Atoms = Readonly<Record<Message | "Aware" | "ActionList" | "ActionCopy" | "ActionMove", number>>;

/**
 * Carries content on the pointer into the windows of any program, by the protocol that they all follow. The browser holds the
 * pointer meanwhile, so we look where it is.
 */
export class XDrag {
  private target: DropTarget | undefined;

  private constructor(
    private readonly selection: XSelection,
    private readonly atoms: Atoms,
    private readonly pictures: XPictures,
    private readonly isOwn: (window: number) => boolean,
  ) {
    selection.client.on("event", (event: XEvent) => this.receive(event));
  }

  static async connect(display: string, isOwn: (window: number) => boolean): Promise<XDrag> {
    const selection = await XSelection.connect(display, "XdndSelection");
    const names = [...messages, "Aware", "ActionList", "ActionCopy", "ActionMove"] as const;
    const numbers = await Promise.all(names.map(async (name) => [name, await selection.atom(`Xdnd${name}`)] as const));
    const pictures = await XPictures.open(selection.client, selection.root);
    return new XDrag(selection, Object.fromEntries(numbers) as Atoms, pictures, isOwn);
  }

  /** Ends at once when the button is up already. At most three kinds of content. */
  async carry(offers: ReadonlyMap<string, Buffer>, picture: Pixels | undefined): Promise<void> {
    const { selection } = this;
    if (!isHeld(await this.pointerIn(selection.root))) return;
    await selection.own(offers);
    const types = await Promise.all([...offers.keys()].map((name) => selection.atom(name)));
    const pictureWindow = picture && this.showPicture(picture);
    try {
      const isDropped = await this.follow(types, pictureWindow);
      if (isDropped) await this.target?.drop();
      else this.target?.leave();
    } finally {
      this.target = undefined;
      if (pictureWindow !== undefined) selection.client.DestroyWindow(pictureWindow);
    }
  }

  close(): void {
    this.selection.close();
  }

  /** Until the button is up; false when the user has thought better of it. */
  private async follow(types: readonly number[], pictureWindow: number | undefined): Promise<boolean> {
    const { client, root } = this.selection;
    for (;;) {
      const pointer = await this.pointerIn(root);
      const { rootX, rootY } = pointer;
      if (pictureWindow !== undefined)
        client.ConfigureWindow(pictureWindow, { x: rootX + pictureGap, y: rootY + pictureGap, stackMode: 0 });
      const taker = await this.findTaker(pointer.child);
      if (taker?.window !== this.target?.window) {
        this.target?.leave();
        this.target = taker && this.enter(taker, types);
      }
      this.target?.move(pointer);
      if (!isHeld(pointer)) return true;
      if (await this.isEscapeDown()) return false;
      await sleep(stepMs);
    }
  }

  private enter({ window, version }: Taker, types: readonly number[]): DropTarget {
    const { client, window: source } = this.selection;
    const { ActionList, ActionCopy, ActionMove } = this.atoms;
    // A file manager that may move would take the member's file out of its folder, and so from all colleagues.
    const actions = this.isOwn(window) ? [ActionCopy, ActionMove] : [ActionCopy];
    client.ChangeProperty(0, source, ActionList, 4, 32, Buffer.from(Uint32Array.from(actions).buffer));
    const tell = (message: Message, ...data: number[]): void =>
      client.SendClientMessage(window, window, this.atoms[message], 32, [source, ...data, 0, 0, 0, 0].slice(0, 5), 0);
    tell("Enter", Math.min(version, newestVersion) << 24, ...types);
    return new DropTarget(window, ActionCopy, tell);
  }

  private receive({ name, message_type: type, data: [window, flags = 0] = [] }: XEvent): void {
    if (name !== "ClientMessage" || window !== this.target?.window) return;
    if (type === this.atoms.Status) this.target?.answered(flags % 2 === 1);
    if (type === this.atoms.Finished) this.target?.finished();
  }

  /** The window itself lies somewhere in the frame that a window manager draws around it. */
  private async findTaker(from: number): Promise<Taker | undefined> {
    const { client } = this.selection;
    try {
      for (let window = from; window !== 0; window = (await this.pointerIn(window)).child) {
        const { data } = await ask<{ data: Buffer }>((reply) => client.GetProperty(0, window, this.atoms.Aware, 0, 0, 1, reply));
        if (data.length >= 4) return { window, version: data.readUInt32LE() };
      }
    } catch {} // it has just gone
    return undefined;
  }

  private pointerIn(window: number): Promise<XPointer> {
    return ask((reply) => this.selection.client.QueryPointer(window, reply));
  }

  private async isEscapeDown(): Promise<boolean> {
    const keys = await ask<Buffer>((reply) => this.selection.client.QueryKeymap(reply));
    return (keys[escapeKey >> 3]! & (1 << (escapeKey % 8))) !== 0;
  }

  private showPicture(picture: Pixels): number {
    const { client, root } = this.selection;
    const [width, height] = [picture.readUInt32LE(0), picture.readUInt32LE(4)];
    const window = client.AllocID();
    client.CreateWindow(window, root, -width, -height, width, height, 0, 0, 1, 0, { eventMask: 0, overrideRedirect: true });
    this.pictures.paint(window, picture);
    this.pictures.letPointerThrough(window);
    client.MapWindow(window);
    return window;
  }
}

const isHeld = ({ keyMask }: XPointer): boolean => (keyMask & firstButton) !== 0;

/** A window that may take what is dragged. It is told of the next place only when it has answered to the last one. */
class DropTarget {
  private told: Place | undefined;
  private next: Place | undefined;
  private isThinking = false;
  private isWilling = false;
  private onChange: () => void = () => {};
  private hasTaken = false;

  constructor(
    readonly window: number,
    private readonly action: number,
    private readonly tell: (message: Message, ...data: number[]) => void,
  ) {}

  move({ rootX, rootY }: Place): void {
    if (this.told?.rootX === rootX && this.told.rootY === rootY) return;
    this.next = { rootX, rootY };
    if (!this.isThinking) this.tellNext();
  }

  answered(isWilling: boolean): void {
    this.isWilling = isWilling;
    this.isThinking = false;
    this.tellNext();
    this.onChange();
  }

  finished(): void {
    this.hasTaken = true;
    this.onChange();
  }

  leave(): void {
    this.tell("Leave");
  }

  async drop(): Promise<void> {
    const answered = (): Promise<void> => this.until(() => !this.isThinking, answerLimitMs);
    await answered();
    // A browser answers with what its page has said so far: nothing yet, when the pointer came fast and was let go at once.
    for (const end = performance.now() + secondThoughtMs; !this.isWilling && !this.isThinking && performance.now() < end;) {
      await sleep(stepMs);
      this.next = this.told;
      this.tellNext();
      await answered();
    }
    if (this.isThinking || !this.isWilling) return this.leave();
    this.tell("Drop", 0, 0);
    await this.until(() => this.hasTaken, takeLimitMs);
  }

  private tellNext(): void {
    const { next } = this;
    if (!next) return;
    this.told = next;
    this.next = undefined;
    this.isThinking = true;
    this.tell("Position", 0, ((next.rootX << 16) | next.rootY) >>> 0, 0, this.action);
  }

  private async until(isSo: () => boolean, limitMs: number): Promise<void> {
    if (isSo()) return;
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, limitMs);
      this.onChange = () => {
        if (!isSo()) return;
        clearTimeout(timer);
        resolve();
      };
    });
  }
}
