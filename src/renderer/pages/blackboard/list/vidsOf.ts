import type { BlackboardPost } from "@/common/contract/boardRecords";

/** Whose names a post shows. */
export const vidsOf = (post: BlackboardPost): readonly string[] => [
  ...new Set([
    post.creator,
    ...(post.feature?.lastreplyinfos ?? []).flatMap(({ lastreplyvid }) => lastreplyvid),
    ...(post.content_tips_json?.tipslist ?? []).flatMap(({ vid }) => vid),
    ...(post.cc_quote_post_info ? [post.cc_quote_post_info.cc_quote_post.creator] : []),
    ...(post.fold_posts?.list ?? []).flatMap((folded) => vidsOf(folded)),
  ]),
];
