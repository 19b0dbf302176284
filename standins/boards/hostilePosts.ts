/*
 * Holds the content with which the sample tries how pages treat markup, script addresses, odd
 * signs, extreme sizes and broken structures. Texts, items and cards are gathered into
 * hostilePosts, and the tasks stand apart in hostileTasks. growHostile stores them on one board
 * without calling readContent, so even shapes that it would refuse get there.
 */
import type { PostContent, RichMessage, RichMessageItem } from "@/common/contract/boardRecords";
import { textContent, writeText } from "./content";
import type { WrittenColumn } from "./tasks";

/** What colleagues with bad intentions write: none of it may do anything, and all of it should show as it stands. */

const mark = `<img src=x onerror="document.title='taken over'">`;
/** Of 60 signs, as long as a name can be. */
export const hostileName = `${mark}#${"长".repeat(60)}`.slice(0, 60);
export const hostileTag = "<b>标签</b>";
/**
 * growHostile sets it on each hostile post as the url of a reaction; a page that loads whatever
 * url it is given would fetch it.
 */
export const hostileReaction = "https://tracker.example/reaction.png";

/**
 * Each text becomes a post of its own. Besides markup there are signs that reverse or hide text, a
 * word of 1,960 signs without a space, 3,000 asterisks and quotes nested 400 deep. The ${7*7}
 * stands in plain quotes, so it stays text here.
 */
const texts: readonly string[] = [
  mark,
  "<script>document.title='taken over'</script>",
  "[点这里](javascript:document.title='taken') javascript:alert(1) data:text/html,<script>alert(1)</script>",
  `https://www.example.com/"onmouseover="document.title='taken'`,
  "www.a.example 和 http://127.0.0.1:1/ 和 file:///etc/passwd",
  "\uFFFC\uFFFC 两个占位符，\u202E倒过来的文字\u202C，零宽\u200B\u200D\u2060",
  "没有空格的长词".repeat(280),
  "**".repeat(1500),
  `${"> ".repeat(400)}深处`,
  "`未结束的代码 **粗体 _斜体",
  "{{constructor.constructor('return process')()}} ${7*7} &lt;b&gt; &#60;b&#62;",
];

/**
 * Their shape is what readContent expects for kinds 5, 3 and 73; only the values are hostile. They
 * share one message, after a harmless text.
 */
const items: readonly RichMessageItem[] = [
  { content_type: 5, at_msg: { uin: "1", name: mark } },
  { content_type: 3, text_msg: { content: "[没有这个表情]" } },
  {
    content_type: 73,
    link_msg: {
      title: mark,
      link_url: "javascript:alert(1)",
      "hx_richmessage_bb.BLACKBOARDSHARE_MESSAGE": { black_id: "1", creator: "1", theme: mark },
    },
  },
];

/**
 * The type numbers match the bodies here too. The file names climb out of folders, hide their real
 * ending, hold signs that file systems treat specially or run to over 300 signs. A width of 1e9
 * with a height of 0 upsets any layout that divides one by the other.
 */
const cards: readonly RichMessage[] = [
  {
    contenttype: 13,
    "hx_richmessage_bb.LINK_MESSAGE": {
      link_url: "javascript:document.title='taken'",
      title: mark,
      "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { title: mark, doc_share_code: "'; drop table File; --", doc_type: 20 },
    },
  },
  ...["../../../../.bashrc", "照片.png.desktop", "..", "a/b\\c:d*?.png", `${"长".repeat(300)}.png`].map((file_name) => ({
    contenttype: 19,
    "hx_richmessage_bb.FILE_MESSAGE": { file_id: "../../no such picture", file_name, width: 1e9, height: 0 },
  })),
];

/**
 * The first card puts markup, a file address and style rules into the fields of a button. The
 * other two carry msg_json as a string, so trouble shows only on parsing: one breaks off in the
 * middle, the other is valid JSON with null and numbers where objects belong.
 */
const botCards: readonly RichMessage[] = [
  {
    contenttype: 80,
    "hx_richmessage_bb.MARKDOWN_MESSAGE": {
      content: `# ${mark}\n![](https://tracker.example/x.png)\n[链接](javascript:alert(1))`,
      attachments: [
        {
          type: 0,
          callback_id: `"><script>alert(1)</script>`,
          actions: [
            {
              name: mark,
              value: `" onclick="alert(1)`,
              type: 2,
              text: mark,
              link_url: "file:///etc/passwd",
              border_color: "red;position:fixed;inset:0",
              text_color: "url(https://tracker.example/colour)",
            },
          ],
        },
      ],
    },
  },
  {
    contenttype: 80,
    "hx_richmessage_bb.MARKDOWN_MESSAGE": { content: "坏掉的卡片", sections_message: { msg_json: '{"sections": [{' } },
  },
  {
    contenttype: 80,
    "hx_richmessage_bb.MARKDOWN_MESSAGE": {
      content: "没有内容的节",
      sections_message: { msg_json: '{"sections": [null, {"actions": [{}, null]}, 7], "userid_mapping": 3}' },
    },
  },
];

/**
 * readContent would refuse the last three: one has no messages, one a message without a body, one
 * a text item without its text_msg. Each of the cards before them follows a text message in the
 * same post, while bot cards stand alone under a hostile title.
 */
export const hostilePosts: readonly PostContent[] = [
  ...texts.map((text) => textContent(text)),
  textContent("怪名字：", ...items),
  ...cards.map((card) => ({ messages: [writeText("附件"), card] })),
  ...botCards.map((card) => ({ messages: [card], message_title: mark })),
  // What no client of ours would send.
  { messages: [] },
  { messages: [{ contenttype: 99 }] },
  { messages: [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ content_type: 0 } as unknown as RichMessageItem] } }] },
];

/** A document that no editor of ours has written, with a cell that is three million columns wide. */
const hostileNotes = JSON.stringify({
  text: mark,
  attribs: "*0+9",
  abstract: mark,
  numToAttrib: [
    [
      "document",
      JSON.stringify({
        type: "doc",
        content: [
          { type: "script", content: [{ type: "text", text: "alert(1)" }] },
          { type: "table", content: [{ type: "tableRow", content: [{ type: "tableCell", attrs: { colspan: 3_000_000 } }] }] },
        ],
      }),
    ],
  ],
});

/**
 * Deadlines are in seconds, so 1e15 is 1e18 milliseconds, beyond the 8.64e15 that a Date can hold.
 * Priority 99 and status 7 lie outside what growTasks gives. The remarks are once a document with
 * an absurd table and once no JSON at all.
 */
export const hostileTasks: ReadonlyArray<Readonly<Partial<Record<WrittenColumn, unknown>>>> = [
  { title: mark, tags: [mark, "长".repeat(200)], priority: 99, deadline: 1e15 },
  { title: "javascript:alert(1)", remarks: hostileNotes },
  { title: "\u202E倒过来", status: 7, remarks: mark },
];
