import { expect, test } from "vitest";
import { mergeSnapshot } from "@/common/store/mergeSnapshot";

const cases = [
  { name: "a field that the shell lacks keeps its default", base: { a: 1, b: 2 }, snapshot: { b: 3 }, want: { a: 1, b: 3 } },
  { name: "a null default takes the record whole", base: { a: null }, snapshot: { a: { b: 1 } }, want: { a: { b: 1 } } },
  { name: "an empty list takes the items", base: [], snapshot: ["x", "y"], want: ["x", "y"] },
  { name: "a known item is not added again", base: [1], snapshot: [1, 2], want: [1, 2] },
  { name: "a default item stays", base: [1], snapshot: [2], want: [1, 2] },
  { name: "a list replaces a record", base: { a: {} }, snapshot: { a: [1] }, want: { a: [1] } },
];
test.each(cases)("mergeSnapshot: $name", ({ base, snapshot, want }) => {
  expect(mergeSnapshot(base, snapshot)).toEqual(want);
});
