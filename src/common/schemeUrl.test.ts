import { expect, test } from "vitest";
import { parseSchemeUrl } from "@/common/schemeUrl";

const cases = [
  { text: "NIMBRA://public.action/openspace?spaceid=1&folderid=", path: "/openspace", query: { spaceid: "1", folderid: "" } },
  { text: "nimbra://x/a?q=%E7%A9%BA+%26%3D=1#b", path: "/a", query: { q: "空+&==1" } },
  { text: "nimbra://x/a?q=100%&r=%zz%41&s=%ff", path: "/a", query: { q: "100%", r: "%zzA", s: "%ff" } },
  { text: "nimbra://x/a?id=1&id=2&i%64=3", path: "/a", query: { id: "1" } },
  { text: "nimbra://x?a=1", path: "", query: { a: "1" } },
];
test.each(cases)("$text", ({ text, path, query }) => {
  const { protocol, pathname, query: read } = parseSchemeUrl(text);
  expect([protocol, pathname, { ...read }]).toEqual(["nimbra:", path, query]);
});

test("names in a query reach nothing that the record inherits", () => {
  expect(parseSchemeUrl("nimbra://x/a").query["constructor"]).toBeUndefined();
  expect(parseSchemeUrl("nimbra://x/a?__proto__=b").query["__proto__"]).toBe("b");
  expect(parseSchemeUrl("/usr/bin/node")).toMatchObject({ protocol: "", pathname: "" });
});
