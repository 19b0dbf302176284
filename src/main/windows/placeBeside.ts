import type { Rect } from "@/desktop/types";

const stepPx = 20;

/** A little right of and below the last window; one that would leave the screen begins again at its upper left. */
export function placeBeside(last: Rect, { width, height }: Pick<Rect, "width" | "height">, area: Rect): Rect {
  const [x, y] = [last.x + stepPx, last.y + stepPx];
  const hasRoom = x + width <= area.x + area.width && y + height <= area.y + area.height;
  return hasRoom ? { x, y, width, height } : { x: area.x, y: area.y, width, height };
}
