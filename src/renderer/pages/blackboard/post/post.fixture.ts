import type { BlackboardPost, RichMessage } from "@/common/contract/boardRecords";

/** A text as one part of a message. */
export const richText = (content: string): RichMessage => ({
  "hx_richmessage_bb.RICH_MESSAGE": { messages: [{ content_type: 0, text_msg: { content } }] },
});

/** A post of member 5 in board 1. */
export const samplePost = (more: Partial<BlackboardPost> = {}): BlackboardPost => ({
  blackid: "1",
  postid: "2",
  floor: 3,
  creator: "5",
  createus: "0",
  flag: 0,
  content_json: { messages: [richText("试产问题清单")] },
  ...more,
});
