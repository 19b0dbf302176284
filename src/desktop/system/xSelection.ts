/*
 * Puts content on an X selection and serves it to the programs that ask. `own` takes the selection
 * for a small window made in `connect`; from then on events drive the work. A request is answered
 * from `offers` by writing to a property of the asker's window and then notifying it. Larger
 * content is only announced at first and then follows in pieces, each prompted when the asker
 * deletes the one before.
 */
import { eventMask, type XClient } from "x11";
import { openXClient } from "@/desktop/openXClient";

/**
 * Content by the name of its format; `takeOver` turns the names into atoms, by which requests ask.
 */
type Offers = ReadonlyMap<string, Buffer>;

type SelectionEvent =
  | { readonly name: "SelectionClear"; readonly selection: number }
  | {
      readonly name: "SelectionRequest";
      readonly time: number;
      readonly requestor: number;
      readonly selection: number;
      readonly target: number;
      readonly property: number;
    }
  | {
      readonly name: "PropertyNotify";
      readonly wid: number;
      readonly atom: number;
      readonly time: number;
      readonly state: number;
    }
  | { readonly name: "DestroyNotify"; readonly wid: number };
type Request = Extract<SelectionEvent, { name: "SelectionRequest" }>;

/** Numbers that every X server knows. */
const predefined = { ATOM: 4, INTEGER: 19 } as const;
const deleted = 1;
/** Larger content goes over in pieces. Well below what a request may hold. */
const pieceBytes = 128 << 10;

/** Owns one of a display's selections, such as the clipboard: keeps what was put on and hands it to every program that asks. */
export class XSelection {
  /**
   * Set once the server has confirmed it, and cleared when another program takes the selection.
   */
  isOwned = false;
  private readonly atoms = new Map<string, number>();
  private offers: ReadonlyMap<number, Buffer> = new Map();
  private ownedSince = 0;
  private onTime: ((time: number) => void) | undefined;
  private lastOwning: Promise<unknown> = Promise.resolve();
  /** What is left of a large content, by who asked and where it goes. */
  private readonly transfers = new Map<string, { readonly type: number; rest: Buffer }>();

  private constructor(
    readonly client: XClient,
    readonly root: number,
    /** Other programs know us by it. */
    readonly window: number,
    private readonly name: string,
  ) {}

