/*
 * Checks that `picturesIn` drops pictures at most one pixel wide or high, whether an attribute or
 * a style says so, and keeps those without a size.
 */
import { expect, test } from "vitest";
import { picturesIn } from "@/renderer/editor/shared/picturesIn";

test("of a web page only pictures count that somebody can see", () => {
  const seen = ['<img src="a" width="100%">', '<img src="b" style="width: 20px">', '<img src="c">'];
  const dots = ['<img src="x" width="1" height="1">', '<img src="y" style="height: 1px">', '<img src="z" width="0">'];
  expect(picturesIn([...seen, ...dots].join("")).map((picture) => picture.getAttribute("src"))).toEqual(["a", "b", "c"]);
});
