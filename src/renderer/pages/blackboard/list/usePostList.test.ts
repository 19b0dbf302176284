import { h } from "vue";
import { expect, test, vi } from "vitest";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import { openBoardPage } from "@/renderer/pages/blackboard/boardPage.fixture";
import BlackboardBody from "@/renderer/pages/blackboard/list/BlackboardBody.vue";
import { richText, samplePost } from "@/renderer/pages/blackboard/post/post.fixture";

test("after a break the list, its tags and the post that is open say what is true now", async () => {
  const info = { blackboard_id: "1", creator_vid: "9", team_info: {}, is_archived: false } as BlackboardInfo;
  let text = "before";
  const post = () => samplePost({ content_json: { messages: [richText(text)] } });
  const { root, board } = await openBoardPage(() => h(BlackboardBody, { info, isFollowed: true }), {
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
  board.store.commit("openPostDetail", post());
  text = "after";
  board.$bus.emit("blackboard_ws_connected");
  await vi.waitFor(() => expect(root.textContent).toContain("after"));
  await vi.waitFor(() => expect(JSON.stringify([state.postDetail, state.blackboardTagList])).not.toContain("before"));
});