  static async connect(display: string, name = "CLIPBOARD"): Promise<XSelection> {
    const { client, screen } = await openXClient({ display });
    client.on("error", () => {}); // whoever asked is gone; nothing else can fail here
    const window = client.AllocID();
    const inputOnly = 2;
    const { root } = screen[0]!;
    // Without this mask the server would not report changes to our own window, and `serverTime`
    // would never resolve.
    client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, inputOnly, 0, { eventMask: eventMask.PropertyChange });
    const selection = new XSelection(client, root, window, name);
    client.on("event", (event: SelectionEvent) => selection.receive(event));
    // Events are answered without waiting, through `known`, so these atoms must be there before
    // the first request.
    for (const known of [name, "TARGETS", "TIMESTAMP", "INCR"]) await selection.atom(known);
    return selection;
  }

  /** Resolves when other programs find the new content. Of several at once, the last one stays. */
  own(offers: Offers): Promise<void> {
    const owning = this.lastOwning.then(() => this.takeOver(offers));
    // Swallowed for the chain alone, so that the next content still gets its turn; the caller sees
    // the failure through `owning`.
    this.lastOwning = owning.catch(() => {});
    return owning;
  }

  close(): void {
    this.client.terminate();
  }

  atom(name: string): Promise<number> {
    const known = this.atoms.get(name);
    if (known !== undefined) return Promise.resolve(known);
    return new Promise((resolve, reject) => {
      this.client.InternAtom(false, name, (error, atom) => {
        if (error) return reject(error);
        this.atoms.set(name, atom);
        resolve(atom);
      });
    });
  }

  private async takeOver(offers: Offers): Promise<void> {
    const named = await Promise.all([...offers].map(async ([name, data]) => [await this.atom(name), data] as const));
    const time = await this.serverTime();
    this.client.SetSelectionOwner(this.window, this.known(this.name), time);
    // In the same run as the request for ownership, so no event can come between and be answered
    // with the old content.
    this.offers = new Map(named);
    this.ownedSince = time;
    this.isOwned = await new Promise<boolean>((resolve, reject) => {
      // The server ignores a request with an outdated time without an error, so the owner has to
      // be asked for.
      this.client.GetSelectionOwner(this.known(this.name), (error, owner) =>
        error ? reject(error) : resolve(owner === this.window),
      );
    });
  }

  private known(name: string): number {
    return this.atoms.get(name) ?? 0;
  }

  /** The server gives ownership by its own clock, which only events tell. */
  private serverTime(): Promise<number> {
    return new Promise((resolve) => {
      this.onTime = resolve;
      // Writing to a property of our own window brings a PropertyNotify that carries the server's
      // time. Ownings run one after another, so `onTime` has one waiter at a time.
      this.client.ChangeProperty(0, this.window, this.known("TIMESTAMP"), predefined.INTEGER, 32, Buffer.alloc(4));
    });
  }

  private receive(event: SelectionEvent): void {
    switch (event.name) {
      case "SelectionClear":
        this.isOwned = false;
        // Transfers under way go on, since they hold their own data.
        this.offers = new Map();
        break;
      case "SelectionRequest":
        this.answer(event);
        break;
      case "PropertyNotify":
        if (event.wid === this.window) this.onTime?.(event.time);
        else if (event.state === deleted) this.sendPiece(event.wid, event.atom);
        break;
      case "DestroyNotify":
        // The space ends the window's number: "12 " matches "12 7" but not "123 7".
        for (const key of this.transfers.keys()) if (key.startsWith(`${event.wid} `)) this.transfers.delete(key);
    }
  }

  private answer({ time, requestor, selection, target, property }: Request): void {
    const place = property || target; // old programs leave it out
    // Before the notice, since the asker reads the property as soon as that arrives.
    const isGiven = this.put(requestor, place, target);
    const notify = Buffer.alloc(32);
    notify[0] = 31;
    // Five numbers of four bytes, from byte 4 to byte 23. A 0 in place of the property tells the
    // asker that it gets nothing.
    [time, requestor, selection, target, isGiven ? place : 0].forEach((value, index) =>
      notify.writeUInt32LE(value, 4 + 4 * index),
    );
    this.client.SendEvent(requestor, 0, 0, notify);
  }

  private put(requestor: number, place: number, target: number): boolean {
    const numbers = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer);
    if (target === this.known("TARGETS")) {
      const targets = numbers(target, this.known("TIMESTAMP"), ...this.offers.keys());
      this.client.ChangeProperty(0, requestor, place, predefined.ATOM, 32, targets);
      return true;
    }
    if (target === this.known("TIMESTAMP")) {
      this.client.ChangeProperty(0, requestor, place, predefined.INTEGER, 32, numbers(this.ownedSince));
      return true;
    }
    const data = this.offers.get(target);
    if (!data) return false;
    if (data.length <= pieceBytes) {
      this.client.ChangeProperty(0, requestor, place, target, 8, data);
      return true;
    }
    // Must come before the announcement: the asker's deletion of it calls for the first piece, and
    // would go unnoticed otherwise. StructureNotify tells when the window is gone, so that its
    // transfers are dropped.
    this.client.ChangeWindowAttributes(requestor, { eventMask: eventMask.PropertyChange | eventMask.StructureNotify });
    this.transfers.set(`${requestor} ${place}`, { type: target, rest: data });
    this.client.ChangeProperty(0, requestor, place, this.known("INCR"), 32, numbers(data.length));
    return true;
  }

  /** The other side deletes a piece when it has read it; an empty one is the last. */
  private sendPiece(requestor: number, place: number): void {
    const key = `${requestor} ${place}`;
    const transfer = this.transfers.get(key);
    if (!transfer) return;
    // Of 300000 bytes, 131072 go first, then 131072, then 37856, then none.
    const piece = transfer.rest.subarray(0, pieceBytes);
    transfer.rest = transfer.rest.subarray(pieceBytes);
    // Removed with the empty piece, so that its deletion finds no transfer and starts nothing.
    if (piece.length === 0) this.transfers.delete(key);
    this.client.ChangeProperty(0, requestor, place, transfer.type, 8, piece);
  }
}
