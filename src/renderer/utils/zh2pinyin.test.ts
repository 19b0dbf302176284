/*
 * Pins the order by reading, and that one unreadable item gets the very same array back.
 */
import { expect, test } from "vitest";
import { zh2pinyin } from "@/renderer/utils/zh2pinyin";

test("people stand by the reading of their surnames", () => {
  // As surnames 曾 and 单 read zeng and shan; ceng and dan would come before 李娜.
  const people = ["王芳", "曾强", "李娜", "Bob", "单雄"].map((name) => ({ name }));
  expect(zh2pinyin.sort(people, { sortField: "name" }).map(({ name }) => name)).toEqual(["Bob", "李娜", "单雄", "王芳", "曾强"]);
  expect(zh2pinyin.sort(["王", "李"])).toEqual(["李", "王"]);
});

test("a list with something that can't be read stays as it is", () => {
  const items = [{ name: "王" }, { name: "" }];
  expect(zh2pinyin.sort(items, { sortField: "name" })).toBe(items);
});
