import type { Page } from "playwright-core";

export type Strip = { readonly x: number; readonly y: number; readonly width: number; readonly height: number };

export type Frames = {
  /** Those that took more than 50 ms. */
  readonly long: number;
  /** The most elements at any time that the selector finds. */
  readonly mostRows: number;
};

const longFrameMs = 50;
/** Between the texts of two rows lie 27 pixels. */
const holePixels = 48;

/** Turns the wheel over the middle of the page, at that many pixels a second. */
export async function scrollDown(page: Page, distance: number, speed: number): Promise<void> {
  const client = await page.context().newCDPSession(page);
  const [width, height] = await page.evaluate<[number, number]>("[innerWidth, innerHeight]");
  const middle = { x: width / 2, y: height / 2 };
  await client.send("Input.synthesizeScrollGesture", { ...middle, yDistance: -distance, speed, gestureSourceType: "mouse" });
  await client.detach();
}

/** Not beside `takePictures`, which makes every frame a long one. */
export async function watchFrames(page: Page, rows: string, work: () => Promise<void>): Promise<Frames> {
  await page.evaluate(beginWatch, [rows, longFrameMs] as const);
  await work();
  return page.evaluate<Frames>("endWatch()");
}

/** What is on the screen meanwhile, one after the other, as JPEG in base64. */
export async function takePictures(page: Page, work: () => Promise<void>): Promise<readonly string[]> {
  const client = await page.context().newCDPSession(page);
  const pictures: string[] = [];
  client.on("Page.screencastFrame", ({ data, sessionId }) => {
    pictures.push(data);
    client.send("Page.screencastFrameAck", { sessionId }).catch(() => {}); // the last one may come too late
  });
  await client.send("Page.startScreencast", { format: "jpeg", quality: 80 });
  await work();
  await client.send("Page.stopScreencast");
  await client.detach();
  return pictures;
}

function beginWatch([rows, limitMs]: readonly [string, number]): void {
  const around = globalThis as any;
  const seen = { long: 0, mostRows: 0 };
  let isOver = false;
  let last = performance.now();
  const look = (): void => {
    const now = performance.now();
    if (now - last > limitMs) seen.long += 1;
    last = now;
    seen.mostRows = Math.max(seen.mostRows, around.document.querySelectorAll(rows).length);
    if (!isOver) around.requestAnimationFrame(look);
  };
  around.requestAnimationFrame(look);
  around.endWatch = () => {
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
