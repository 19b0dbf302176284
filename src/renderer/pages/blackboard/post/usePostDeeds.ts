/*
 * Carries out reactions, deletion, folding and renewed editing for one post or reply. post and
 * place are functions, so each deed reads what is current when it starts. The first three ask the
 * server and then pass a change notice to the noticeCenter; a failure ends in a note and sends no
 * notice. Editing asks no server: it hands the item to an editor through the bus and the store.
 */
import { nextTick } from "vue";
import { useRoute } from "vue-router";
import type { BlackboardPost } from "@/common/contract/boardRecords";
import { useMessages } from "@/renderer/components/overlay/overlays";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import type { PostPlace } from "@/renderer/pages/blackboard/post/postPlace";
import { usePlatform } from "@/renderer/platform/platform";
import { useFailureNote } from "@/renderer/platform/useFailureNote";

const channels: Readonly<Record<PostPlace, string>> = {
  PostWithOwner: "activity",
  postDetail: "post",
  taskDetail: "channel",
  "": "channel",
};

/** What members do with a post or reply. It shows here as soon as the server has taken it. */
export function usePostDeeds(post: () => BlackboardPost, place: () => PostPlace) {
  const { Api, Logic } = usePlatform();
  const { store, $bus, noticeCenter } = useBoardWindow();
  const { toast, confirm } = useMessages();
  const tellFailure = useFailureNote();
  const route = useRoute();

  // replyid is left out when empty, so the same record names either a post or a reply.
  const idsOf = ({ blackid, postid, replyid }: BlackboardPost) => ({ blackid, postid, ...(replyid && { replyid }) });
  const tellChange = (item: BlackboardPost): void =>
    noticeCenter.preconsume(item.replyid ? "POSTREPLY_CHANGE" : "POST_CHANGE", idsOf(item));

  async function handleReactionClick(url: string): Promise<void> {
    const item = post();
    const isGiven = item.feature?.emojilist?.some((one) => one.url === url && one.flag === 1);
    // Only giving is reported, not taking back. The report is not awaited and so does not delay
    // the request.
    if (!isGiven) {
      const report = {
        itemname: "bb_ct_bb_reaction_sent",
        corpid: Logic.getCorpInfo().corpid,
        itemid: String(route.params["id"] ?? item.blackid),
        channel1: channels[place()],
        channel2: item.replyid ? "reply" : "post",
        extra2: url,
      };
      void Api.oss(report, { biz: "new_report" });
    }
    try {
      await Api.operBlackboardLike({ ...idsOf(item), info: { url, flag: isGiven ? 0 : 1 } });
      tellChange(item);
    } catch (error) {
      tellFailure(error);
    }
  }

  async function handleDelete(): Promise<void> {
    // Held from before the question, so the answer applies to the item that was asked about even
    // if post() has changed since.
    const item = post();
    const { blackid, postid, replyid } = item;
    const message = replyid ? "确定删除当前回复？" : "确定删除当前帖子？";
    if ((await confirm({ title: "提示", message, confirmButtonText: "删除", isDangerous: true })) !== "confirm") return;
    try {
      if (replyid) await Api.delBlackboardPostReply({ blackid, postid, replyid });
      else await Api.delBlackboardPost({ blackid, postid });
      tellChange(item);
    } catch (error) {
      tellFailure(error);
    }
  }

  async function doFoldPost(): Promise<void> {
    const item = post();
    const message = item.replyid ? "确定折叠当前回复？" : "确定折叠当前帖子？";
    if ((await confirm({ title: "提示", message, confirmButtonText: "折叠" })) !== "confirm") return;
    try {
      // An answer without fold_post is a failure too, though nothing was thrown.
      if ((await Api.mergepost(idsOf(item)))?.fold_post) tellChange(item);
      else toast({ type: "error", message: "折叠失败" });
    } catch (error) {
      tellFailure(error, "折叠失败");
    }
  }

  /** The editor of that place takes it up. */
  async function reEdit(): Promise<void> {
    const item = post();
    const isInDiscussion = place() === "taskDetail";
    const isReplyInDetail = place() === "postDetail" && Boolean(item.replyid);
    $bus.emit("re_edit", isInDiscussion || isReplyInDetail ? "postDetail" : "");
    // Waits for the redraw that re_edit may cause before the reply is committed; the order of
    // event, wait and commit matters. A reply in postDetail goes to setEdtingMsgDetail, anything
    // in taskDetail to setEdtingMsgTaskDiscuss, the rest to setEdtingMsg.
    if (isReplyInDetail) await nextTick();
    if (isReplyInDetail) store.commit("setEdtingMsgDetail", item);
    else store.commit(isInDiscussion ? "setEdtingMsgTaskDiscuss" : "setEdtingMsg", item);
  }

  return { handleReactionClick, handleDelete, doFoldPost, reEdit };
}
