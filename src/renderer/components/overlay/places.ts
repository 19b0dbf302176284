export type Size = { readonly width: number; readonly height: number };
export type Point = { readonly top: number; readonly left: number };
export type Box = Point & Size;

/** Of the pointer. A menu in a container that is moved by a transform gets that container's place as well. */
export type MenuPosition = Point & { readonly transformDomLeft?: number; readonly transformDomTop?: number };

const gap = 10;

/** At the pointer; where there is no room, above or left of it, else at the window's edge. */
export function placeContextMenu(
  { top, left, transformDomTop = 0, transformDomLeft = 0 }: MenuPosition,
  menu: Size,
  page: Size,
): Point {
  const [y, x] = [top + transformDomTop, left + transformDomLeft];
  const fitsBelow = y + menu.height <= page.height - gap;
  const fitsRight = x + menu.width <= page.width;
  return {
    top: fitsBelow ? y : top - menu.height > 50 ? y - menu.height : page.height - menu.height - gap,
    left: fitsRight ? x : left - menu.width > 0 ? x - menu.width : page.width - menu.width,
  };
}

/** Beside the menu that it belongs to, its first entry level with the one that opens it. */
export function placeChildMenu(item: Box, parent: Box, menu: Size, page: Size): Point {
  const upwards = item.top - menu.height + item.height;
  const fitsBelow = item.top + menu.height <= page.height - gap;
  const right = parent.left + parent.width;
  const leftwards = right - parent.width - menu.width + 1;
  const fitsRight = right + menu.width <= page.width;
  return {
    top: fitsBelow ? item.top - 5 : upwards > 50 ? upwards + 5 : page.height - menu.height - gap,
    left: fitsRight ? right - 1 : leftwards > 1 ? leftwards : page.width - menu.width - parent.width,
  };
}

export type DropPlacement = "left" | "center" | "right";

/** Below the element that opens it, else above. */
export function placeDropMenu(toggle: Box, menu: Size, page: Size, placement: DropPlacement): Point {
  const [right, bottom] = [toggle.left + toggle.width, toggle.top + toggle.height];
  const top = (bottom + menu.height > page.height ? toggle.top - menu.height : bottom) + 4;
  const lefts: Record<DropPlacement, number> = {
    left: toggle.left + menu.width > page.width ? right - menu.width : toggle.left,
    center: toggle.left + toggle.width / 2 - menu.width / 2,
    right: right - menu.width,
  };
  return inside({ top, left: lefts[placement] }, menu, page);
}

/** Below its anchor, else above: wherever there is more room. Never upon it. */
export function placePopover(anchor: Box, own: Size, page: Size, placement: DropPlacement): Point {
  const distance = 4;
  const below = page.height - anchor.top - anchor.height;
  const isBelow = below >= own.height + distance + gap || below >= anchor.top;
  return inside(
    {
      top: isBelow ? anchor.top + anchor.height + distance : anchor.top - own.height - distance,
      left: anchor.left + { left: 0, center: (anchor.width - own.width) / 2, right: anchor.width - own.width }[placement],
    },
    own,
    page,
    gap,
  );
}

export type TipPlacement = "top" | "bottom" | "left" | "right";

const opposite: Record<TipPlacement, TipPlacement> = { top: "bottom", bottom: "top", left: "right", right: "left" };

/** Beside its owner, on the other side where the wanted one has no room. */
export function placeTip(owner: Box, tip: Size, page: Size, wanted: TipPlacement): Point & { readonly side: TipPlacement } {
  const distance = 8;
  const room: Record<TipPlacement, number> = {
    top: owner.top - tip.height,
    bottom: page.height - owner.top - owner.height - tip.height,
    left: owner.left - tip.width,
    right: page.width - owner.left - owner.width - tip.width,
  };
  const side = room[wanted] < distance + gap && room[opposite[wanted]] > room[wanted] ? opposite[wanted] : wanted;
  const middle = {
    top: owner.top + (owner.height - tip.height) / 2,
    left: owner.left + (owner.width - tip.width) / 2,
  };
  const beside: Record<TipPlacement, Partial<Point>> = {
    top: { top: owner.top - tip.height - distance },
    bottom: { top: owner.top + owner.height + distance },
    left: { left: owner.left - tip.width - distance },
    right: { left: owner.left + owner.width + distance },
  };
  return { side, ...inside({ ...middle, ...beside[side] }, tip, page, gap) };
}

function inside({ top, left }: Point, size: Size, page: Size, edge = 0): Point {
  return {
    top: Math.max(edge, Math.min(top, page.height - size.height - edge)),
    left: Math.max(edge, Math.min(left, page.width - size.width - edge)),
  };
}
