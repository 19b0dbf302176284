/** The few requests and events of the package "x11" that we use; it brings no types. */
declare module "x11" {
  import type { EventEmitter } from "node:events";

  // The `true` that `ask` returns marks an error as handled, so the package does not also raise it
  // as an "error" event on the client.
  type Reply<T> = (error: Error | null | undefined, value: T) => boolean | void;

  // One flat shape for all kinds of event: which optional fields are filled depends on `name`, so
  // check that first.
  export type XEvent = {
    readonly name: string;
    readonly wid: number;
    /** The window itself, where `wid` is the one that listens. */
    readonly wid1?: number;
    readonly atom?: number;
    readonly parent?: number;
    readonly overrideRedirect?: boolean;
    readonly width?: number;
    readonly height?: number;
    /** Of a pressed button, its number. */
    readonly keycode?: number;
    readonly rootx?: number;
    readonly rooty?: number;
    readonly message_type?: number;
    /**
     * In answers to a drag the first number is the window that answers. Bit 0 of the second in a
     * Status says whether it is willing: 3 means yes, 2 no.
     */
    readonly data?: readonly number[];
  };

  export type XPointer = {
    /** The window's child under the pointer, or 0. */
    readonly child: number;
    readonly rootX: number;
    readonly rootY: number;
    /** Keys and buttons that are down. */
    readonly keyMask: number;
  };

  export interface XClient extends EventEmitter {
    /** The numbers of names that are known already. */
    atoms: Readonly<Record<string, number>>;
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    /**
     * `offset` and `length` count units of four bytes: a length of 1 brings at most 4 bytes, 1_000
     * at most 4_000. Type 0 accepts any type.
     */
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<{ data: Buffer }>,
    ): void;
    /**
     * Mode 0 replaces the old value whole. With 32 bits the data must be a multiple of four bytes
     * long.
     */
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void;
    /**
     * A new event mask replaces the one this connection had on the window, so all wanted bits go
     * into one call.
     */
    ChangeWindowAttributes(window: number, values: { eventMask?: number; backgroundPixmap?: number }): void;
    /**
     * Values left out stay as they are. The server refuses a width or height of 0, hence the
     * minimum of 1 in `place`.
     */
    ConfigureWindow(
      window: number,
      values: { x?: number; y?: number; width?: number; height?: number; stackMode?: number },
    ): void;
    GetGeometry(window: number, reply: Reply<{ width: number; height: number; depth: number }>): void;
    TranslateCoordinates(from: number, to: number, x: number, y: number, reply: Reply<{ destX: number; destY: number }>): void;
    QueryTree(window: number, reply: Reply<{ readonly parent: number; readonly children: readonly number[] }>): void;
    GetWindowAttributes(window: number, reply: Reply<{ readonly mapState: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    SetInputFocus(window: number, revertTo: number): void;
    SendEvent(target: number, propagate: 0, eventMask: number, event: Buffer): void;
    /**
     * With an event mask of 0 the message goes to the program that created `target`.
     */
    SendClientMessage(target: number, about: number, type: number, bits: 32, data: readonly number[], eventMask: number): void;
    QueryPointer(window: number, reply: Reply<XPointer>): void;
    /** A bit for each key that is down. */
    QueryKeymap(reply: Reply<Buffer>): void;
    DestroyWindow(window: number): void;
    CreatePixmap(id: number, like: number, depth: number, width: number, height: number): void;
    /**
     * Frees only the id while a window still has the pixmap as its background, so `paint` may call
     * this right after setting it.
     */
    FreePixmap(id: number): void;
    CreateGC(id: number, target: number, values: object): void;
    FreeGC(id: number): void;
    PutImage(
      format: 2,
      target: number,
      gc: number,
      width: number,
      height: number,
      x: number,
      y: number,
      leftPad: 0,
      depth: number,
      pixels: Buffer,
    ): void;
    GetImage(
      format: 2,
      from: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      reply: Reply<{ readonly data: Buffer }>,
    ): void;
    /**
     * Zero width and height reach to the window's far edges, so the whole background is drawn
     * anew.
     */
    ClearArea(window: number, x: 0, y: 0, width: 0, height: 0, tellsWindow: 0): void;
    /** Of the protocol's extensions, by its name in the package. */
    require<T>(name: string, reply: Reply<T>): void;
    /**
     * Closes the stream too, which is why `XDisplay.close` sets `isClosed` first: otherwise "gone"
     * would be emitted.
     */
    terminate(): void;
    /** The connection itself. */
    readonly stream: EventEmitter;
  }

  export type XScreen = { readonly root: number; readonly pixel_width: number; readonly pixel_height: number };

  export const eventMask: Readonly<
    Record<"ButtonPress" | "StructureNotify" | "SubstructureNotify" | "SubstructureRedirect" | "PropertyChange", number>
  >;
  export function createClient(
    options: { readonly display?: string },
    ready: Reply<{ readonly client: XClient; readonly screen: readonly XScreen[] }>,
  ): XClient;
}
