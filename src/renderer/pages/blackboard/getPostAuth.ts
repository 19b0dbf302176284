import type { BlackboardInfo } from "@/common/contract/boardRecords";
import type { I18n } from "@/renderer/i18n/i18n";

/** What the member may write in a board, and what is asked of a post. */
export type PostAuth = {
  readonly showInput: boolean;
  /** Why no posts may be written; else what the empty editor says. */
  readonly postTips: string;
  /** Pictures or a document are asked for. */
  readonly img: boolean;
  /** So many signs are asked for; 0 for any number. */
  readonly wordNum: number;
};

type ReplyAuth = {
  readonly showReplyInput: boolean;
  /** Why no replies may be written. */
  readonly replyTips: string;
};

const closedPosts: Readonly<Record<number, string>> = {
  1: "此dez只有管理员可发帖",
  2: "此dez只有管理员和机器人可发帖",
  3: "ALLOW_SOME可发帖",
};
const closedReplies: Readonly<Record<number, string>> = {
  1: "此dez只有管理员可回复",
  2: "此dez只有管理员和机器人可回复",
  3: "ALLOW_SOME可回复",
};
/** Shuts out managers, too. */
const chosenOnly = 3;

/** Who runs a board: whoever has made it, and the administrators of its team. */
export const isManagerOf = ({ creator_vid, team_info }: BlackboardInfo, vid: string): boolean =>
  vid === creator_vid || Boolean(team_info?.admins?.includes(vid));

export function getPostAuth(
  info: BlackboardInfo,
  vid: string,
  translate: I18n["translate"],
): { readonly postAuth: PostAuth; readonly replyAuth: ReplyAuth } {
  const { post_constraint, reply_constraint, send_post_constraint } = info;
  const isManager = isManagerOf(info, vid);
  const reasonIn = (reasons: Readonly<Record<number, string>>, type = 0): string =>
    isManager && type !== chosenOnly ? "" : (reasons[type] ?? "");

  const hasRules = send_post_constraint?.type === 1;
  const img = hasRules && send_post_constraint.must_add_attachment;
  const wordNum = hasRules ? send_post_constraint.lest_word_num : 0;
  const rule = `${wordNum > 0 ? "至少{n}个字" : ""}${wordNum > 0 && img ? "，" : ""}${img ? "需要附件" : ""}`;

  const noPosts = reasonIn(closedPosts, post_constraint?.constraint_type);
  const noReplies = reasonIn(closedReplies, reply_constraint?.constraint_type);
  return {
    postAuth: {
      showInput: noPosts === "",
      postTips: noPosts ? translate(noPosts) : translate(rule || "发布新帖子", { n: wordNum }),
      img,
      wordNum,
    },
    replyAuth: { showReplyInput: noReplies === "", replyTips: translate(noReplies) },
  };
}
