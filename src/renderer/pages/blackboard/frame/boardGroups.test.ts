/*
 * Checks the order of board names and the division into groups, with a fixed `now` so that the
 * ages of posts don't depend on the day of the run.
 */
import { expect, test } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { handleData, pySegSort } from "@/renderer/pages/blackboard/frame/boardGroups";

const now = Date.parse("2027-01-01T12:00:00Z");
const board = (name: string, daysAgo = 0, is_all_memeber_blackboard = false) => ({
  info: {
    name,
    is_all_memeber_blackboard,
    lastpost_usec: String(BigInt(now / 1000 - daysAgo * 86_400) * 1_048_576n),
  } as BlackboardInfo,
});
const namesOf = (entries: ReadonlyArray<{ readonly info: BlackboardInfo }>) => entries.map(({ info }) => info.name);

test("names stand where they are read, and none is left out", () => {
  const names = ["中文", "zebra", "Ideas", "刘氏", "人事", "三期", "马达", "Alpha", "3.0 进度", "阿里山"];
  // "中文" and "zebra" share segment 23, where the collator decides; "Ideas" has no initial in the
  // list and gets 24, behind both.
  expect(namesOf(pySegSort(names.map((name) => board(name))))).toEqual([
    "3.0 进度",
    "阿里山",
    "Alpha",
    "刘氏",
    "马达",
    "人事",
    "三期",
    "中文",
    "zebra",
    "Ideas",
  ]);
});

test("a board without new posts stands last, also when it is for everybody", () => {
  // The limit itself counts as quiet: 21 days put a board in "week", 20 days leave it in "pub".
  const groups = handleData([board("公告", 21, true), board("通知", 20, true), board("项目")], now);
  expect(groups.map(({ itemAlias, items }) => [itemAlias, ...namesOf(items)])).toEqual([
    ["pub", "通知"],
    ["sub", "项目"],
    ["week", "公告"],
  ]);
});
