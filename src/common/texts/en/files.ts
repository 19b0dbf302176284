import type { files as sameKeys } from "@/common/texts/zh-TW/files";

export const files: Record<keyof typeof sameKeys, string> = {
  我的文件: "My files",
};
