import type { UnreadAnchor } from "@/common/contract/boardRecords";

/** A place that the member has not read. New posts stand behind all others. */
export type Anchor = UnreadAnchor & { readonly isNewPost?: true };

export const newPostAnchor: Anchor = { isNewPost: true, floor: Infinity };

export const anchorText = ({ isNewPost, isAt, isReply, isReplyAt }: Anchor): string => {
  if (isNewPost) return "回到最新位置";
  if (isAt) return "有人@我";
  if (isReply) return "有新回复";
  return isReplyAt ? "在回复中@我" : "";
};
