/*
 * Drives the side pages of the blackboard window through their real routes, with a service made of
 * the answers each test gives. `open` mounts a router view, goes to the path and returns helpers
 * that click and type as a member would. Answers are functions that read variables of the test, so
 * a test can change what the server says midway. Each helper lets pending promises settle before
 * it returns; what takes longer is awaited with `vi.waitFor`.
 */
import { flushPromises } from "@vue/test-utils";
import { h } from "vue";
import { RouterView } from "vue-router";
import { expect, test, vi } from "vitest";
import type { BlackboardInfo, BlackboardPost } from "@/common/contract/boardRecords";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { richText, samplePost } from "@/renderer/pages/blackboard/post/post.fixture";

/**
 * With `never` as the parameter, handlers that each expect a different record all fit this one
 * type.
 */
type Answers = Readonly<Record<string, (record: never) => unknown>>;

const board = (blackboard_id: string, name: string, more: Partial<BlackboardInfo> = {}): BlackboardInfo =>
  ({
    blackboard_id,
    name,
    creator_vid: "9",
    is_private: 0,
    follow_num: 1,
    team_info: { teamid: "t1", team_name: "T1" },
    ...more,
  }) as BlackboardInfo;
/**
 * By default a page is the last one and nothing is unread; `more` overrides either.
 */
const pageOf = (list: readonly unknown[], more: object = {}) => ({
  list,
  last_id: "0",
  has_more: false,
  unread_count: 0,
  ...more,
});

/** The window at that page, for member 7. */
async function open(path: string, answers: Answers, boards: readonly BlackboardInfo[] = []) {
  const asked: Array<readonly [string, unknown]> = [];
  const page = await openBoardPage(() => h(RouterView), {
    service(method, [record]) {
      const name = method.split(".")[1]!;
      // Calls without an answer in the test get `undefined` and aren't noted, so `asked.at(-1)` is
      // the last call among those the test has named.
      if (!(name in answers)) return undefined;
      asked.push([name, record]);
      return answers[name]!(record as never);
    },
    prepare({ store }) {
      // Done before the page is mounted, so that it finds the member and the boards in the store
      // from the start.
      store.commit("setWHOAMI", "7");
      for (const info of boards) store.commit("addBlackboardToList", { info });
    },
  });
  const router = page.app.config.globalProperties.$router;
  await router.push(path);
  await flushPromises();
  const find = (selector: string): HTMLElement => page.root.querySelector<HTMLElement>(selector)!;
  return {
    ...page,
    asked,
    router,
    find,
    says: () => page.root.textContent,
    click: async (text: string): Promise<void> => {
      // Buttons that show just an icon are found by their title.
      const named = [...page.root.querySelectorAll<HTMLElement>("button")].find(
        (button) => button.textContent?.trim() === text || button.title === text,
      );
      if (!named) throw new Error(`no button "${text}" in: ${page.root.textContent}`);
      named.click();
      await flushPromises();
    },
    type: async (selector: string, text: string): Promise<void> => {
      const field = find(selector) as HTMLInputElement;
      field.value = text;
      field.dispatchEvent(new Event("input", { bubbles: true }));
      await flushPromises();
    },
  };
}

test("a board is made step by step: names have blanks inside, and none comes twice in a range", async () => {
  const made = board("5", "试产 问题");
  const { click, type, find, says, asked, router } = await open("/createBlackboard", {
    getVidVisibleTeam: () => ({
      list: [
        { teamid: "t1", team_name: "T1" },
        { teamid: "t2", team_name: "T2" },
      ],
    }),
    // The two boards lie in different ranges: "试产" in t1, where the new board is to go, and "试产
    // 问题" in t2. So the first name clashes and the second doesn't.
    searchRelatedBlackboard: () =>
      pageOf([{ info: board("1", "试产") }, { info: board("2", "试产 问题", { team_info: { teamid: "t2", team_name: "T2" } }) }]),
    createBlackboard: () => ({ info: made }),
  });
  await click("项目类");
  await type("input", "试产");
  await click("下一步");
  expect(says()).toContain("已有2个相关的dez");
  await click("没有合适的，继续创建");
  expect(says()).toContain("该公共范围存在同名dez");
  // The blank at the end has to survive in the field, or nobody could type the second word of "试产
  // 问题". The blanks around the name are gone by the time it is sent.
  await type("input", "试产 ");
  expect((find("input") as HTMLInputElement).value).toBe("试产 ");
  await type("input", " 试产 问题 ");
  expect(says()).not.toContain("该公共范围存在同名dez"); // that one is in another range
  find("form").dispatchEvent(new Event("submit", { cancelable: true }));
  await vi.waitFor(() => expect(router.currentRoute.value.params["id"]).toBe("5"));
  const wanted = { name: "试产 问题", desc: "", is_private: 0, teamid: "t1", board_type: 3 };
  expect(asked.at(-1)).toEqual(["createBlackboard", wanted]);
});

