/*
 * Draws posts in a board page whose service is faked, and compares what a member would see with
 * what the service was asked. Tests of a whole post go through open(), which puts one post on the
 * page and collects its tools; others hand a table of inputs straight to functions such as
 * cutTagText. The faked services choose their answer by the end of the method's name, and throwing
 * -1 plays a failed request. Drawing and requests finish later, so the tests flush promises or
 * wait for a state before they compare.
 */
import { flushPromises } from "@vue/test-utils";
import { defineComponent, h } from "vue";
import { expect, test, vi } from "vitest";
import type { BlackboardInfo, BlackboardPost, RichMessage, RichMessageItem } from "@/common/contract/boardRecords";
import { reactionChoices } from "@/common/emoji";
import { boards } from "@/common/packageFacts";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { copySelected } from "@/renderer/pages/blackboard/post/copySelected";
import { cutTagText } from "@/renderer/pages/blackboard/post/cutTagText";
import { cardLinksOf } from "@/renderer/pages/blackboard/content/linkCards";
import { richText, samplePost } from "@/renderer/pages/blackboard/post/post.fixture";
import PostItem from "@/renderer/pages/blackboard/post/PostItem.vue";
import { postSummaryFirstLine } from "@/renderer/pages/blackboard/post/postSummary";
import TagPanel from "@/renderer/pages/blackboard/post/TagPanel.vue";
import { useNewPostNotification } from "@/renderer/pages/blackboard/post/useNewPostNotification";
import type { FakeService } from "@/renderer/platform/fakeService";

type Props = { readonly isArchived?: boolean; readonly isFollowed?: boolean };
/**
 * The cast lets the rest of the record be left out. Member 9 made the board and 8 administers its
 * team, samplePost is by 5, and 7 is none of these: the offers below rest on these four numbers.
 */
const board = { blackboard_id: "1", creator_vid: "9", team_info: { admins: ["8"] } } as unknown as BlackboardInfo;

/** Shows a post to that member, with the pointer upon it. */
async function open(item: BlackboardPost, { me = "5", service, ...props }: Props & { me?: string; service?: FakeService } = {}) {
  const page = await openBoardPage(() => h(PostItem, { item, ...props }), {
    ...(service && { service }),
    prepare({ store }) {
      store.commit("setWHOAMI", me);
      store.commit("addBlackboardToList", { info: board });
    },
  });
  // The tools are collected after the pointer has entered and the page has been redrawn. The list
  // is taken once, so a tool that appears later is not in it.
  page.root.querySelector("article")?.dispatchEvent(new Event("pointerenter"));
  await flushPromises();
  const tools = [...page.root.querySelectorAll<HTMLElement>(".nb_postTools button")];
  return { ...page, tools, tool: (name: string) => tools.find((button) => button.title === name) };
}

/**
 * Each row holds the exact menu in its order. Only the author may edit; folding and deleting are
 * also open to the two who run the board; copying elsewhere is in all four rows.
 */
const offers = [
  { name: "its author", me: "5", menu: ["抄送到其他dez", "编辑", "折叠", "删除"] },
  { name: "the board's creator", me: "9", menu: ["抄送到其他dez", "折叠", "删除"] },
  { name: "an administrator of the team", me: "8", menu: ["抄送到其他dez", "折叠", "删除"] },
  { name: "another member", me: "7", menu: ["抄送到其他dez"] },
];
test.each(offers)("$name is offered what they may do with a post", async ({ me, menu }) => {
  const { tools, tool } = await open(samplePost(), { me });
  expect(tools.map(({ title }) => title)).toEqual(["回复", "贴表情", "标签", "更多"]);
  tool("更多")?.click();
  await flushPromises();
  // Sought in the whole document, so that the menu is found even if it is drawn outside the page's
  // root.
  expect([...document.querySelectorAll("[role=menuitem]")].map((entry) => entry.textContent?.trim())).toEqual(menu);
});

// The test above leaves isFollowed out and expects the full tools, so the component must not take
// an absent value for false.
test.each([{ isArchived: true }, { isFollowed: false }])(
  "with %o posts can be copied elsewhere, and nothing else",
  async (props) => {
    const { tools, tool } = await open(samplePost(), props);
    expect(tools).toHaveLength(1);
    tool("更多")?.click();
    await flushPromises();
    expect([...document.querySelectorAll("[role=menuitem]")].map((entry) => entry.textContent?.trim())).toEqual([
      "抄送到其他dez",
    ]);
  },
);

