/*
 * Checks the arithmetic of fitting, zooming, moving and resizing a picture, with sizes chosen so
 * that results can be worked out by hand. The views are plain values, so the result of one call is
 * fed into the next.
 */
import { expect, test } from "vitest";
import { autoFit, move, resize, scaleByStep, scaleByWheel, zoom, type Sizes } from "@/renderer/pages/preview/picture/pictureView";

const area = { width: 840, height: 640 };
const large: Sizes = { area, picture: { width: 4000, height: 3000 } };

test("a picture is shown whole, and a small one as large as it is", () => {
  // The margins leave 800 by 600, and 800 / 4000 is 0.2. The picture is then 800 wide, and (840 -
  // 800) / 2 gives 20.
  expect(autoFit(large)).toEqual({ scale: 0.2, left: 20, top: 20 });
  expect(autoFit({ area, picture: { width: 800, height: 600 } })).toEqual({ scale: 1, left: 20, top: 20 });
  expect(autoFit({ area, picture: { width: 100, height: 50 } })).toEqual({ scale: 1, left: 370, top: 295 });
});

test("what lies under the pointer stays there, as long as that leaves no gap at an edge", () => {
  const pointer = { x: 420, y: 320 };
  const near = zoom(autoFit(large), 1, large, pointer);
  expect((pointer.x - near.left) / near.scale).toBeCloseTo(2000);
  const corner = zoom(near, 2, large, { x: 0, y: 0 });
  // With the anchor at 0, 0 the offsets simply grow with the scale: left goes from -1580 to -3160,
  // still inside the limit of 840 - 8000.
  expect(corner).toMatchObject({ left: near.left * 2, top: near.top * 2 });
  expect(move(corner, { x: 100_000, y: -100_000 }, large)).toEqual({ scale: 2, left: 0, top: 640 - 6000 });
  expect(zoom(corner, 0.1, large)).toEqual({ scale: 0.1, left: 220, top: 170 });
});

test("steps lead to round figures, and stop at the ends", () => {
  const stepsFrom = (scale: number) => [
    scaleByStep({ scale, left: 0, top: 0 }, "out"),
    scaleByStep({ scale, left: 0, top: 0 }, "in"),
  ];
  expect(stepsFrom(1.5)).toEqual([1, 2]);
  expect(stepsFrom(0.05)).toEqual([0.05, 0.1]);
  expect(stepsFrom(16)).toEqual([8, 16]);
  // A fitted picture may lie below the smallest step: "out" then keeps its 1 per cent instead of
  // enlarging it to 5.
  expect(stepsFrom(0.01)).toEqual([0.01, 0.05]);
});

test("the wheel stays between five and sixteen hundred per cent", () => {
  const at = (scale: number) => ({ scale, left: 0, top: 0 });
  // A delta of 120 counts as one notch at most: 1 becomes 1.2, 15 would become 18 and is held at
  // 16, 0.055 would fall to about 0.046 and is held at 0.05.
  expect([scaleByWheel(at(1), -120), scaleByWheel(at(15), -120), scaleByWheel(at(0.055), 120)]).toEqual([1.2, 16, 0.05]);
  expect(scaleByWheel(at(0.01), 120)).toBe(0.01);
});

test("a panel that opens beside the picture keeps its middle in sight", () => {
  const before = zoom(autoFit(large), 1, large);
  const narrow = { ...large, area: { width: 600, height: 640 } };
  const after = resize(before, area, narrow);
  // The area loses 240 in width, so left moves by -120, from -1580 to -1700, and (300 + 1700) / 1
  // is 2000 again.
  expect((300 - after.left) / after.scale).toBeCloseTo(2000);
});