test("whoever asks to join is told so once the request has arrived, and for that board alone", async () => {
  let fails = true;
  const { click, says, asked, router } = await open("/joinBlackboard/1/5/secret", {
    requestAddUserToBBTeam() {
      if (fails) throw -1;
    },
  });
  await click("申请加入");
  // The refused request must leave the page as it was, so that the same button can be pressed
  // again.
  expect(says()).not.toContain("已申请");
  expect(document.body.textContent).toContain("操作失败，请稍候重试");
  fails = false;
  await click("申请加入");
  expect(says()).toContain("已申请");
  expect(asked.at(-1)).toEqual(["requestAddUserToBBTeam", { blackid: "5", vids: ["7"] }]);
  // The route stays the same and just its params change, so the router keeps the page's instance:
  // what it remembers of board 5 must not show for board 6.
  await router.push("/joinBlackboard/2/6/other/t1/T1");
  await flushPromises();
  expect(says()).not.toContain("已申请");
});

test("further replies of a post come in front of those that are shown, until all are there", async () => {
  const reply = (floor: number): BlackboardPost =>
    samplePost({ replyid: `r${floor}`, floor, content_json: { messages: [richText(`reply ${floor}.`)] } });
  // Floors 1 to 60, of which the card starts with floor 3 alone: 59 are left. The first reading
  // brings 11 to 60, which makes 51 shown and 9 left. The second brings 1 to 10, where floor 3
  // comes again and must not be shown twice.
  const replies = Array.from({ length: 60 }, (_, at) => reply(at + 1));
  const post = samplePost({ feature: { replynums: 60 } });
  const { click, says, root } = await open(
    "/mentionMe/0",
    {
      getRelatedMePostList: ({ limit }: { limit: number }) =>
        pageOf(limit > 0 ? [{ postinfo: post, reply_list: [reply(3)], sub_type: 3 }] : []),
      // `isend` is 1 in the first answer too, though ten older replies are still to come: it must
      // not end the reading there.
      getPostReplyList: ({ direction }: { direction: number }) => ({
        postlist: { list: direction === 0 ? replies.slice(-50) : replies.slice(0, 10) },
        forwardid: "11",
        lastid: "60",
        isend: 1,
      }),
    },
    [board("1", "board")],
  );
  await click("查看剩余59条回复");
  await click("查看剩余9条回复");
  expect(says()).not.toContain("查看剩余");
  const shown = [...root.querySelectorAll<HTMLElement>("[data-id^=r]")].map(({ dataset }) => dataset["id"]);
  expect(shown).toEqual(replies.map(({ replyid }) => replyid));
});

test("new posts go when they were marked as read, stay when that has failed, and make way for newer ones", async () => {
  let fails = true;
  let unread = 4;
  // Markup in a post has to appear as text: the tag is readable on the page and no image element
  // comes of it.
  const hostile = samplePost({ content_json: { messages: [richText("<img src=x onerror=alert(1)>")] } });
  const group = { black_id: "1", now_seq: "9", unread_count: 4, postlist: { list: [hostile] } };
  const {
    click,
    says,
    board: window,
    root,
    asked,
  } = await open(
    "/newPost",
    {
      // Requests with a limit of 0 get the count of unread posts and an empty list.
      getMyNewPostBlackBoardList: ({ limit }: { limit: number }) =>
        pageOf(limit > 0 && unread > 0 ? [group] : [], { unread_count: unread }),
      getRelatedMePostList: () => pageOf([]),
      reportNewPostRead() {
        if (fails) throw -1;
        unread = 0;
      },
    },
    [board("1", "board")],
  );
  expect(says()).toContain("<img src=x onerror=alert(1)>");
  expect(root.querySelector("img[src=x]")).toBeNull();
  expect(says()).toContain("4条新消息");

  // The list was read when 4 were unread; a count of 5 is more than it shows, which brings up the
  // button.
  unread = 5;
  await window.actions.readUnreadCounts();
  await click("有新消息");
  expect(says()).not.toContain("有新消息");

  await click("标为已读");
  expect(document.body.textContent).toContain("操作失败，请稍候重试");
  fails = false;
  await click("标为已读");
  // The group is marked up to its own `now_seq`, here "9".
  expect(asked.findLast(([name]) => name === "reportNewPostRead")?.[1]).toEqual({
    black_id: "1",
    readed_seq: "9",
    readed_scene: 1,
  });
  expect(says()).toContain("暂无新帖子");
  // With an empty list there is nothing to lose by reading again, so the new post comes without a
  // click on the button.
  unread = 1;
  await window.actions.readUnreadCounts();
  await vi.waitFor(() => expect(says()).not.toContain("暂无新帖子"));
});

test("a page that can't reach the server says so, and is there again with the network", async () => {
  let isReachable = false;
  const { says, board: window } = await open("/archived", {
    getBlackboardList() {
      if (!isReachable) throw -1;
      return pageOf([{ info: board("1", "旧机房迁移") }]);
    },
  });
  expect(says()).toContain("内容加载失败");
  window.store.commit("setOnLine", false);
  await vi.waitFor(() => expect(says()).toContain("连接失败"));
  isReachable = true;
  // The failed list is read again on this event, without the member doing anything.
  window.$bus.emit("blackboard_status_online");
  await vi.waitFor(() => expect(says()).toContain("旧机房迁移"));
});
