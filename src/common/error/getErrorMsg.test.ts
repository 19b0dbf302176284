import { expect, test } from "vitest";
import { getErrorMsg } from "@/common/error/getErrorMsg";
import { LogicError } from "@/common/error/LogicError";

const defaultDesc = "系统失败，请稍候重试";
const full = "操作失败，企业容量已满";

const cases = [
  { name: "the table's text", failure: { errCode: -9003 }, want: full },
  { name: "its own text first", failure: { errCode: -9003, errMsg: "满" }, want: "满" },
  { name: "the default for a code without a text", failure: { errCode: -20002, errMsg: "" }, want: defaultDesc },
  { name: "the default for a page", failure: { errCode: -9003, page: "login" }, want: defaultDesc },
];
test.each(cases)("a failure shows $name", ({ failure, want }) => {
  expect(getErrorMsg({ ...failure, defaultDesc })).toBe(want);
});

test("a failure known by its code speaks the table's text", () => {
  expect([new LogicError({ code: -9003 }).message, new LogicError({ code: 12 }).message]).toEqual([full, "操作出错"]);
});
