import type { Box, Point, Size } from "@/renderer/components/overlay/places";

type RowTipSide = "bottom" | "top" | "left" | "right";
type Wanted = { readonly arrowType: "vertical" | "horizontal"; readonly offsetX: number; readonly offsetY: number };

const edge = 10;

/** Beside the row that a tip is about: below or right of it, where there is room. The side names the edge that has the arrow. */
export function placeRowTip(
  row: Box,
  tip: Size,
  page: Size,
  { arrowType, offsetX, offsetY }: Wanted,
): Point & { readonly side: RowTipSide } {
  const [right, bottom] = [row.left + row.width, row.top + row.height];
  if (arrowType === "horizontal") {
    const top = row.top + offsetY;
    return right + offsetX + tip.width + edge < page.width
      ? { side: "left", left: right + offsetX, top }
      : { side: "right", left: row.left - tip.width - offsetX, top };
  }
  const left = row.left + offsetX;
  return bottom + offsetY + tip.height + edge < page.height
    ? { side: "bottom", left, top: bottom + offsetY }
    : { side: "top", left, top: row.top - tip.height - offsetY };
}
