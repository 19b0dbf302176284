import type { PostContent } from "@/common/contract/boardRecords";

/** What a post says, without its pictures and cards. */
export const textOf = ({ messages }: PostContent): string =>
  messages
    .flatMap((message) => message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? [])
    .map((item) => {
      if ("text_msg" in item) return item.text_msg.content;
      return "at_msg" in item ? `@${item.at_msg.name}` : `#${item.link_msg.title}`;
    })
    .join("");