// The sample's reaction has flag 1, which means this member has given it, so the first click must
// send flag 0. Nothing here updates the post afterwards; the second click therefore asks for the
// same thing again, this time in vain, and must show the note without a second POST_CHANGE.
test("a reaction is given, or taken back, and told at once; a failure is said", async () => {
  const { url } = reactionChoices(boards.reactions)[0]!;
  const asked: unknown[] = [];
  let fails = false;
  const reacted = samplePost({ feature: { replynums: 0, emojilist: [{ url, flag: 1, num: 2 }] } });
  const { root, board: window } = await open(reacted, {
    service(method, [record]) {
      if (!method.endsWith("operBlackboardLike")) return undefined;
      // Thrown before the request is recorded, so asked holds the successful one alone.
      if (fails) throw -1;
      asked.push(record);
      return undefined;
    },
  });
  const changed = vi.fn<(notice: object) => void>();
  window.$bus.on("POST_CHANGE", changed);
  const chip = root.querySelector<HTMLElement>(".nb_tag button");
  chip?.click();
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith({ blackid: "1", postid: "2" }));
  expect(asked).toEqual([{ blackid: "1", postid: "2", info: { url, flag: 0 } }]);
  fails = true;
  chip?.click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("操作失败，请稍候重试"));
  expect(changed).toHaveBeenCalledOnce();
});

test("a reaction whose picture lies elsewhere is not drawn", async () => {
  // The second address begins with the same text as the reactions' own base but goes on into
  // another host name. Comparing beginnings alone would draw it.
  const emojilist = ["https://evil.example/x.png", `${boards.reactions}.evil.example/x.png`].map((url) => ({
    url,
    flag: 0,
    num: 1,
  }));
  expect((await open(samplePost({ feature: { replynums: 0, emojilist } }))).root.querySelector("img")).toBeNull();
});

// Room is for 16 units. The third row counts 2 + 2 for the thumbs and 12 for a to l, which makes
// 16, so m is dropped. It also shows that a sign made of two UTF-16 halves counts once and is not
// split.
test.each([
  ["一二三四五六七八九", "一二三四五六七八"],
  ["abcdefghijklmnopq", "abcdefghijklmnop"],
  ["👍👍abcdefghijklm", "👍👍abcdefghijkl"],
])("of the tag %s there is room for %s", (typed, kept) => expect(cutTagText(typed)).toBe(kept));

