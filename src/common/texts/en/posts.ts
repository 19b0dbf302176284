/*
 * English for marking edits and writing comments, keyed by the Chinese text.
 */
import type { posts as sameKeys } from "@/common/texts/zh-TW/posts";

export const posts: Record<keyof typeof sameKeys, string> = {
  "(已修改)": "(edited)",
  添加评论: "Add a comment",
  随便写点什么: "Write something",
};
