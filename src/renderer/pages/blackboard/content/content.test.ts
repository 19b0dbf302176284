/*
 * Checks how posts are read and how they are shown. The first half calls readRichText alone and
 * compares its nodes in a short notation, where a failure is easy to read. The second half mounts
 * PostContent on a board page and looks at the DOM, at the events on the board's bus and at what
 * goes over the bridge. Both halves build their posts with the same small helpers, whose ids must
 * agree with the member and the boards that the page is opened with.
 */
import { flushPromises } from "@vue/test-utils";
import { h, nextTick } from "vue";
import { expect, test, vi } from "vitest";
import type {
  BlackboardInfo,
  BlackboardPost,
  BotAction,
  BotSections,
  RichMessage,
  RichMessageItem,
} from "@/common/contract/boardRecords";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import type { BotEvent } from "@/common/contract/boardServices";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import type { FakeService } from "@/renderer/platform/fakeService";
import PostContent from "@/renderer/pages/blackboard/content/PostContent.vue";
import { readRichText } from "@/renderer/pages/blackboard/content/readRichText";

const text = (content: string): RichMessageItem => ({ content_type: 0, text_msg: { content } });
const emoji = (content: string): RichMessageItem => ({ content_type: 3, text_msg: { content } });
const at = (uin: string, name: string): RichMessageItem => ({ content_type: 5, at_msg: { uin, name } });

/**
 * The creator "5" is also the member that `open` logs in, and board "1" is one of the two it puts
 * into the store.
 */
const postOf = (items: readonly RichMessageItem[]): BlackboardPost => ({
  blackid: "1",
  postid: "2",
  floor: 1,
  creator: "5",
  createus: "0",
  flag: 0,
  content_json: { messages: [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: items } }] },
});

/** As one would write it: tags for elements, brackets for the rest. */
const show = (nodes: readonly ContentNode[]): string =>
  nodes
    .map((node): string => {
      // Text isn't escaped: `<img src=x>` in an expectation is what was typed, while an element
      // would also have its closing tag.
      if (typeof node === "string") return node;
      switch (node.kind) {
        case "element":
          return `<${node.tag}>${show(node.children)}</${node.tag}>`;
        case "comment":
          return `{comment ${node.text}}`;
        case "link":
          return `{link ${node.url} ${show(node.children)}}`;
        case "mention":
          return `{@${node.vid} ${node.name}}`;
        case "emoji":
          return `{emoji ${node.emoji.shortcut}}`;
        // What is left are bot mentions and boards, which both carry a name.
        default:
          return `{${node.kind} ${node.name}}`;
      }
    })
    .join("");

/**
 * Each row has a name, what is typed, and what must stand within the single paragraph that the
 * test adds. Some rows pull against each other: `*300*` is slanted, yet `2*3*4` keeps its stars
 * even inside bold words. Whoever loosens one rule finds here what it costs another.
 */
