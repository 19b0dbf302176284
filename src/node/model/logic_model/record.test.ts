import { expect, test } from "vitest";
import { bigIntSafeJsonParse, bigIntSafeJsonStringify } from "./bigIntSafeJson";
import { boolean, defineRecord, int32, int64, listOf, nested, text } from "./record";

const Member = defineRecord({ vid: int64(), name: text(), isTold: boolean(true) });
const Space = defineRecord({ id: int64(), count: int32(), owner: nested(Member), members: listOf(Member) });

const id = "9007199254740993123"; // a number would round it

test("ids keep every digit on the way out and back, nested ones too", () => {
  const space = new Space({ id, owner: new Member({ vid: "0" }), members: [new Member({ vid: id, name: '空间 "A"' })] });
  const sent = bigIntSafeJsonStringify(space.convertToBigIntSafeJsonObject());
  expect(sent).toBe(
    `{"id":${id},"count":0,"owner":{"vid":0,"name":"","isTold":true},"members":[{"vid":${id},"name":"空间 \\"A\\"","isTold":true}]}`,
  );
  expect(Space.createFromBigIntSafeJsonObject(bigIntSafeJsonParse(sent))).toEqual(space);
});

test("an empty id is not sent, a name that the record does not know never", () => {
  const member = new Member(Object.assign({ vid: "" }, { corpId: "7" }));
  expect(member.convertToBigIntSafeJsonObject()).toEqual({ name: "", isTold: true });
});

test("what a reply leaves out, or has as null, takes its default", () => {
  const space = Space.createFromBigIntSafeJsonObject({ id: 12, owner: null, members: [], more: 1 });
  expect(space).toEqual(new Space({ id: "12" }));
  expect(space.owner.isTold).toBe(true);
});
