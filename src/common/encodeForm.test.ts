import { expect, test } from "vitest";
import { encodeForm } from "./encodeForm";

test("a form repeats the key of a list and writes records and long ids as JSON", () => {
  const form = { a: "x y&", b: [1, "z"], c: true, d: [], e: 9007199254740993n, f: { id: 9007199254740993n } };
  expect(encodeForm(form)).toBe("a=x%20y%26&b=1&b=z&c=true&&e=9007199254740993&f=%7B%22id%22%3A9007199254740993%7D");
});
