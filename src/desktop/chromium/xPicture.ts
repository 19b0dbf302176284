import type { XClient } from "x11";
import { ask } from "@/desktop/chromium/x11";

type Shape = {
  readonly Kind: { readonly Bounding: number; readonly Input: number };
  readonly Op: { readonly Set: number };
  Rectangles(operation: number, kind: number, window: number, x: 0, y: 0, rectangles: ReadonlyArray<readonly number[]>): void;
};

/** Width, height, and then four bytes for each pixel, blue first. */
export type Pixels = Buffer;

/** Small pictures in windows of their own. Where a picture is clear the window is not there: that needs no compositor. */
export class XPictures {
  private constructor(
    private readonly client: XClient,
    private readonly shape: Shape,
    private readonly depth: number,
  ) {}

  static async open(client: XClient, root: number): Promise<XPictures> {
    const [shape, { depth }] = await Promise.all([
      ask<Shape>((reply) => client.require("shape", reply)),
      ask<{ depth: number }>((reply) => client.GetGeometry(root, reply)),
    ]);
    return new XPictures(client, shape, depth);
  }

  /** The window keeps the picture and draws it by itself from now on. */
  paint(window: number, pixels: Pixels): void {
    const { client, shape, depth } = this;
    const [width, height] = [pixels.readUInt32LE(0), pixels.readUInt32LE(4)];
    const [picture, pen] = [client.AllocID(), client.AllocID()];
    client.CreatePixmap(picture, window, depth, width, height);
    client.CreateGC(pen, picture, {});
    client.PutImage(2, picture, pen, width, height, 0, 0, 0, depth, pixels.subarray(8));
    client.ChangeWindowAttributes(window, { backgroundPixmap: picture });
    client.FreeGC(pen);
    client.FreePixmap(picture);
    shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, visibleRuns(pixels, width, height));
    client.ClearArea(window, 0, 0, 0, 0, 0);
  }

  /** To the pointer the window is not there. */
  letPointerThrough(window: number): void {
    this.shape.Rectangles(this.shape.Op.Set, this.shape.Kind.Input, window, 0, 0, []);
  }
}

function visibleRuns(pixels: Pixels, width: number, height: number): number[][] {
  const runs: number[][] = [];
  const isVisible = (x: number, y: number): boolean => x < width && pixels[8 + 4 * (y * width + x) + 3]! >= 128;
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      if (!isVisible(x, y)) continue;
      const start = x;
      while (isVisible(x, y)) x++;
      runs.push([start, y, x - start, 1]);
    }
  return runs;
}
