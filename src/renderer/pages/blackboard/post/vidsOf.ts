import type { BlackboardPost } from "@/common/contract/boardRecords";

/** Whose names a post shows. Mentions may come without them. */
export const vidsOf = (post: BlackboardPost): readonly string[] => [
  ...new Set([
    post.creator,
    ...(post.feature?.lastreplyinfos ?? []).flatMap(({ lastreplyvid }) => lastreplyvid),
    ...(post.content_tips_json?.tipslist ?? []).flatMap(({ vid }) => vid),
    ...(post.content_json?.messages ?? [])
      .flatMap((message) => message["hx_richmessage_bb.RICH_MESSAGE"]?.messages ?? [])
      .flatMap((item) => (item.content_type === 5 && !item.at_msg.name ? [String(item.at_msg.uin)] : [])),
    ...(post.cc_quote_post_info?.cc_quote_post ? vidsOf(post.cc_quote_post_info.cc_quote_post) : []),
    ...(post.fold_posts?.list ?? []).flatMap((folded) => vidsOf(folded)),
  ]),
];
