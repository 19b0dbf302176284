/*
 * Reports that a post is entered, marks its floor in the store and opens its details, while
 * keepFloorPosition holds the post in place on the screen.
 */
import type { BlackboardPost } from "@/common/contract/boardRecords";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { keepFloorPosition } from "@/renderer/pages/blackboard/post/keepFloorPosition";
import { usePlatform } from "@/renderer/platform/platform";

/** Opens a post with its replies in the right bar. */
export function useShowPostDetail(): (post: BlackboardPost) => void {
  const { Api, Logic } = usePlatform();
  const { store } = useBoardWindow();
  return (post) => {
    const report = {
      itemname: "bb_ct_conv_enterpost",
      corpid: Logic.getCorpInfo().corpid,
      itemid: post.postid,
      channel1: "channel",
      extra1: String(post.feature?.replynums ?? 0),
    };
    void Api.oss(report, { biz: "new_report" });
    store.commit("setForcusFloor", post.floor);
    // The commit runs inside keepFloorPosition because the position must be measured before the
    // bar narrows the list.
    keepFloorPosition(post.floor, () => store.commit("openPostDetail", post));
  };
}
