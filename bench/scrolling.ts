import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";

export type Strip = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

export type Scrolled = {
  /** What was on the screen, one after the other, as JPEG in base64. */
  readonly pictures: readonly string[];
  readonly longFrames: number;
  /** The most elements at any time that the selector finds. */
  readonly mostRows: number;
};

const longFrameMs = 50;
/** Between the texts of two rows lie 27 pixels. */
const holePixels = 48;

/** Turns the wheel over the middle of the page, at that many pixels a second. */
export async function scrollDown(page: Page, distance: number, speed: number, rows: string): Promise<Scrolled> {
  const client = await page.context().newCDPSession(page);
  const pictures: string[] = [];
  client.on("Page.screencastFrame", ({ data, sessionId }) => {
    pictures.push(data);
    client.send("Page.screencastFrameAck", { sessionId }).catch(() => {}); // the last one may come too late
  });
  const { width, height } = await page.evaluate<{ width: number; height: number }>(
    "({ width: innerWidth, height: innerHeight })",
  );
  await client.send("Page.startScreencast", { format: "jpeg", quality: 80 });
  await sleep(300);
  await page.evaluate(watchFrames, [rows, longFrameMs] as const);
  await client.send("Input.synthesizeScrollGesture", {
    x: width / 2,
    y: height / 2,
    yDistance: -distance,
    speed,
    gestureSourceType: "mouse",
  });
  const seen = await page.evaluate<Omit<Scrolled, "pictures">>("stopWatching()");
  await client.send("Page.stopScreencast");
  await client.detach();
  return { pictures, ...seen };
}

function watchFrames([rows, limitMs]: readonly [string, number]): void {
  const around = globalThis as any;
  const seen = { longFrames: 0, mostRows: 0 };
  let isOver = false;
  let last = performance.now();
  const look = (): void => {
    const now = performance.now();
    if (now - last > limitMs) seen.longFrames += 1;
    last = now;
    seen.mostRows = Math.max(seen.mostRows, around.document.querySelectorAll(rows).length);
    if (!isOver) around.requestAnimationFrame(look);
  };
  around.requestAnimationFrame(look);
  around.stopWatching = () => {
    isOver = true;
    return seen;
  };
}

/** How many of the pictures show no text for longer than there is between two rows. `viewer` is any page: browsers read pictures. */
export async function countHoles(viewer: Page, pictures: readonly string[], strip: Strip): Promise<number> {
  let holes = 0;
  for (const picture of pictures) {
    const gap = await viewer.evaluate(longestGap, [picture, strip] as const);
    if (gap > holePixels) holes += 1;
  }
  return holes;
}

async function longestGap([picture, { x, y, width, height }]: readonly [string, Strip]): Promise<number> {
  const { OffscreenCanvas, createImageBitmap } = globalThis as any;
  const bytes = Uint8Array.from(atob(picture), (character) => character.charCodeAt(0));
  const image = await createImageBitmap(new Blob([bytes]), x, y, width, height);
  const context = new OffscreenCanvas(width, height).getContext("2d");
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, width, height) as { readonly data: Uint8ClampedArray };
  const isDark = (at: number): boolean => data[at]! + data[at + 1]! + data[at + 2]! < 3 * 128;
  let longest = 0;
  let lastText = 0;
  for (let line = 0; line < height; line += 1) {
    for (let column = 0; column < width; column += 1) {
      if (!isDark(4 * (line * width + column))) continue;
      lastText = line;
      break;
    }
    longest = Math.max(longest, line - lastText);
  }
  return longest;
}
