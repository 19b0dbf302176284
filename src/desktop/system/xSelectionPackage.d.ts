/** What the clipboard needs of the package "x11" beside the windows. */
declare module "x11" {
  interface XClient {
    AllocID(): number;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      type: number,
      visual: number,
      values: { eventMask: number; overrideRedirect?: boolean },
    ): void;
    /**
     * Mode 0 replaces the property's old value, and 8 bits means plain bytes, which have no byte
     * order.
     */
    ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 8, data: Buffer): void;
    /**
     * Has no reply, and the server ignores a `time` older than the last change of owner:
     * GetSelectionOwner tells whether it took effect.
     */
    SetSelectionOwner(window: number, selection: number, time: number): void;
    /**
     * `owner` is 0 when no window holds the selection.
     */
    GetSelectionOwner(selection: number, reply: (error: Error | null | undefined, owner: number) => void): void;
  }
}
