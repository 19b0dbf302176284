/*
 * Rows that are packed, sent through JSON and unpacked must equal the rows that went in.
 */
import { expect, test } from "vitest";
import { packAnswer, unpackAnswer } from "@/common/invoke/packedRows";

/**
 * Between them they reach each form of a column. "x/ä", "x/" and "x/äb" are packed as the
 * beginning "x/" with the ends "ä", "" and "äb".
 */
const cases = [
  { name: "no row", rows: [] },
  { name: "one row", rows: [{ id: 1, name: "a", star: false }] },
  { name: "texts that begin alike, one of them with nothing more", rows: [{ at: "x/ä" }, { at: "x/" }, { at: "x/äb" }] },
  { name: "texts without a common beginning", rows: [{ name: "" }, { name: "a" }] },
  { name: "other values, and columns that are alike", rows: [{ size: 1, in: "s", is: true }, { size: 2, in: "s", is: true }] }, // prettier-ignore
  { name: "a column of texts and of nothing", rows: [{ thumb: null }, { thumb: "a" }] },
];
test.each(cases)("rows come out of their package as they went in: $name", ({ rows }) => {
  for (const answer of [rows, { fileList: rows, ret: 0 }])
    expect(unpackAnswer(JSON.parse(JSON.stringify(packAnswer(answer))))).toEqual(answer);
});
