/*
 * Runs copied HTML and copied card payloads through their readers and compares what comes out. The
 * helper read fills in the defaults of a copy from outside Halyx, while textOf and linksOf split
 * the messages, so that text and cards are checked apart. Picture paths come back beside the
 * messages.
 */
import { expect, test } from "vitest";
import type { RichMessage } from "@/common/contract/boardRecords";
import { parseBufferDataFromClipBoard } from "@/renderer/pages/blackboard/components/messageEditor/editor/cardPayload";
import { readCopiedHtml } from "@/renderer/pages/blackboard/components/messageEditor/editor/readCopiedHtml";
import { getDocLinkType } from "@/renderer/pages/blackboard/content/linkCards";

const kindOf = (link: string) => getDocLinkType(link, ["drive.test"]);
const read = (html: string, { isOfHalyx = false, files = [] as readonly string[], hasMarks = false } = {}) =>
  readCopiedHtml({ html, isOfHalyx, files }, { kindOf, hasMarks });
/**
 * Items without text count as "" and card messages are skipped. Nothing is put between items, so a
 * line break in an expected text comes from the reader.
 */
const textOf = (messages: readonly RichMessage[]): string =>
  messages
    .flatMap((message) => message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? [])
    .map((item) => ("text_msg" in item ? item.text_msg.content : ""))
    .join("");
const linksOf = (messages: readonly RichMessage[]) =>
  messages.flatMap((message) => message["hx_richmessage_bb.LINK_MESSAGE"] ?? []);

// Numbers go on from the last one given: a start of 3 and a value of 7 make 3, 7, 8. The span of
// weight 700 gets its signs although hasMarks is off here; a strong element does not, as the next
// test shows.
test.each([
  { name: "each list counts from 1", html: "<ol><li>a</li><li>b</li></ol><ol><li>c</li></ol>", want: "1. a2. b1. c" },
  {
    name: "an entry keeps its number",
    html: '<ol start="3"><li>a</li><li value="7">b</li><li>c</li></ol>',
    want: "3. a7. b8. c",
  },
  { name: "a list in a list stands further in", html: "<ul><li>a<ul><li>b</li></ul></li></ul>", want: "* a    * b" },
  { name: "a paragraph ends its line once", html: "<p>a<br></p><p>b</p>", want: "a\nb\n" },
  {
    name: "what is bold by its weight is marked",
    html: '<p><span style="color:red;font-weight:700"> a </span></p>',
    want: "**a**\n",
  },
  {
    name: "a link of the drive stays an address",
    html: '<a href="https://drive.test/s?k=1">a</a>',
    want: "https://drive.test/s?k=1",
  },
  { name: "scripts and styles are no text", html: "<style>p{}</style><script>alert(1)</script>a", want: "a" },
])("$name", ({ html, want }) => expect(textOf(read(html).messages)).toBe(want));

test("bold and code get their signs only where these are shown", () => {
  const html = "<strong>a</strong> <code>b</code>";
  expect(textOf(read(html, { hasMarks: true }).messages)).toBe("**a** `b`");
  expect(textOf(read(html).messages)).toBe("a b");
});

test("a document comes as a card, and its name is no text", () => {
  const address = "https://drive.test/cgi-bin/doc/scrivo/excel?docid=e2_1&scode=abc";
  const { messages } = read(`see <a href="${address}">Plan</a>`);
  // The excel in the path becomes doc_type 1, and scode becomes the share code. toMatchObject lets
  // the card carry further fields.
  expect(linksOf(messages)).toMatchObject([
    { link_url: address, title: "Plan", "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { doc_share_code: "abc", doc_type: 1 } },
  ]);
  expect(textOf(messages)).toBe("see ");
});

test("only messages of Halyx name pictures of this machine", () => {
  // %zz is no valid escape, and decodeURIComponent would throw on it: that picture is left out,
  // yet the one before it still counts.
  const html = '<img src="file:///tmp/a%20b.png"><img src="file:///etc/%zz.png"><img src="https://a.example/c.png">';
  expect(read(html).pictures).toEqual([]);
  expect(read(html, { isOfHalyx: true }).pictures).toEqual(["/tmp/a b.png"]);
  const stickers = { isOfHalyx: true, files: ["/t/1.png", "/t/2.gif", "/t/note.txt"] };
  const { messages, pictures } = read('[自定义表情]a[自定义表情]<img src="x">', stickers);
  // note.txt is no picture and is dropped. Of the two signs in the text only the first goes; the
  // second stays as text.
  expect([textOf(messages), pictures]).toEqual(["a[自定义表情]", ["/t/1.png", "/t/2.gif"]]);
});

test("of copied files the text has the addresses, or the names of those that have none", () => {
  const files = [
    { file_name: "a.pdf", file_url: "https://drive.test/s?k=1" },
    { file_name: "b.pdf" },
    { file_name: "c.png", isImage: true },
  ];
  const messages = parseBufferDataFromClipBoard({ files, links: [{ url: "https://drive.test/s?k=2" }] });
  expect(textOf(messages ?? [])).toBe("https://drive.test/s?k=1 [文件] b.pdf https://drive.test/s?k=2\n");
  // A list without entries counts like a missing one.
  expect(parseBufferDataFromClipBoard({ files: [] })).toBeUndefined();
});