test("links to shared files show as cards, four at most, unless a bot tells of them", () => {
  const shared = Array.from({ length: 6 }, (_, at) => `https://drive.test/cgi-bin/disk/s?k=${at}`);
  // The first link has a foreign host, the second the right host but not the path of a shared
  // file. Neither may take one of the four places.
  const links = ["https://a.example/s?k=1", "https://drive.test/s", ...shared];
  expect(cardLinksOf(links, ["drive.test"], [])).toEqual(shared.slice(0, 4));
  const handled = (url_shared: string): boolean => cardLinksOf(shared, ["drive.test"], [{ url_shared }]).length === 0;
  // All five fragments occur in the shared addresses, yet the last two hold back no card. Simple
  // containment is thus not the rule: "ive.test", for one, begins in the middle of a word.
  expect(["https://drive", "drive.test/", "test/cgi", "ive.test", "cgi-bin"].map(handled)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
});

// One post holds a picture and two cards while the service is down. Both cards must be asked for
// in one request, and the reconnection must bring one more request as well as the picture.
test("cards are looked up together, and what the network has kept back comes when it is there again", async () => {
  const card = (link_url: string): RichMessage => ({
    contenttype: 13,
    "hx_richmessage_bb.LINK_MESSAGE": { link_url, title: "", "hx_richmessage_bb.NEW_GYDOC_MESSAGE": { title: "" } },
  });
  const picture = { file_id: "f", file_name: "a.png", width: 9, height: 9 };
  const messages = [richText(""), { contenttype: 19, "hx_richmessage_bb.FILE_MESSAGE": picture }, card("a"), card("b")];
  const asked: unknown[] = [];
  let isOnline = false;
  const { root, board: window } = await open(samplePost({ content_json: { messages } }), {
    service(method, [record]) {
      if (!method.endsWith("batchGetShareUrlInfo")) return undefined;
      const { share_urls } = record as { readonly share_urls: readonly string[] };
      asked.push(share_urls);
      if (!isOnline) throw -1;
      return { share_url_infos: share_urls.map((share_url) => ({ share_url, name: `file ${share_url}`, has_permission: true })) };
    },
  });
  // Three failed loads in a row, with a redraw after each, are what it takes here for the picture
  // to be given up and its img to go. The selector runs anew each time because a retry may have
  // replaced the element.
  for (let loads = 0; loads < 3; loads++) {
    root.querySelector(".nb_postPicture img")?.dispatchEvent(new Event("error"));
    await flushPromises();
  }
  await vi.waitFor(() => expect(root.textContent?.match(/附件获取失败/g)).toHaveLength(2));
  expect(root.querySelector(".nb_postPicture img")).toBeNull();

  isOnline = true;
  window.$bus.emit("blackboard_ws_connected");
  await vi.waitFor(() => expect(root.textContent).toMatch(/file a.*file b/));
  expect(root.querySelector(".nb_postPicture img")).not.toBeNull();
  // Two requests of two addresses each: one while offline, one after blackboard_ws_connected. A
  // request per card, or a further retry in between, would lengthen this list.
  expect(asked).toEqual([
    ["a", "b"],
    ["a", "b"],
  ]);
});

// Three posts are announced and one may be told. Board 4 has type 2 rather than 1, and post 3 is
// by member 7, who is the one looking; post 2 in board 1 passes. Its first line has 60 signs and
// is cut to 51, and the second line is left out.
test("a notification tells of a colleague's new post in a board whose member wants it, and a click leads there", async () => {
  const told: object[] = [];
  const posts = new Map([
    ["2", samplePost({ content_json: { messages: [richText(`${"长".repeat(60)}\n二`)] } })],
    ["3", samplePost({ postid: "3", creator: "7" })],
  ]);
  // push returns the new length, so notify answers true, which the code under test takes as a
  // click.
  const page = await openBoardPage(defineComponent({ setup: () => (useNewPostNotification(), () => h("p")) }), {
    shell: {
      modules: { systemShell: { notify: async (notification) => told.push(notification) > 0 } },
      answers: { nimbra_message: () => ({ result: [{ userId: "5", name: "李文博" }] }) },
    },
    prepare: ({ store }) => store.commit("setWHOAMI", "7"),
    service(method, [of]) {
      const { postid = "" } = (of ?? {}) as { readonly postid?: string };
      if (method.endsWith("getBBUserConfig"))
        return {
          config: {
            configs: [
              { bbid: "1", type: 1 },
              { bbid: "4", type: 2 },
            ],
            lab: { enable_notification: 1 },
          },
        };
      if (method.endsWith("getBlackboardPostInfo")) return { post: posts.get(postid) };
      return method.endsWith("getBlackboardInfo") ? { info: { info: { name: "试产" } } } : undefined;
    },
  });
  for (const [blackid, postid] of [
    ["4", "2"],
    ["1", "3"],
    ["1", "2"],
  ] as const)
    page.board.$bus.emit("CREATE_POST", { blackid, postid });
  await vi.waitFor(() => expect(told).toEqual([{ title: "#试产", body: `李文博:${"长".repeat(51)}`, tag: "1" }]));
  await vi.waitFor(() => expect(JSON.stringify(page.bridge.sent)).toContain("insureMainWinowMoveTop"));
  // Checked again after the click has been followed, by when the two silent announcements have had
  // time to go wrong.
  expect(told).toHaveLength(1);
});

// Marks that form Markdown vanish, while those that do not stay: the stars in 3*4*5, the
// underscores in snake_case_name and an unclosed **. An ordered item keeps its number, a dotted
// one loses its dash, and a leading empty line does not count as the first.
test.each([
  ["整理了一份**常见问题**，`x_1` _三成_", "整理了一份常见问题，x_1 三成"],
  ["\n> 先让它对，再让它快\n同意。", "先让它对，再让它快"],
  ["- 登录\n- 同步", "登录"],
  ["10. 8 月预算 3*4*5 万\n11. 其他", "10. 8 月预算 3*4*5 万"],
  ["snake_case_name **未完", "snake_case_name **未完"],
])("in one line %j reads %j", (content, summary) => {
  expect(postSummaryFirstLine(samplePost({ content_json: { messages: [richText(content)] } }), (text) => text)).toBe(summary);
});

test("what is copied of a post is what its writer has typed, and for others what they see", async () => {
  const items: readonly RichMessageItem[] = [
    {
      content_type: 0,
      text_msg: { content: "- **一** `x`\n- 二 <b>\n03. 甲\n7) 乙*2*3\n+ 500\n- 300\n- 400\n> 三\n\n四 https://a.example " },
    },
    { content_type: 3, text_msg: { content: "[赞]" } },
    { content_type: 5, at_msg: { uin: "7", name: "周雨桐" } },
    { content_type: 0, text_msg: { content: " //五" } },
  ];
  const { root } = await open(
    samplePost({ content_json: { messages: [{ "hx_richmessage_bb.RICH_MESSAGE": { messages: items } }] } }),
  );
  // The range spans the whole page, names and tools included, so the expectations also prove that
  // these stay out of the copy.
  const range = document.createRange();
  range.selectNodeContents(root);
  const { text, html, messages } = copySelected(range.cloneContents(), false);
  // Members' own format must return the original items unchanged, Markdown and mention included,
  // whereas text and html carry what is seen.
  expect(messages).toEqual([{ "hx_richmessage_bb.RICH_MESSAGE": { messages: items } }]);
  expect(text).toBe("一 x\n二 <b>\n03. 甲\n7) 乙*2*3\n+ 500\n- 300\n- 400\n三\n\n四 https://a.example [赞]@周雨桐 //五");
  expect(html).toContain("<strong>一</strong>");
  expect(html).toContain("</div><div><p>- 300\n</p></div>"); // without the dot of a list
  expect(html).not.toMatch(/class=|<img|nb_/);
});

test("a reply that also went to the board says what it answers, and leads there", async () => {
  let question = samplePost({ postid: "7", creator: "9", content_json: { messages: [richText("明天发版吗？\n请回复")] } });
  const { root, board, app } = await open(samplePost({ quotepostid: "7" }), {
    service: (method) => (method.endsWith("getBlackboardPostInfo") ? { post: question } : undefined),
  });
  const line = root.querySelector<HTMLElement>(".nb_postAnswered");
  await vi.waitFor(() => expect(line?.textContent).toBe("：明天发版吗？"));
  // The service reads this variable at each call, so the next lookup finds flag 3. The event is
  // needed to make the line look again.
  question = { ...question, flag: 3 };
  board.$bus.emit("POST_CHANGE", { blackid: "1", postid: "7" });
  await vi.waitFor(() => expect(line?.textContent).toBe("帖子已删除"));
  line?.click();
  await vi.waitFor(() => expect(app.config.globalProperties.$route.fullPath).toBe("/board/1/7/0"));
});

test("tags that are typed in a row are made one after the other, and a refused one comes back", async () => {
  const made: string[] = [];
  // Each request hangs until its resolver is called: true lets the tag be made, false makes the
  // service throw. This lets the test look at the moment between two requests.
  const answers: Array<(isTaken: boolean) => void> = [];
  await openBoardPage(() => h(TagPanel, { post: samplePost() }), {
    async service(method, [record]) {
      if (!method.endsWith("createBlackboardTag")) return { list: [] };
      made.push((record as { readonly text: string }).text);
      if (!(await new Promise<boolean>((resolve) => answers.push(resolve)))) throw -1;
      return {};
    },
  });
  // Looked up at each use, since the field may have been redrawn in the meantime.
  const field = () => document.querySelector<HTMLInputElement>(".nb_tagPanel_input")!;
  const type = async (text: string): Promise<void> => {
    field().value += text;
    field().dispatchEvent(new InputEvent("input"));
    field().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
    await flushPromises();
  };
  document.querySelector<HTMLElement>(".nb_tagPanel_add")!.click();
  await flushPromises();
  await type("一");
  await type("二");
  // The second tag is already typed but must wait while the first has no answer.
  expect(made).toEqual(["一"]);
  answers[0]!(true);
  await vi.waitFor(() => expect(made).toEqual(["一", "二"]));
  answers[1]!(false);
  await vi.waitFor(() => expect(field().value).toBe("二"));
});
