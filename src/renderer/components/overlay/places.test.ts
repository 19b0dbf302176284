/*
 * Checks the placement functions with plain numbers, without any layout. Tables feed the context
 * menu and drop menu cases, while child menus and tips have tests of their own. Sizes are built by
 * helpers that take the height first, and the page is 1000 wide unless a case narrows it.
 */
import { expect, test } from "vitest";
import { placeChildMenu, placeContextMenu, placeDropMenu, placeTip } from "@/renderer/components/overlay/places";

const page = (height: number, width = 1000) => ({ width, height });
const menu = (height: number, width = 200) => ({ width, height });

/**
 * `want` is [top, left]. Under the pointer a menu must end 10 above the page's end: at 240 in a
 * page of 400, 240 + 200 passes 390, and above it only 40 would be left, not more than 50, so it
 * lands at 400 - 200 - 10 = 190.
 */
const atPointer = [
  { name: "below the pointer", at: { top: 100, left: 100 }, size: menu(200), in: page(600), want: [100, 100] },
  { name: "above it", at: { top: 500, left: 100 }, size: menu(200), in: page(600), want: [300, 100] },
  {
    name: "at the lower edge, where it fits neither way",
    at: { top: 240, left: 100 },
    size: menu(200),
    in: page(400),
    want: [190, 100],
  },
  { name: "left of it", at: { top: 0, left: 900 }, size: menu(200), in: page(600), want: [0, 700] },
  { name: "at the right edge of a narrow page", at: { top: 0, left: 150 }, size: menu(200), in: page(600, 300), want: [0, 100] },
  { name: "as high as the page allows", at: { top: 300, left: 0 }, size: menu(380), in: page(400), want: [10, 0] },
  {
    name: "in a container that lies elsewhere",
    at: { top: 10, left: 10, transformDomTop: 100, transformDomLeft: 50 },
    size: menu(200),
    in: page(600),
    want: [110, 60],
  },
];
test.each(atPointer)("a context menu opens $name", ({ at, size, in: whole, want }) => {
  expect(placeContextMenu(at, size, whole)).toEqual({ top: want[0], left: want[1] });
});

test("a child menu stands beside its parent, on the left where the right has no room", () => {
  const entry = { top: 105, left: 105, width: 190, height: 30 };
  const parent = { top: 100, left: 100, width: 200, height: 300 };
  expect(placeChildMenu(entry, parent, menu(70), page(600))).toEqual({ top: 100, left: 299 });
  const atTheEdge = { ...parent, left: 800 };
  // Too low and too far right at once: 550 - 70 + 30 + 5 = 515, and 1000 - 200 - 200 + 1 = 601.
  expect(placeChildMenu({ ...entry, top: 550 }, atTheEdge, menu(70), page(600))).toEqual({ top: 515, left: 601 });
});

const toggle = { top: 100, left: 900, width: 80, height: 30 };
/**
 * The toggle ends at 980, so a menu 200 wide set flush right starts at 780. Centred it would start
 * at 840 and is held back to 800.
 */
const dropped = [
  { name: "under its toggle", toggle: { ...toggle, left: 50 }, placement: "left", want: [134, 50] },
  { name: "flush right at the page's edge", toggle, placement: "left", want: [134, 780] },
  { name: "above a toggle at the bottom", toggle: { ...toggle, top: 560 }, placement: "right", want: [364, 780] },
  { name: "centred, but inside the page", toggle, placement: "center", want: [134, 800] },
] as const;
test.each(dropped)("a drop menu opens $name", ({ toggle: from, placement, want }) => {
  expect(placeDropMenu(from, menu(200), page(600), placement)).toEqual({ top: want[0], left: want[1] });
});

test("a tip changes sides where it would leave the page", () => {
  expect(placeTip(toggle, menu(30, 100), page(600), "top")).toEqual({ side: "top", top: 62, left: 890 });
  // Above there is 5 - 30 = -25 of room, below 535, so it flips to 5 + 30 + 8 = 43.
  expect(placeTip({ ...toggle, top: 5 }, menu(30, 100), page(600), "top")).toMatchObject({ side: "bottom", top: 43 });
});
