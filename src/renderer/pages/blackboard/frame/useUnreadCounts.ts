import { shallowReactive } from "vue";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { usePlatform } from "@/renderer/platform/platform";

/** How many posts are new, and how many concern the member. What can't be told stays as it was. */
export function useUnreadCounts() {
  const { Api } = usePlatform();
  const { $bus } = useBoardWindow();
  const counts = shallowReactive({ newPost: 0, mentionMe: 0 });

  async function readCounts(): Promise<void> {
    const number = { lastid: "0", limit: 0 };
    const [posts, activities] = await Promise.allSettled([
      Api.getMyNewPostBlackBoardList(number),
      Api.getRelatedMePostList(number),
    ]); // logged by the client
    if (posts.status === "fulfilled" && posts.value) counts.newPost = posts.value.unread_count;
    if (activities.status === "fulfilled" && activities.value) counts.mentionMe = activities.value.unread_count;
  }
  $bus.on("CREATE_POSTREPLY2", () => void readCounts());
  return { counts, readCounts };
}
