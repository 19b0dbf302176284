/** The few requests and events of the package "x11" that we use; it brings no types. */
declare module "x11" {
  import type { EventEmitter } from "node:events";

  type Reply<T> = (error: Error | null | undefined, value: T) => boolean | void;

  export type XEvent = {
    readonly name: string;
    readonly wid: number;
    /** The window itself, where `wid` is the one that listens. */
    readonly wid1?: number;
    readonly atom?: number;
    readonly parent?: number;
    readonly overrideRedirect?: boolean;
  };

  export interface XClient extends EventEmitter {
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 32, data: Buffer): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    ConfigureWindow(
      window: number,
      values: { x?: number; y?: number; width?: number; height?: number; stackMode?: number },
    ): void;
    GetGeometry(window: number, reply: Reply<{ width: number; height: number }>): void;
    TranslateCoordinates(from: number, to: number, x: number, y: number, reply: Reply<{ destX: number; destY: number }>): void;
    QueryTree(window: number, reply: Reply<{ readonly parent: number; readonly children: readonly number[] }>): void;
    GetWindowAttributes(window: number, reply: Reply<{ readonly mapState: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    SetInputFocus(window: number, revertTo: number): void;
    SendEvent(target: number, propagate: 0, eventMask: number, event: Buffer): void;
    /** Of the protocol's extensions, by its name in the package. */
    require<T>(name: string, reply: Reply<T>): void;
    terminate(): void;
  }

  export type XScreen = { readonly root: number; readonly pixel_width: number; readonly pixel_height: number };

  export const eventMask: Readonly<
    Record<"StructureNotify" | "SubstructureNotify" | "SubstructureRedirect" | "PropertyChange", number>
  >;
  export function createClient(
    options: { readonly display?: string },
    ready: Reply<{ readonly client: XClient; readonly screen: readonly XScreen[] }>,
  ): XClient;
}
