/*
 * Mounts parts of the board window over a simulated service and checks what the member sees when
 * the server's answers change or are refused. One test reconnects, one opens a board whose posts
 * can't be read, and one deletes a post under a half-written reply. Results arrive after several
 * asynchronous steps, so the checks wait for the page rather than for a call.
 */
import { h } from "vue";
import { expect, test, vi } from "vitest";
import { PostFlag, type BlackboardInfo } from "@/common/contract/boardRecords";
import { BoardResult } from "@/common/wire/boards";
import BoardPage from "@/renderer/pages/blackboard/BoardPage.vue";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import { useDrafts } from "@/renderer/pages/blackboard/components/messageEditor/useDrafts";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import BlackboardBody from "@/renderer/pages/blackboard/list/BlackboardBody.vue";
import PostDetail from "@/renderer/pages/blackboard/list/PostDetail.vue";
import { boardRoute } from "@/renderer/pages/blackboard/boardRoute";
import { richText, samplePost } from "@/renderer/pages/blackboard/post/post.fixture";

const openBoard = { blackboard_id: "1", creator_vid: "9", team_info: {}, is_archived: false, is_in_team: 1 } as BlackboardInfo;

test("after a break the list, its tags and the post that is open say what is true now", async () => {
  let text = "before";
  // Built anew for each answer, so changing the text changes what the service says from then on.
  const post = () => samplePost({ content_json: { messages: [richText(text)] } });
  const { root, board } = await openBoardPage(() => h(BlackboardBody, { info: openBoard, isFollowed: true }), {
    service(method) {
      if (method.endsWith("getBlackboardPostList"))
        return { postlist: { list: [post()] }, lastid: "3", forwardid: "3", isend: 1 };
      if (method.endsWith("getBlackboardPostInfo")) return { post: post() };
      return method.endsWith("getBlackboardTagList") ? { list: [{ tagid: "1", text }] } : undefined;
    },
  });
  const { blackboard: state } = board.store.state;
  await vi.waitFor(() => expect(root.textContent).toContain("before"));
  await vi.waitFor(() => expect(state.blackboardTagList).toHaveLength(1));
  // The open post is put into the store with the old text; only reading it again can replace that.
  board.store.commit("openPostDetail", post());
  text = "after";
  board.$bus.emit("blackboard_ws_connected");
  await vi.waitFor(() => expect(root.textContent).toContain("after"));
  // The tags and the open post are checked in the store, since the text of the list alone would
  // satisfy the check on the page.
  await vi.waitFor(() => expect(JSON.stringify([state.postDetail, state.blackboardTagList])).not.toContain("before"));
});

test("a board whose posts are refused leads to the empty page, though its profile is not, and is not asked for without end", async () => {
  let asked = 0;
  const { root, app } = await openBoardPage(BoardPage, {
    service(method) {
      if (method.endsWith("getBlackboardInfo")) return { info: { info: { ...openBoard, follow_vids: { vids: ["5"] } } } };
      if (!method.endsWith("getBlackboardPostList")) return undefined;
      // Counts only requests for posts, each of which is refused while the profile is still
      // answered.
      asked++;
      throw BoardResult.notReadable;
    },
    prepare({ store }) {
      store.commit("setWHOAMI", "5");
      store.commit("addBlackboardToList", { info: openBoard });
    },
  });
  await app.config.globalProperties.$router.push(boardRoute("1"));
  await vi.waitFor(() => expect(root.textContent).toContain("选择一个dez开始浏览"));
  // The empty page may show before a repeated request goes out, so some time passes before the
  // count is read.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(asked).toBeLessThan(3);
});

test("a reply that somebody is writing stays on view when its post is deleted", async () => {
  const page = {
    setup() {
      const { blackboard: state } = useBoardWindow().store.state;
      // The draft is there before the post is opened, as if the member had begun to write.
      useDrafts()
        .at({ blackid: "1", post: samplePost() })
        .writing.value.put([{ text: "半句" }]);
      const board = { isFollowed: true, info: openBoard, blackInfo: openBoard };
      return () => [h(BlackboardBody, board), state.postDetail && h(PostDetail, { ...board, post: state.postDetail })];
    },
  };
  const { root, board } = await openBoardPage(page, {
    service: (method) =>
      method.endsWith("getBlackboardPostInfo") ? { post: samplePost({ flag: PostFlag.DELETE_FLAG }) } : undefined,
  });
  board.store.commit("openPostDetail", samplePost());
  board.$bus.emit("POST_CHANGE", { blackid: "1", postid: "2" });
  // Were the detail closed on deletion, its element would be gone and the match would fail. The
  // pattern wants the notice first and the draft after it.
  await vi.waitFor(() => expect(root.querySelector(".post_detail")?.textContent).toMatch(/帖子已删除.*半句/));
});
