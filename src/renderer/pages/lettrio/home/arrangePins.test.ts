/*
 * Writes lists of pins as strings, one letter for each pin, so that a case reads as list before,
 * order shown, and list wanted.
 */
import { expect, test } from "vitest";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { arrangePins, type Pin } from "@/renderer/pages/lettrio/home/arrangePins";

/**
 * With an empty `doc_id` the key of a pin falls back to its `id`, the letter.
 */
const file = (id: string): UIFileItem => ({ id, doc_id: "", topId: "s" }) as UIFileItem;
const files = (ids: string): readonly UIFileItem[] => ids.split("").map(file);
/** Small letters can't be read now. */
const pins = (ids: string): readonly Pin[] =>
  ids.split("").map((id) => ({ id, topId: "s", ...(id === id.toUpperCase() && { file: file(id) }) }));

/**
 * In the second case B, C, A are laid out first; x stood behind A, so it goes in after A: "BCAx".
 * With nothing before it, as in "xAB", it goes to the front. In "ABA" the second A falls on the
 * same key and adds nothing.
 */
const cases = [
  { name: "another order", all: "ABC", shown: "CAB", want: "CAB" },
  { name: "an unreadable one keeps its neighbour", all: "AxBC", shown: "BCA", want: "BCAx" },
  { name: "an unreadable one at the front", all: "xAB", shown: "BA", want: "xBA" },
  { name: "one has come during the drag", all: "ABC", shown: "BA", want: "BCA" },
  { name: "the first pin of a machine that has not read the list", all: "AB", shown: "C", want: "ABC" },
  { name: "dropped twice", all: "AB", shown: "ABA", want: "AB" },
];
test.each(cases)("arrangePins: $name", ({ all, shown, want }) => {
  const arranged = arrangePins(pins(all), files(shown));
  expect(arranged.map(({ id }) => id).join("")).toBe(want);
});

test("a whole space is marked: the server knows no file of its id", () => {
  const space = { id: "s", topId: "s", doc_id: "" } as UIFileItem;
  expect(arrangePins([], [space])).toMatchObject([{ id: "s", topId: "s", isPersonalSpace: true }]);
});