const inOneLine = [
  ["two bold words", "**a** 和**b**", "<strong>a</strong> 和<strong>b</strong>"],
  ["marks beside Chinese signs and spaces", "试产*  第一批 *完成", "试产<em>  第一批 </em>完成"],
  ["marks in turn", "*a*b*c*", "<em>a</em>b<em>c</em>"],
  ["bold and slanted at once", "***a***", "<strong><em>a</em></strong>"],
  ["a mark without its end", "**a", "**a"],
  ["marks around numbers", "**100元**12个月 *3天* **2*3*4**", "<strong>100元</strong>12个月 <em>3天</em> <strong>2*3*4</strong>"],
  [
    "marks beside a slash or bracket",
    "**是**/**否** (*a*) _b_，**c**。",
    "<strong>是</strong>/<strong>否</strong> (<em>a</em>) <em>b</em>，<strong>c</strong>。",
  ],
  [
    "bold words side by side, as documents are copied, and before a number",
    "**a****b** **Q1**2027",
    "<strong>a</strong><strong>b</strong> <strong>Q1</strong>2027",
  ],
  ["marks behind a number and a pause", "1: *300*，2, *3 b*", "1: <em>300</em>，2, <em>3 b</em>"],
  ["marks that a backslash keeps from acting", "\\*a\\* \\`b\\` 4\\*5\\*6", "*a* `b` 4*5*6"],
  ["what a backslash keeps from being a list", "1\\. a", "1. a"],
  ["a name in snake case", "my_file_name _a_", "my_file_name <em>a</em>"],
  ["markup", '<img src=x onerror="alert(1)"> &lt;b&gt;', '<img src=x onerror="alert(1)"> &lt;b&gt;'],
  ["code with a link and marks in it", "`**https://a.example** //x`", "<code>**https://a.example** //x</code>"],
  [
    "a remark, not the slashes of an address",
    "http://a.example //b **c**",
    "{link http://a.example http://a.example} {comment //b }<strong>{comment c}</strong>",
  ],
  ["addresses of other kinds", "smb://a/b file:///c", "smb://a/b file:///c"],
  ["an address without scheme", "见www.a.example。", "见{link http://www.a.example www.a.example}。"],
  [
    "marks within an address, and around it",
    "**https://a.example/__init__/_x**",
    "<strong>{link https://a.example/__init__/_x https://a.example/__init__/_x}</strong>",
  ],
  ["what only looks like an address", "报价v1.2.md a@b.com 10.0.0.1 x.y", "报价v1.2.md a@b.com 10.0.0.1 x.y"],
  ["an address in brackets", "(http://a.example/b(c))", "({link http://a.example/b(c) http://a.example/b(c)})"],
  ["a script as an address", "javascript:alert(1) [a](javascript:alert(1))", "javascript:alert(1) [a](javascript:alert(1))"],
  ["the sign that stands for objects", "a\ufffcb", "a\ufffcb"],
] as const;
// The other side of the table above: sums, masked numbers, blanks to fill in, file names, paths
// and patterns full of stars and underscores must come back sign for sign. Even the backslash in
// `C:\*` stays, though the one in `\*a\*` is taken away. If `4*5*6` were read as marks, it would
// show as 456 with a slanted 5.
test.each([
  "4*5*6, 3*(2+1)*4, 2*(a+b)*3, 80%*60%*50%, 100元*12个月*3人, 30厘米*20厘米*10厘米, A4*2*3",
  "30 * 20 * 10, a * b * c, 30* 20* 10, 30 *20 *10",
  "138****1234 和 139****5678, 138***1234 和 139***5678, 12**34 和 56**78, 张**、李**、王*，赵*",
  "签名：____ 日期：____ ___ ___",
  "预算_2026_终版.xlsx 报价_(最终)_v2.xlsx 图_【改】_3 a_-_b_c __init__.py",
  "__init__.py 和 __main__.py, def __init__(self, *args, **kwargs), _草稿_报价.docx 和 _草稿_合同.docx ^_^ 好的 ^_^",
  "*.docx 和 *.xlsx，支持*.jpg、*.png，log*.txt tmp*.txt",
  "\\\\nas01\\项目 C:\\data\\*.csv D:\\data\\*.csv C:\\_tmp src\\_a\\_b\\x C:\\* \\d",
  "*/5 */2 * * * /* a */ /* b */ src/**/*.ts test/**/*.ts",
])("nothing of what was typed vanishes: %s", (written) =>
  expect(show(readRichText([text(written)]).nodes)).toBe(`<p>${written}</p>`),
);

test.each(inOneLine)("a post shows %s", (_name, written, want) => {
  expect(show(readRichText([text(written)]).nodes)).toBe(`<p>${want}</p>`);
});

test("what lies in quotes without end is not lost", () => {
  // Forty quotes within each other are not drawn as quotes: the whole text comes back as it was
  // typed, signs and line break included, without even a paragraph around it.
  const deep = `${"> ".repeat(40)}深处\n二`;
  expect(show(readRichText([text(deep)]).nodes)).toBe(deep);
});

test("mentions and emoji keep their places between lines, lists and code", () => {
  // The marks open in one item and close in another, so the items have to be read as one text,
  // with mentions and emoji holding their places in it. A mention stays one even within code, and
  // its name "<b>" is plain text. The last emoji is unknown and leaves nothing behind.
  const items = [
    text("> a"),
    at("0", ""),
    text("\n\n- **"),
    emoji("[赞]"),
    text("**`"),
    at("7", "<b>"),
    text("`"),
    emoji("[没有]"),
  ];
  expect(show(readRichText(items).nodes)).toBe(
    "<blockquote><p>a{@0 }\n</p></blockquote><p>\n</p><ul><li><strong>{emoji [赞]}</strong><code>{@7 <b>}</code></li></ul>",
  );
});

