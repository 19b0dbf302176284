/*
 * Feeds formatSpace bare records and looks at what it derives, not at the fields it copies. One
 * table decides which members make a space count as having outsiders, and a last test formats a
 * second record on top of a first.
 */
import { expect, test } from "vitest";
import type { MemberEntry } from "@/common/contract/rights";
import type { SpaceInfo } from "@/common/contract/roomManager";
import { formatSpace } from "@/renderer/items/formatSpace";

/**
 * The cast lets a case name only the fields it is about; the rest of the record is undefined.
 */
const space = (info: ReadonlyArray<Partial<MemberEntry>>, quit_vid: readonly string[] = []): SpaceInfo =>
  ({ space_id: "s", auth_list_simple_json: { info, quit_vid, version: 3 } }) as unknown as SpaceInfo;

const members = [
  { name: "nobody", info: [], want: false },
  { name: "ids that name nothing", info: [{ circle_id: "0", group_id: "", extern_corp_id: "" }], want: false },
  { name: "one of a circle among colleagues", info: [{ id: "1" }, { id: "2", circle_id: "9" }], want: true },
  { name: "one of the consumer messenger", info: [{ is_xid: true }], want: true },
  { name: "one of another company", info: [{ extern_corp_id: "7" }], want: true },
];
test.each(members)("somebody from outside: $name", ({ info, want }) => expect(formatSpace(space(info)).isOutSide).toBe(want));

test("who has come back has not left, and what the page has noted outlives a new record", () => {
  // Each noted value differs from its default (empty, false, no entries), so a reset would show.
  const before = { ...formatSpace(space([])), focusParentId: "f", routeFromFile: true, allowOperationsInCurDirectory: [2] };
  const after = formatSpace(space([{ id: "b" }], ["a", "b"]), before);
  // "b" is in both lists and is dropped from those who left; "a" is a member no more and stays.
  expect(after.quitList).toEqual(["a"]);
  expect(after).toMatchObject({ focusParentId: "f", routeFromFile: true, allowOperationsInCurDirectory: [2] });
});
