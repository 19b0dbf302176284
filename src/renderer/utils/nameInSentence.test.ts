/*
 * Pins names of up to 24 signs as unchanged, and longer ones as 14 signs, an ellipsis and the last
 * 9.
 */
import { expect, test } from "vitest";
import { nameInSentence } from "@/renderer/utils/nameInSentence";

test("a long name keeps what tells it from others of its kind, and whole signs", () => {
  expect(nameInSentence("2026 年度华东大区新产品试制.xlsx")).toBe("2026 年度华东大区新产品试制.xlsx");
  expect(nameInSentence("2026 年度华东大区新产品试制与量产准备 V12.xlsx")).toBe("2026 年度华东大区新产品… V12.xlsx");
  expect(nameInSentence("👩‍👩‍👧".repeat(30))).toBe(`${"👩‍👩‍👧".repeat(14)}…${"👩‍👩‍👧".repeat(9)}`);
});
