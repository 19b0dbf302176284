/*
 * Runs a table of field texts through `checkField` and compares the message, where an empty one
 * means that the text is accepted.
 */
import { expect, test } from "vitest";
import { checkField, type CheckedField } from "@/renderer/members/memberFields";

/**
 * The lengths lie one above the limits: 65 against 64, 33 against 32. "50%" is short enough and so
 * reaches the rule on characters.
 */
const cases: ReadonlyArray<{ field: CheckedField; text: string; code?: string; want: string }> = [
  { field: "name", text: "  ", want: "请填写姓名" },
  { field: "name", text: "a".repeat(65), want: "姓名长度为1-64个字符" },
  { field: "name", text: "50%", want: '姓名不能含有 [?"/\\<>*|:%&] 等字符' },
  { field: "account", text: "li.lei_2@acme", want: "" },
  { field: "account", text: "li-lei", want: "帐号只能由字母、数字及符号（._@）组成" },
  { field: "mobilephone", text: "16600001111", want: "" },
  { field: "mobilephone", text: "12600001111", want: "请填写正确的手机号" },
  { field: "mobilephone", text: "61234567", code: "852", want: "" },
  { field: "mobilephone", text: "", code: "852", want: "请填写正确的手机号" },
  { field: "phone", text: "0571-8800", want: "" },
  { field: "phone", text: "1".repeat(33), want: "座机最多为32个字符" },
  { field: "email", text: "李雷@acme.example", want: "" },
  { field: "email", text: "lei@acme", want: "请填写正确的邮箱账号" },
];
// A row without a code is checked as a number of country code 86.
test.each(cases)("$field '$text' $code", ({ field, text, want, code = "86" }) => {
  expect(checkField(field, text, code)).toBe(want);
});
