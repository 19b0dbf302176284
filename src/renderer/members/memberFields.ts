/*
 * Turns a stored member into the texts of a form and checks such texts. The checks are a table of
 * ordered rules for a field; `checkField` walks them and answers the message of the first that
 * objects. Both the order of the fields and that of the rules within a field therefore decide what
 * the user sees first.
 */
import { chinaCode } from "@/renderer/members/countryCodes";
import type { MemberRecord } from "@/renderer/members/memberRecord";

/** What is typed. */
export type MemberFields = Readonly<
  Record<"name" | "alias" | "account" | "mobilephone" | "phone" | "email" | "address" | "position", string>
>;
export type CheckedField = "name" | "alias" | "account" | "mobilephone" | "phone" | "email";

export const fieldsOf = (member: Partial<MemberRecord> = {}): MemberFields => ({
  name: member.name ?? "",
  alias: member.english_name ?? "",
  account: member.acctid ?? "",
  mobilephone: member.mobile ?? "",
  phone: member.phone ?? "",
  email: member.emailaddr ?? "",
  address: member.address ?? "",
  position: member.position ?? "",
});

type Rule = readonly [isWrong: (text: string, countryCode: string) => boolean, message: string];

const holdsForbidden = (text: string): boolean => /[?"/\\<>*|:%&]/.test(text);
const isLongerThan =
  (length: number) =>
  (text: string): boolean =>
    text.length > length;
/**
 * With China's code a number has 11 digits, starts with 1 and goes on with 1 or 3 to 9, so
 * 12600001111 fails at its second digit. Other codes take one digit or more, so an empty text is
 * wrong there too.
 */
const isMobile = (text: string, countryCode: string): boolean =>
  (countryCode === chinaCode ? /^1[13-9]\d{9}$/ : /^\d+$/).test(text);
const isEmail = (text: string): boolean => /^[\w.\-\u4e00-\u9fa5]+@[\w.-]+\.[a-z]{2,8}$/i.test(text);

const rules: Readonly<Record<CheckedField, readonly Rule[]>> = {
  name: [
    [(text) => text.trim() === "", "请填写姓名"],
    [isLongerThan(64), "姓名长度为1-64个字符"],
    [holdsForbidden, '姓名不能含有 [?"/\\<>*|:%&] 等字符'],
  ],
  alias: [
    [isLongerThan(64), "别名长度不能超过64个字符"],
    [holdsForbidden, '别名不能含有 [?"/\\<>*|:%&] 等字符'],
  ],
  account: [
    [isLongerThan(64), "账号长度为1-64个字符"],
    [(text) => /[^a-z\d._@]/i.test(text), "帐号只能由字母、数字及符号（._@）组成"],
  ],
  mobilephone: [[(text, countryCode) => !isMobile(text, countryCode), "请填写正确的手机号"]],
  phone: [
    [(text) => /[^\d-]/.test(text), "座机号码由1-32位的纯数字和'-'号组成"],
    [isLongerThan(32), "座机最多为32个字符"],
  ],
  email: [[(text) => text !== "" && !isEmail(text), "请填写正确的邮箱账号"]],
};

/**
 * Keeps the order in which the rules are written, from name to email.
 */
export const checkedFields = Object.keys(rules) as readonly CheckedField[];

/** What is wrong with the text, to be translated; "" when nothing is. */
export function checkField(field: CheckedField, text: string, countryCode: string): string {
  return rules[field].find(([isWrong]) => isWrong(text, countryCode))?.[1] ?? "";
}
