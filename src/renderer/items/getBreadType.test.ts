/*
 * Checks the three ways to show a path at their limits.
 */
import { expect, test } from "vitest";
import { getBreadType } from "@/renderer/items/getBreadType";

/**
 * Three names of 10 and two separators of 22 make 74, which just fits; 73 does not.
 */
const cases = [
  { steps: 3, room: 74, want: 1 },
  { steps: 3, room: 73, want: 2 },
  { steps: 4, room: 73, want: 3 },
  { steps: 9, room: 10_000, want: 3 },
];
test.each(cases)("$steps folders in $room pixels", ({ steps, room, want }) => {
  const path = Array.from({ length: steps }, () => ({ topId: "s", folderid: "", name: "ab" }));
  expect(getBreadType(path, room, (name) => name.length * 5, 22)).toBe(want);
});
