/*
 * Checks which rows of a long list are drawn for a scroll position, each case varying a base area
 * and comparing only the fields that its `want` names.
 */
import { expect, test } from "vitest";
import { visibleRows, type RowArea } from "@/renderer/components/visibleRows";

const list: RowArea = { scrollTop: 0, viewHeight: 400, lineHeight: 40, rowCount: 1_000, bufferLines: 2 };
const grid: RowArea = { ...list, columns: 4, lineHeight: 100, rowCount: 30 };

/**
 * A line that shows by half counts at both ends: 820 / 40 = 20.5 starts at 20 - 2 = 18, and 1,220
 * / 40 = 30.5 ends at 31 + 2 = 33.
 */
const cases = [
  { name: "at the top", area: list, want: { start: 0, end: 12, top: 0 } },
  { name: "within a line, half of which still shows", area: { ...list, scrollTop: 820 }, want: { start: 18, end: 33, top: 720 } },
  { name: "below a banner", area: { ...list, scrollTop: 900, offsetTop: 100 }, want: { start: 18, end: 32, top: 720 } },
  {
    name: "in a list that has just become shorter",
    area: { ...list, scrollTop: 9_000, rowCount: 20 },
    want: { start: 8, end: 20 },
  },
  { name: "before the view was measured", area: { ...list, viewHeight: 0 }, want: { start: 0, end: 12 } },
  { name: "in a grid, whole lines", area: { ...grid, scrollTop: 310 }, want: { start: 4, end: 30, top: 100, height: 800 } },
  { name: "in an empty list", area: { ...list, rowCount: 0 }, want: { start: 0, end: 0, top: 0, height: 0 } },
];
test.each(cases)("rows drawn $name", ({ area, want }) => expect(visibleRows(area)).toMatchObject(want));
