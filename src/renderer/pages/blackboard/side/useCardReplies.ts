/*
 * Keeps one post and a growing set of its replies for a card, starting from what the activity
 * brought along. `showMoreReply` reads further pages, and notices on the bus make single replies
 * or the post itself be read anew. Replies from either way go through `put`, which merges them by
 * id and sorts them by floor. Answers are dropped when the card has moved on to another post
 * meanwhile.
 */
import { computed, shallowRef, watch } from "vue";
import { PostFlag, type BlackboardPost } from "@/common/contract/boardRecords";
import type { BoardActivity } from "@/common/contract/boardServices";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { vidsOf } from "@/renderer/pages/blackboard/post/vidsOf";
import { Logger } from "@/renderer/platform/Logger";
import { usePlatform } from "@/renderer/platform/platform";

const pageSize = 50;
const logger = new Logger("renderer/pages/blackboard/useCardReplies");

/** A post that concerns the member and some of its replies, as their authors change them. */
export function useCardReplies(item: () => BoardActivity) {
  const { Api } = usePlatform();
  const { $bus, actions } = useBoardWindow();
  const post = shallowRef(item().postinfo);
  const mentionmeShowReply = shallowRef<readonly BlackboardPost[]>([]);
  /** Where the read replies begin; older ones that the card has shown from the start may lie before it. */
  const forwardid = shallowRef("");
  // Overrules the count in `restCount`, which could otherwise stay above 0 with nothing left to
  // read.
  const isWhole = shallowRef(false);

  // Runs at once during setup, so the refs that it and `put` write must be declared above it.
  watch(
    item,
    ({ postinfo, reply_list }) => {
      post.value = postinfo;
      mentionmeShowReply.value = [];
      forwardid.value = "";
      isWhole.value = false;
      put(reply_list ?? []);
    },
    { immediate: true },
  );

  /** Each in its place; newer forms take that of older ones. */
  function put(replies: readonly BlackboardPost[]): void {
    // A later entry with the same `replyid` wins, so the fresh replies must come after those
    // already shown.
    const all = new Map([...mentionmeShowReply.value, ...replies].map((reply) => [reply.replyid, reply]));
    mentionmeShowReply.value = [...all.values()].sort((one, other) => one.floor - other.floor);
    void actions.getMemberInfoList(replies.flatMap(vidsOf)).catch(() => {}); // logged by the client
  }

  const restCount = computed(() => {
    // Deleted replies stay in the list but don't count as shown. Should more be shown than
    // `replynums` says, the rest is 0 and not negative.
    const shown = mentionmeShowReply.value.filter(({ flag }) => flag !== PostFlag.DELETE_FLAG).length;
    return isWhole.value ? 0 : Math.max(0, (post.value.feature?.replynums ?? 0) - shown);
  });

  async function showMoreReply(): Promise<void> {
    const { blackid, postid } = post.value;
    // The first reading starts at the newest replies, the following ones go back from where the
    // last began.
    const from = forwardid.value ? { direction: 1, lastid: forwardid.value } : { direction: 0, lastid: "0" };
    const page = await Api.getPostReplyList({ blackid, postid, limit: pageSize, ...from });
    if (!page || postid !== post.value.postid) return;
    const list = page.postlist?.list ?? [];
    put(list);
    forwardid.value = page.forwardid;
    // A short page has nothing beyond it. On a full one `isend` counts just when reading
    // backwards: the first page of 50 may carry it while older replies are missing.
    isWhole.value = list.length < pageSize || (from.direction === 1 && page.isend === 1);
  }

  type Notice = { readonly postid?: string; readonly replyid?: string };
  const isOurs = ({ postid }: Notice): boolean => postid === post.value.postid;
  const quietly = (work: Promise<unknown>): void => void work.catch((error: unknown) => logger.error("reply", error));

  async function readReply(replyid: string): Promise<void> {
    const { blackid, postid } = post.value;
    const reply = (await Api.getPostReplyInfo({ blackid, postid, replyid }))?.post;
    if (reply && postid === post.value.postid) put([reply]);
  }
  async function readPost(): Promise<void> {
    const { blackid, postid } = post.value;
    const changed = (await Api.getBlackboardPostInfo({ blackid, postid }))?.post;
    if (changed && postid === post.value.postid) post.value = changed;
  }

  $bus.on("POST_CHANGE", (notice) => isOurs(notice) && quietly(readPost()));
  $bus.on("POSTREPLY_CHANGE", (notice) => {
    // Changes to replies that the card doesn't show are left alone; they come in their current
    // form when they are read.
    if (isOurs(notice) && mentionmeShowReply.value.some(({ replyid }) => replyid === notice.replyid))
      quietly(readReply(notice.replyid!));
  });
  $bus.on("CREATE_POSTREPLY", (notice) => {
    // The post is read too, for its `replynums`: with the reply alone, `restCount` would fall by
    // one although nothing older was shown.
    if (isOurs(notice) && notice.replyid) quietly(Promise.all([readReply(notice.replyid), readPost()]));
  });

  return { post, mentionmeShowReply, restCount, showMoreReply };
}