test("without the complex styles only bold, code, remarks and links are told apart", () => {
  // List signs and single stars stay as typed here, and no paragraph is put around the text. The
  // remark ends with its line, and the slashes within code begin none.
  const { nodes, links } = readRichText([text("- *a* **b** //c\n  `//d` www.e.example")], true);
  expect(show(nodes)).toBe(
    "- *a* <strong>b</strong> {comment //c}\n  <code>//d</code> {link http://www.e.example www.e.example}",
  );
  expect(links).toEqual(["http://www.e.example"]);
});

const open = (content: BlackboardPost, service?: FakeService, props = {}): ReturnType<typeof openBoardPage> =>
  openBoardPage(() => h(PostContent, { content, ...props }), {
    ...(service && { service }),
    // Board "1" is that of the post itself, "8" the one that the poll's result names further down.
    prepare({ store }) {
      store.commit("setWHOAMI", "5");
      for (const blackboard_id of ["1", "8"]) store.commit("addBlackboardToList", { info: { blackboard_id } as BlackboardInfo });
    },
  });

test("who is mentioned shows by today's name, and a click goes where the text says", async () => {
  const items = [text("<b>x</b> http://a.example "), at("7", ""), at("5", "我")];
  const returnMention = vi.fn<(links: unknown) => void>();
  const { root, board } = await open(postOf(items), undefined, { hasEdit: true, onReturnMention: returnMention });
  expect(root.textContent).toBe("<b>x</b> http://a.example @@我(已修改)");
  board.store.commit("addUserinfos", { 7: { name: "周雨桐" } });
  await nextTick();
  expect(root.textContent).toBe("<b>x</b> http://a.example @周雨桐@我(已修改)");
  expect(root.querySelector(".greenmention")?.textContent).toBe("@我");
  // One call in all: drawing again for the new name doesn't report the links a second time.
  expect(returnMention.mock.calls).toEqual([[[{ url: "http://a.example" }]]]);
  // Listens before the click, since an event that has gone out already would be missed.
  const opened = new Promise((resolve) => board.$bus.on("openLink", resolve));
  root.querySelector("a")?.click();
  expect(await opened).toBe("http://a.example");
});

const button = (text: string, type: number, more: Partial<BotAction> = {}): BotAction => ({
  name: text,
  value: "v",
  type,
  text,
  ...more,
});
/**
 * The mapping knows "zhou_yt" alone, so a card can show both a mention that is resolved and one
 * that stays as written.
 */
const cardOf = (card: RichMessage["hx_richmessage_bb.MARKDOWN_MESSAGE"]): BlackboardPost => ({
  ...postOf([]),
  content_json: {
    messages: [
      {
        contenttype: 80,
        "hx_richmessage_bb.MARKDOWN_MESSAGE": card!,
        "hx_richmessage_bb.extra_datas_json": {
          "hx_richmessage_bb.USERID_MAPPING": { items: [{ userid: "zhou_yt", vid: "7" }] },
        },
      },
    ],
  },
});

