/*
 * Pins down the exact output of the text helpers, above all the stored sort keys, and the order
 * that `SortByProps` gives. A case that fails after a change to the key format means that stored
 * keys no longer fit new ones.
 */
import { expect, test } from "vitest";
import { SortUtils } from "@/node/lib/SortUtils";
import { SqliteUtils } from "@/node/lib/SqliteUtils";
import { StringUtils } from "@/node/lib/StringUtils";

// The keys stand in members' stores: a changed one would sort new files apart from old ones.
const keys = [
  { name: "file10.txt", want: "file0000000000000000000a.txt" },
  { name: "007", want: "00000000000000000007" },
  { name: "a b", want: "a00000000000000000NaNb" },
  { name: "My File 2.txt", want: "My00000000000000000NaNFile00000000000000000002.txt" },
  { name: "1 2\u3000", want: "1 2\u3000" },
  { name: "\ufeff12\u00a0", want: "0000000000000000000c" },
  { name: "Infinity1", want: "00000000000000000NaN00000000000000000001" },
  { name: "图٣", want: "图٣" },
  { name: "", want: "" },
];
// Numbers become 20 hex digits, so 10 ends in "a". A lone blank passes as a number but parses to
// NaN, while "1 2" with its blank is one run that is no number and stays.
test.each(keys)("the sort key of $name", ({ name, want }) => {
  expect(StringUtils.encodeAlphanumeric(name)).toBe(want);
});

test("texts that hold signs of patterns stay literal", () => {
  expect(StringUtils.replaceAll("a.b.c", ".", "$&")).toBe("a$&b$&c");
  // The slash is doubled before the other signs get theirs; the other way round, the added slashes
  // would be doubled too.
  expect(SqliteUtils.sqliteEscape("50%_a/b")).toBe("50/%/_a//b");
  expect(["'", "''", "'''"].map((quotes) => SqliteUtils.sqliteEscape(quotes))).toEqual(["''", "''", "''''"]);
  expect(["a.tar.gz", ".bashrc", "a.", "README", 5].map((name) => StringUtils.ext(name))).toEqual(["gz", "bashrc", "", "", ""]);
});

test("records are sorted by their order fields as numbers, then by the next key", () => {
  const people = [
    { name: "b", disp_order: "10" },
    { name: "a", disp_order: "9" },
    { name: "c", disp_order: "9" },
  ];
  // As texts "10" would come before "9" and put b last in descending order; as numbers it comes
  // first.
  people.sort((one, other) => SortUtils.SortByProps(one, other, { disp_order: "desc", name: "asc" }));
  expect(people.map(({ name }) => name)).toEqual(["b", "a", "c"]);
  expect(SortUtils.SortByProps({ a: 1 }, { a: 1 })).toBe(0);
});
