import type { BoardStore } from "@/renderer/pages/blackboard/boardStore";
import type { Platform } from "@/renderer/platform/platform";

/** How many posts are new, and how many concern the member. What can't be told stays as it was. */
export function createUnreadCounts(store: BoardStore, Api: Platform["Api"]) {
  const { blackboard: state } = store.state;
  let newest = 0;
  return {
    async readUnreadCounts(): Promise<void> {
      const own = ++newest;
      const number = { lastid: "0", limit: 0 };
      const [posts, activities] = await Promise.allSettled([
        Api.getMyNewPostBlackBoardList(number),
        Api.getRelatedMePostList(number),
      ]); // logged by the client
      if (own !== newest) return;
      const { newPost, mentionMe } = state.unreadCounts;
      store.commit("setUnreadCounts", {
        newPost: (posts.status === "fulfilled" ? posts.value?.unread_count : undefined) ?? newPost,
        mentionMe: (activities.status === "fulfilled" ? activities.value?.unread_count : undefined) ?? mentionMe,
      });
    },
  };
}