test("a bot's card tells the bot which of its parts was used, and opens nothing but pages of the web", async () => {
  const card = cardOf({
    content: "# 构建 <@zhou_yt> <@nobody>\n![x](http://a.example/x.png) <img src=x onerror=alert(1)> [go](javascript:alert(1))",
    attachments: [
      {
        type: 0,
        callback_id: "first",
        actions: [button("文档", 2, { link_url: "https://a.example/doc" }), button("坏", 2, { link_url: "file:///etc" })],
      },
      { type: 0, callback_id: "second", actions: [button("打开", 2)] },
      {
        type: 0,
        callback_id: "poll",
        attachment_result: {
          actions: [
            button("同意", 0, {
              replace_text: "已同意",
              clicked_on_blackboard: [{ vid: "5" }],
              border_color: "0a0",
              text_color: "red;x:y",
            }),
          ],
          attachment_end_time: 1,
          robot_id: "9",
          blackboard_id: "8",
        },
      },
    ],
  });
  const events: BotEvent[] = [];
  // Keeps only what is reported to the bot; other methods get undefined for an answer.
  const { root, bridge, board } = await open(card, (method, [event]) => {
    if (!method.endsWith("reportAppEvent")) return undefined;
    events.push(event as BotEvent);
    return { ok: 1 };
  });
  expect(root.querySelector("h1")?.textContent).toBe("构建 @zhou_yt <@nobody>");
  expect(root.querySelector("img")).toBeNull();
  // The picture has become a link to its address, while the script's address has become no link at
  // all.
  expect([...root.querySelectorAll("a")].map((link) => link.getAttribute("href"))).toEqual(["http://a.example/x.png"]);

  // The gap passes over the button of the second attachment, which has no address.
  const [doc, bad, , agreed] = root.querySelectorAll("button");
  expect(agreed?.textContent?.trim()).toBe("已同意");
  // DOM implementations write the same colour in different ways. The pattern covers the whole
  // attribute, so it also proves that the text colour with its smuggled "x:y" was dropped.
  expect(agreed?.getAttribute("style")).toMatch(/^border-color: (#00aa00|#0a0|rgb\(0, 170, 0\));?$/);
  expect(agreed?.classList).toContain("is-over");

  doc?.click();
  bad?.click();
  // Both clicks reach the bot, also that of the button whose file address must not open.
  await vi.waitFor(() => expect(events).toHaveLength(2));
  await flushPromises();
  // The first attachment names neither bot nor board. "9" and "8" stand only in the poll's result,
  // and they go before the post's own board "1".
  expect(events[0]).toMatchObject({
    type: 23,
    blackboard_attach_click: { callback_id: "first", msgsender: "9", blackid: "8", replyid: "" },
  });
  const opened = bridge.sent.filter((sent) => JSON.stringify(sent).includes("halyx/openPage"));
  expect(JSON.stringify(opened)).toContain("https://a.example/doc");
  expect(JSON.stringify(opened)).not.toContain("file:");

  board.actions.removeBlackboardFromList({ id: "8", delOrArchived: true });
  await flushPromises();
  // With board "8" gone the finished poll can't be used, but the document still opens. The count
  // of events stays at two: the bot isn't told any more.
  expect([doc, agreed].map((one) => one?.disabled)).toEqual([false, true]);
  const before = bridge.sent.length;
  doc?.click();
  await vi.waitFor(() => expect(JSON.stringify(bridge.sent.slice(before))).toContain("https://a.example/doc"));
  expect(events).toHaveLength(2);
});

test("a post of nothing but line breaks holds up nobody", () => {
  const readAll = (posts: number, breaks: number): number => {
    const startedAt = performance.now();
    for (let post = 0; post < posts; post++) readRichText([text("\n".repeat(breaks))]);
    return performance.now() - startedAt;
  };
  // One long post against as much in short ones, which a busy machine slows down alike.
  const short = readAll(25, 10_000);
  // Both runs read 250,000 breaks. If the time grows with the length they take about as long; if
  // it grew with the square, the single post would need 25 times as long, far beyond the limit of
  // 4.
  expect(readAll(1, 250_000)).toBeLessThan(4 * short);
});

test("the second layout takes the first one's place, unless its JSON is broken", async () => {
  const sections: BotSections = {
    sections: [{ content: "**节**", actions: [{ text: "选", interaction: { interaction_type: "t", interaction_data: "d" } }] }],
  };
  // Opens a fresh page for each layout, so nothing is left over from the one before.
  const shown = async (msg_json: string): Promise<string | null> =>
    (await open(cardOf({ content: "第一", sections_message: { msg_json } }))).root.textContent;
  expect(await shown(JSON.stringify(sections))).toBe("节选");
  expect(await shown('{"sections":[')).toBe("第一");
  // This is valid JSON, but its sections lack what they need: the first layout has to stand in
  // here as well.
  expect(await shown('{"sections":[null,{"actions":[{}]}]}')).toBe("第一");
});
