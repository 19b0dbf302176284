/**
 * Traditional Chinese for the heading of the member's own files.
 */
export const files = {
  我的文件: "我的檔案",
};
