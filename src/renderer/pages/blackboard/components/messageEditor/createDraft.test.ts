/*
 * Puts text into a draft that has no editor, at places held beforehand, and checks where it lands.
 * Places count from 1 and the emoji takes one, so the text here runs from 1 to 6.
 */
import { expect, test } from "vitest";
import { createDraft } from "@/renderer/pages/blackboard/components/messageEditor/createDraft";
import { textOf, type EditorChild } from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";

const emoji: EditorChild = { type: "image", character: "[赞]" };
const text = (content: string): EditorChild => ({ text: content });

test.each([
  { name: "between two words", at: [3, 3], want: "ab<link>[赞]cd" },
  { name: "behind an emoji", at: [4, 4], want: "ab[赞]<link>cd" },
  { name: "in place of what was selected", at: [2, 5], want: "a<link>d" },
])("what arrives after its editor has gone stands where it was brought to: $name", ({ at: [from = 0, to = 0], want }) => {
  const draft = createDraft({} as never, { data: [{ children: [text("ab"), emoji, text("cd")] }], imglist: [] }, () => {});
  const place = draft.holdPlace({ from, to });
  // Held before anything changes, it has to move with the text: when six characters replace 2 to
  // 5, 6 becomes 9.
  const end = draft.holdPlace({ from: 6, to: 6 });
  draft.put([text("<link>")], place.now());
  expect(textOf(draft.text.value)).toBe(want);
  draft.put([text("!")], end.now());
  expect(textOf(draft.text.value)).toBe(`${want}!`);
});
