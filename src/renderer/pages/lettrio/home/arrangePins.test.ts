import { expect, test } from "vitest";
import type { UIFileItem } from "@/common/contract/uiFileItem";
import { arrangePins, type Pin } from "@/renderer/pages/lettrio/home/arrangePins";

const file = (id: string): UIFileItem => ({ id, doc_id: "", topId: "s" }) as UIFileItem;
const files = (ids: string): readonly UIFileItem[] => ids.split("").map(file);
/** Small letters can't be read now. */
const pins = (ids: string): readonly Pin[] =>
  ids.split("").map((id) => ({ id, topId: "s", ...(id === id.toUpperCase() && { file: file(id) }) }));

const cases = [
  { name: "another order", all: "ABC", before: "ABC", after: "CAB", want: "CAB" },
  { name: "an unreadable one keeps its neighbour", all: "AxBC", before: "ABC", after: "BCA", want: "BCAx" },
  { name: "an unreadable one at the front", all: "xAB", before: "AB", after: "BA", want: "xBA" },
  { name: "its neighbour goes", all: "ABx", before: "AB", after: "A", want: "Ax" },
  { name: "the first pin of a machine that has not read the list", all: "AB", before: "", after: "C", want: "ABC" },
  { name: "dropped twice", all: "AB", before: "AB", after: "ABA", want: "AB" },
];
test.each(cases)("arrangePins: $name", ({ all, before, after, want }) => {
  const arranged = arrangePins(pins(all), files(before), files(after));
  expect(arranged.map(({ id }) => id).join("")).toBe(want);
});

test("a whole space is marked: the server knows no file of its id", () => {
  const space = { id: "s", topId: "s", doc_id: "" } as UIFileItem;
  expect(arrangePins([], [], [space])).toMatchObject([{ id: "s", topId: "s", isPersonalSpace: true }]);
});
