import { expect, test } from "vitest";
import { mayTouchStore } from "@/renderer/pages/document/mayTouchStore";

const below = (lower: string) => ({ _conditions: [{ type: 1, value: { lower } }] });
const all = { keys: true, values: true };
const entry = (key: string) => ({ key, value: "" });

test.each([
  ["its own edits", "get", [{ _conditions: [{ type: 4, value: "w2_1_22_edits" }] }], true],
  ["what was fetched ahead for it", "getAll", [below("22_w2_1_keyframes_"), all], true],
  ["how many keys there are", "getAll", [below("")], true],
  ["the keys of all", "getAll", [below(""), all], false],
  ["groups that name documents", "getAll", [below("w2_")], false],
  ["another one's text", "getAll", [below("w2_12_"), all], false],
  ["another one's edits beside its own", "getAll", [{ _conditions: [...below("w2_1_")._conditions, ...below("w2_2_")._conditions] }], false], // prettier-ignore
  ["its own text", "set", [[entry("w2_1_22_text")]], true],
  ["another one's edits", "set", [[entry("w2_1_22_text"), entry("w2_2_22_edits")]], false],
  ["its own edits and text", "deleteAndWrite", [[{ type: 4, value: "w2_1_22_edits" }], [entry("w2_1_22_text")]], true],
  ["all", "deleteAndWrite", [[{ type: 1, value: { lower: "" } }], []], false],
  ["nothing that there is", "clear", [], false],
])("a document reaches %s by %s: %j %s", (_what, method, params, want) => {
  expect(mayTouchStore("w2_1", { method, params })).toBe(want);
});
