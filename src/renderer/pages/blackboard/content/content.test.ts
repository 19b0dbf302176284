import { mount } from "@vue/test-utils";
import { expect, test } from "vitest";
import type { BlackboardPost, RichMessageItem } from "@/common/contract/boardRecords";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import { contentHostKey } from "@/renderer/pages/blackboard/content/contentHost";
import PostContent from "@/renderer/pages/blackboard/content/PostContent.vue";
import { readRichText } from "@/renderer/pages/blackboard/content/readRichText";

const text = (content: string): RichMessageItem => ({ content_type: 0, text_msg: { content } });
const emoji = (content: string): RichMessageItem => ({ content_type: 3, text_msg: { content } });
const at = (uin: string, name: string): RichMessageItem => ({ content_type: 5, at_msg: { uin, name } });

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
    .map((node) => {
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
        case "board":
          return `{#${node.id} ${node.name}}`;
      }
    })
    .join("");

const inOneLine = [
  ["two bold words", "**a** 和**b**", "<strong>a</strong> 和<strong>b</strong>"],
  ["marks beside Chinese signs and spaces", "试产*  第一批 *完成", "试产<em>  第一批 </em>完成"],
  ["marks in turn", "*a*b*c*", "<em>a</em>b<em>c</em>"],
  ["bold and slanted at once", "***a***", "<strong><em>a</em></strong>"],
  ["a mark without its end", "**a", "**a"],
  ["a name in snake case", "my_file_name _a_", "my_file_name <em>a</em>"],
  ["markup", '<img src=x onerror="alert(1)"> &lt;b&gt;', '<img src=x onerror="alert(1)"> &lt;b&gt;'],
  ["code with a link and marks in it", "`**https://a.example** //x`", "<code>**https://a.example** //x</code>"],
  [
    "a remark, not the slashes of an address",
    "http://a.example //b **c**",
    "{link http://a.example http://a.example} {comment //b }<strong>{comment c}</strong>",
  ],
  ["an address of another kind", "smb://a/b", "smb://a/b"],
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
test.each(inOneLine)("a post shows %s", (_name, written, want) => {
  expect(show(readRichText([text(written)]).nodes)).toBe(`<p>${want}</p>`);
});

test("mentions and emoji keep their places between lines, lists and code", () => {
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
  const { nodes, links } = readRichText([text("- *a* **b** //c\n  `//d` www.e.example")], true);
  expect(show(nodes)).toBe(
    "- *a* <strong>b</strong> {comment //c}\n  <code>//d</code> {link http://www.e.example www.e.example}",
  );
  expect(links).toEqual(["http://www.e.example"]);
});

test("who is mentioned shows by today's name, and a click goes where the text says", async () => {
  const opened: string[] = [];
  const open = (kind: string) => (what: string) => void opened.push(`${kind} ${what}`);
  const host = { me: "5", isPlain: false, findName: (vid: string) => (vid === "7" ? "周雨桐" : undefined) };
  const items = [text("<b>//</b> http://a.example "), at("7", ""), at("5", "我")];
  const page = mount(PostContent, {
    props: { content: postOf(items), hasEdit: true },
    global: {
      provide: {
        [contentHostKey as symbol]: { ...host, openLink: open("link"), openBoard: open("board"), viewProfile: open("profile") },
      },
    },
  });
  expect(page.text()).toBe("<b>//</b> http://a.example @周雨桐@我(已修改)");
  expect(page.get(".greenmention").text()).toBe("@我");
  await page.get("a").trigger("click");
  await page.get(".mention").trigger("click");
  expect(opened).toEqual(["link http://a.example", "profile 7"]);
  expect(page.emitted("returnMention")).toEqual([[[{ url: "http://a.example" }]]]);
});
