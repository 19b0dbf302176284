/*
 * Checks that server records carry 64-bit ids without losing a digit, through JSON text, form
 * encoding and nesting, and that defaults, nulls and unknown keys are treated as the tables say.
 * `Member` and `Space` are small records made for this. The last test compares both JSON readers
 * with lossless-json as the reference.
 */
import { parse, stringify } from "lossless-json";
import { expect, test } from "vitest";
import { encodeForm } from "@/common/encodeForm";
import { bigIntSafeJsonParse, parseWithTextIds } from "@/common/bigIntSafeJson";
import { Vldiskfilecomm_AuthInfo } from "./diskcomm";
import { boolean, defineRecord, int32, int64, listOf, nested, optional, text, texts } from "./record";

class Member extends defineRecord({ vid: int64(), name: text(), isTold: boolean(true) }) {}
class Space extends defineRecord({
  id: int64(),
  count: int32(),
  owner: nested(Member),
  members: listOf(Member),
  left: texts(),
  heir: optional(nested(Member)),
}) {}

/**
 * 9007199254740991 is the largest safe integer; 9007199254740993 would become …992 as a double;
 * the last two are the bounds of a signed 64-bit integer. "0" must be sent too, since only the
 * empty text counts as no id.
 */
const ids = ["0", "9007199254740991", "9007199254740993", "9223372036854775807", "-9223372036854775808"];
test.each(ids)("the id %s keeps every digit: in JSON, in a form and nested, on the way out and back", (id) => {
  // `count` and `heir` are left unset: the first is sent as 0, the second not at all.
  const space = new Space({
    id,
    owner: new Member({ vid: id }),
    members: [new Member({ vid: id, name: '空间 "A":1' })],
    left: [id],
  });
  const member = (name: string): string => `{"vid":${id},"name":"${name}","isTold":true}`;
  const [owner, listed] = [member(""), member('空间 \\"A\\":1')];
  const sent = Space.bigIntSafeJsonStringify(space);
  // An `int64` goes out as bare digits, but an entry of `texts` as it was given, here in quotes.
  expect(sent).toBe(`{"id":${id},"count":0,"owner":${owner},"members":[${listed}],"left":["${id}"]}`);
  expect(encodeForm(space.convertToBigIntSafeJsonObject())).toBe(
    `id=${id}&count=0&owner=${encodeURIComponent(owner)}&members=${encodeURIComponent(listed)}&left=${id}`,
  );
  // The reply comes as it was sent, with the listed ids bare, and with blanks around the colons.
  // One reader gives long ids as text and the other as BigInt, yet both records end up equal
  // because the fields turn either into text.
  for (const json of [sent, sent.replace(`["${id}"]`, `[${id}]`), sent.replaceAll(`":${id}`, `" : ${id}`)]) {
    expect(Space.createFromBigIntSafeJsonObject(Space.restTransformResponse(json))).toEqual(space);
    expect(Space.createFromBigIntSafeJsonObject(Space.bigIntSafeJsonParse(json))).toEqual(space);
  }
});

test("an empty id is not sent, a name that the record does not know never", () => {
  // `Object.assign` gets the unknown `corpId` past the type check on literals.
  const member = new Member(Object.assign({ vid: "" }, { corpId: "7" }));
  expect(member.convertToBigIntSafeJsonObject()).toEqual({ name: "", isTold: true });
});

test("what a reply leaves out, or has as null, takes its default; an optional part can tell", () => {
  const space = Space.createFromBigIntSafeJsonObject({ id: 12, owner: null, members: [], more: 1 });
  expect(space).toEqual(new Space({ id: "12" }));
  expect(space.owner.isTold).toBe(true);
  expect(space.heir).toBeUndefined();
  // An empty object is still a value, so it is read into a record of defaults, whereas an absent
  // `heir` stays undefined.
  expect(Space.createFromBigIntSafeJsonObject({ heir: {} }).heir).toEqual(new Member());
  expect(() => Space.createFromBigIntSafeJsonObject({ owner: "12" })).toThrow("a record was expected");
});

test("an entry of a member list keeps what only the server knows, fit for pages", () => {
  const entry = Vldiskfilecomm_AuthInfo.createFromBigIntSafeJsonObject({ id: 5, circle_id: null, more: { ids: [2n ** 62n] } });
  // `JSON.stringify` throws on a BigInt, so the nested 2^62 must already be text. The null
  // `circle_id` leaves its field undefined, which JSON omits.
  expect(JSON.parse(JSON.stringify(entry))).toEqual({ id: "5", type: 0, auth: 0, more: { ids: [String(2n ** 62n)] } });
});

const long = "12345678901234567890";
/**
 * Long digits here also stand inside strings, behind escaped quotes and backslashes, in fractions
 * and exponents, under an empty key and alone; only whole numbers outside strings may be turned
 * into ids.
 */
const tricky = [
  `{"a":"b\\":${long},","c":${long}}`,
  `{"a":":${long},","b":"x\\\\","c":-${long}}`,
  `[${long},"${long}",1.5,${long}.5,1e3,${long}e1]`,
  `{"a" : ${long} , "b:":${long},"":${long}}`,
  `{"a":{"b":[{"c":${long}}]},"d":"\\u0022:${long},"}`,
  `${long}`,
];
test.each(tricky)("JSON is read as by the exact reader alone: %s", (json) => {
  // Whole numbers beyond the safe range go to `ofLong`; everything else, such as 1.5 or 1e3,
  // becomes an ordinary number.
  const exact = (ofLong: (digits: string) => unknown) =>
    parse(json, null, (digits) =>
      /^-?\d+$/.test(digits) && !Number.isSafeInteger(Number(digits)) ? ofLong(digits) : Number(digits),
    );
  expect(parseWithTextIds(json)).toEqual(exact(String));
  expect(bigIntSafeJsonParse(json)).toEqual(exact(BigInt));
  expect(stringify(bigIntSafeJsonParse(`{"id":${long}}`))).toBe(`{"id":${long}}`);
});
