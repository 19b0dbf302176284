/*
 * Checks that a document survives being written to a record and read back, and that a stored one
 * which breaks the rules falls back to its plain text. The last test looks at what
 * `WrittenDocument` draws from a document for mentions and the summary. All build their documents
 * with the schema of the real editor elements, so a change to those elements can show here.
 */
import { getSchema, type JSONContent } from "@tiptap/core";
import { expect, test } from "vitest";
import { documentElements } from "@/renderer/editor/documentElements";
import { readRecord, writeRecord } from "@/renderer/editor/documentRecord";
import { emptyRecord } from "@/renderer/editor/storedDocument";
import { WrittenDocument } from "@/renderer/editor/WrittenDocument";

const schema = getSchema(documentElements());
const paragraph = (...content: JSONContent[]): JSONContent => ({ type: "paragraph", content });
const text = (words: string): JSONContent => ({ type: "text", text: words });
const rowOf = (...colspans: readonly number[]): JSONContent => ({
  type: "table",
  content: [
    {
      type: "tableRow",
      content: colspans.map((colspan) => ({ type: "tableCell", attrs: { colspan }, content: [paragraph()] })),
    },
  ],
});
const mention = { type: "mention", attrs: { uin: "7", character: "周雨桐" } };
const write = (...content: JSONContent[]) => schema.nodeFromJSON({ type: "doc", content });

// The 11 in `attribs` is the length of the text: 6 signs in the first line, 1 in the second, 2
// line breaks and the 2 signs of the end mark.
test("a document is the same after it was saved and loaded, and others can read its text", () => {
  const list = { type: "taskList", content: [{ type: "taskItem", attrs: { checked: true }, content: [paragraph(text("二"))] }] };
  const document = write(paragraph(text("一 "), mention), list);
  const record = writeRecord(document);
  expect(record).toMatchObject({ text: "一 @周雨桐\n二\n\u000F\u0003", attribs: "*0+11" });
  expect(readRecord(schema, JSON.parse(JSON.stringify(record))).eq(document)).toBe(true);
  expect(writeRecord(readRecord(schema, emptyRecord))).toEqual(emptyRecord);
});

// They fail at different steps: an unknown type while the nodes are built, misplaced text in
// `check`, wide rows in `checkTables`, where eleven cells of 100 make 1,100 columns. A lone
// paragraph is valid and is turned away only by its type.
test.each([
  ["an element that nobody knows", { type: "doc", content: [{ type: "applet" }] }],
  ["text where none can stand", { type: "doc", content: [text("x")] }],
  ["a cell that stops the window", { type: "doc", content: [rowOf(3_000_000)] }],
  ["many that do so together", { type: "doc", content: [rowOf(...Array<number>(11).fill(100))] }],
  ["a picture of no web address", { type: "doc", content: [{ type: "image", attrs: { src: "file:///etc/passwd" } }] }],
  ["no document", paragraph(text("x"))],
])("a stored document is shown as plain text when it holds %s", (_what, stored) => {
  const record = { text: "a\n\nb\n\u000F\u0003", attribs: "", numToAttrib: [["document", JSON.stringify(stored)]] as const };
  expect(readRecord(schema, record).eq(write(paragraph(text("a")), paragraph(), paragraph(text("b"))))).toBe(true);
});

// The limit of 40 counts UTF-16 units: 4 for the name with its @, 2 for the words and 17 × 2 for
// the emoji.
test("those who are mentioned are told the words beside their names", () => {
  const document = write(paragraph(text("早")), paragraph(mention, text(`请看${"😀".repeat(30)}`)));
  const { mentions, summary } = new WrittenDocument(document, {}, document);
  expect(mentions).toEqual([{ vid: "7", name: "周雨桐", text: `@周雨桐请看${"😀".repeat(17)}` }]);
  expect(summary).toMatch(/^早 @周雨桐请看/);
});
