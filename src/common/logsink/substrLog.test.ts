import { inspect } from "node:util";
import { expect, test } from "vitest";
import { substrLog } from "@/common/logsink/substrLog";

const twice = { a: 1 };
const circle: Record<string, unknown> = {};
circle["self"] = circle;

const cases = [
  {
    name: "blanks and lists",
    value: { name: "a b", list: [1, 2, 3, 4, 5] },
    want: "{name:'ab',list:[1,2,'[!!skiplog:3/5...]']}",
  },
  { name: "two items are no long list", value: [1, 2], want: "[1,2]" },
  { name: "an object met before", value: [twice, twice], want: "[{a:1},'[Circular]']" },
  { name: "a circle", value: circle, want: "{self:'[Circular]'}" },
  { name: "five levels down", value: { a: { b: { c: { d: { e: {} } } } } }, want: "{a:{b:{c:{d:{e:'[Object]'}}}}}" },
  { name: "an error", value: new TypeError("not found"), want: "'Error:notfound'" },
  { name: "bytes", value: Buffer.alloc(10), want: "'[Buffer:10]'" },
  { name: "a date", value: new Date(), want: "{}" },
  { name: "a large number", value: { id: 2n ** 60n }, want: "{id:'1152921504606846976'}" },
  { name: "a long text", value: ["x".repeat(1025)], want: `['${"x".repeat(1012)}[sublog...]']` },
];
test.each(cases)("$name", ({ value, want }) => expect(substrLog(value)).toBe(want));

test("writes like Node's inspector, in pages too", () => {
  const value = {
    names: { "a-b": 1, $c: null, é: undefined, _d1: -0, e: Number.NaN, f: true },
    texts: { quote: "it's", both: `it's "it"`, all: "' \" `", control: "a\n\t\u0001\\", wide: "中文", half: "😀".slice(0, 1) },
  };
  const inspected = inspect(value, { breakLength: Infinity, compact: true }).replace(/\s/g, "");
  expect(substrLog(value)).toBe(inspected);
});
