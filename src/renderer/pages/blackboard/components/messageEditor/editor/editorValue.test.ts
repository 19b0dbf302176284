/*
 * Checks that editor values survive the way into the ProseMirror document and back, and the way
 * into stored messages and back. The real schema from `messageElements` is used, so a change to an
 * element's name or fields shows up here as well. The other cases pin down trimming, word counts,
 * command texts, the parts read out of a message and shortened board names.
 */
import { getSchema } from "@tiptap/core";
import { expect, test } from "vitest";
import type { RichMessageItem } from "@/common/contract/boardRecords";
import {
  documentOf,
  editorValueToRichMessages,
  EMPTY,
  getEditData,
  getElementStr,
  getPlaintext,
  getWordNumber,
  richMessagesToEditorValue,
  valueOf,
  type EditorChild,
  type EditorValue,
} from "@/renderer/pages/blackboard/components/messageEditor/editor/editorValue";
import { messageElements } from "@/renderer/pages/blackboard/components/messageEditor/editor/messageElements";

/**
 * With no keys and no commands the elements still yield the full schema, which is what these tests
 * need of them.
 */
const schema = getSchema(messageElements({ keys: {}, commands: () => [] }));
const written = (...children: readonly EditorChild[]): EditorValue => [{ children }];
const text = (content: string): RichMessageItem => ({ content_type: 0, text_msg: { content } });
const alice: EditorChild = { type: "mention", character: "Alice", uin: "16888498602639361" };
const board: EditorChild = { type: "hash", name: "固件发布", blackboardId: "9223372036854775001", creator: "16888498602639362" };
const smile: EditorChild = { type: "image", character: "[微笑]" };

test.each([
  { name: "nothing", value: EMPTY },
  { name: "line breaks and tabs", value: written({ text: "one\n\n\ttwo\n" }) },
  { name: "signs beside each other, and at both ends", value: written(alice, smile, { text: " and " }, board) },
])("what stands in the editor is what a draft brings back: $name", ({ value }) => {
  // `nodeFromJSON` does not verify content against the schema, so `check` has to follow: it throws
  // if the document breaks a content rule.
  const document = schema.nodeFromJSON(documentOf(value));
  document.check();
  const read = valueOf(document.toJSON());
  // `valueOf` puts empty texts around elements, so these are dropped on both sides. It also gives
  // elements a `children` field the samples lack, hence a match instead of strict equality.
  expect(read[0]?.children.filter((child) => !("text" in child) || child.text !== "")).toMatchObject(
    value[0]!.children.filter((child) => !("text" in child) || child.text !== ""),
  );
  // Empty texts and `children` don't reach the document, so here both sides must agree exactly.
  expect(documentOf(read)).toEqual(documentOf(value));
});

test("drafts of older versions lose what the editor doesn't know", () => {
  const old = [{ children: [{ text: "a" }, { type: "authtips", character: "no" }, { text: "b" }] }] as unknown as EditorValue;
  expect(schema.nodeFromJSON(documentOf(old)).textContent).toBe("ab");
});

// The mention splits the message into three children. The blank after "hello" and the wide blank
// before "bye" touch the mention, not an end, so they stay.
test("only the two ends of a message lose their blanks, and they don't count", () => {
  const value = written({ text: "  hello " }, alice, { text: "\u3000bye \n" });
  const name = { content_type: 5, at_msg: { uin: "16888498602639361", name: "Alice" } };
  expect(editorValueToRichMessages(value)).toEqual([text("hello "), name, text("\u3000bye")]);
  // "hello " has 6 signs, Alice counts 5 and one for the @, and "bye" with its wide blank has 4.
  expect(getWordNumber(value)).toBe(6 + 6 + 4);
  expect(editorValueToRichMessages(written({ text: " \n " }))).toEqual([text("")]);
  expect(getWordNumber(written({ text: " \n " }))).toBe(0);
});

test("a stored message is written again as it was, without what the editor doesn't know", () => {
  // The empty text between emoji and board link becomes an item of its own, so equality further
  // down also proves that empty texts survive.
  const items = editorValueToRichMessages(written({ text: "a" }, smile, { text: "" }, board, { text: "b" }));
  const unknown = { content_type: 42 } as unknown as RichMessageItem;
  expect(editorValueToRichMessages(richMessagesToEditorValue([...items, unknown]))).toEqual(items);
  expect(richMessagesToEditorValue([unknown])).toEqual([]);
});

test("a text is a command only when it is nothing but text and command", () => {
  expect(getPlaintext(written({ text: "/blackboard log" }))).toBe("/blackboard log");
  expect(getPlaintext(written({ text: "/blackboard log" }, smile, { text: "" }))).toBe(-1);
  const word: EditorChild = { type: "botcommand", cmd: "/天气", cmdparm: "[城市]", webhookid: "1" };
  // The command brings its own blank, so "上海" follows without one being typed.
  expect(getPlaintext(written({ text: "" }, word, { text: "上海" }))).toBe("/天气 上海");
  const post = editorValueToRichMessages(written({ text: "" }, word, { text: "上海" }, smile, { text: "" }));
  expect(post).toContainEqual(text("/天气 ")); // what was typed is not lost with the bot
});

test("of several texts and documents in a message the last one counts, pictures all", () => {
  const picture = (file_id: string) => ({
    contenttype: 19,
    "hx_richmessage_bb.FILE_MESSAGE": { file_id, file_name: "a.png", width: 1, height: 1 },
  });
  const body = (content: string) => ({ "hx_richmessage_bb.RICH_MESSAGE": { messages: [text(content)] } });
  // The entry of type 80 carries neither text, picture nor card and must not disturb the rest.
  // Without an entry of type 13 the card is null.
  const parts = getEditData([body("one"), picture("1"), { contenttype: 80 }, picture("2"), body("two")]);
  expect(parts).toMatchObject({ RICH_MESSAGE: [text("two")], FILE_ARR: [{ file_id: "1" }, { file_id: "2" }], LETTRIO: null });
});

// Nine signs stay as they are; from ten on the first ten are followed by dots.
test.each([
  ["123456789", "123456789"],
  ["1234567890", "1234567890..."],
  ["123456789012", "1234567890..."],
])("the board %s is called %s in a text", (name, short) => expect(getElementStr(name)).toBe(short));
