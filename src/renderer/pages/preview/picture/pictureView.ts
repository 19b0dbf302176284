export type Size = { readonly width: number; readonly height: number };
export type Point = { readonly x: number; readonly y: number };
/** Where a picture lies in its area, as it is seen: a quarter turn has exchanged its sides already. */
export type PictureView = { readonly scale: number; readonly left: number; readonly top: number };
/** The area, and the picture at its natural size. */
export type Sizes = { readonly area: Size; readonly picture: Size };

const margin = 20;
const steps = [5, 10, 25, 50, 100, 200, 400, 800, 1600] as const;
const [least, most] = [0.05, 16];

export const turned = ({ width, height }: Size, angle: number): Size =>
  angle % 180 === 0 ? { width, height } : { width: height, height: width };

/** A picture that is smaller than the area lies in its middle; a larger one leaves no gap. */
const settle = (start: number, size: number, area: number): number =>
  size <= area ? (area - size) / 2 : Math.min(0, Math.max(area - size, start));

const place = (scale: number, { x, y }: Point, { area, picture }: Sizes): PictureView => ({
  scale,
  left: settle(x, picture.width * scale, area.width),
  top: settle(y, picture.height * scale, area.height),
});

const middle = ({ area }: Sizes): Point => ({ x: area.width / 2, y: area.height / 2 });

/** All of it, with some air around it; never larger than it is. */
export function autoFit(sizes: Sizes): PictureView {
  const { area, picture } = sizes;
  const scale = Math.min(1, (area.width - 2 * margin) / picture.width, (area.height - 2 * margin) / picture.height);
  return place(Math.max(scale, 1 / Math.max(picture.width, picture.height)), { x: 0, y: 0 }, sizes);
}

/** What lies below the anchor stays there. */
export function zoom(view: PictureView, scale: number, sizes: Sizes, anchor: Point = middle(sizes)): PictureView {
  const growth = scale / view.scale;
  const start = { x: anchor.x - (anchor.x - view.left) * growth, y: anchor.y - (anchor.y - view.top) * growth };
  return place(scale, start, sizes);
}

/** One notch is a fifth. Touchpads tell of parts of a notch. */
export function scaleByWheel({ scale }: PictureView, deltaY: number): number {
  const notches = Math.max(-1, Math.min(1, -deltaY / 100));
  // A picture that was fitted may be smaller than the least: it must not leap there when the wheel makes it smaller.
  return Math.max(Math.min(least, scale), Math.min(most, scale * 1.2 ** notches));
}

/** The next of the fixed steps in that direction. */
export function scaleByStep({ scale }: PictureView, direction: "in" | "out"): number {
  const now = Math.round(scale * 10_000) / 100;
  const next = direction === "in" ? steps.find((step) => step > now) : steps.findLast((step) => step < now);
  return (next ?? (direction === "in" ? 1600 : Math.min(5, now))) / 100;
}

export const move = ({ scale, left, top }: PictureView, by: Point, sizes: Sizes): PictureView =>
  place(scale, { x: left + by.x, y: top + by.y }, sizes);

/** What was in the middle of the area is there again after its size has changed. */
export const resize = (view: PictureView, before: Size, sizes: Sizes): PictureView =>
  move(view, { x: (sizes.area.width - before.width) / 2, y: (sizes.area.height - before.height) / 2 }, sizes);
