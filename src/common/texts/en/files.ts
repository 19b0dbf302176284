import type { files as sameKeys } from "@/common/texts/zh-TW/files";

export const files: Record<keyof typeof sameKeys, string> = {
  我的文件: "My files",
  暂无文件: "No files",
  拖拽至此可直接上传: "Drag here to upload",
  暂无搜索结果: "No results",
};
