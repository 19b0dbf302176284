/*
 * English for storage used, left and allowed, of the member, the team and the organization.
 */
import type { storage as sameKeys } from "@/common/texts/zh-TW/storage";

/**
 * A key that is found in no table is shown as it is, in Chinese.
 */
export const storage: Record<keyof typeof sameKeys, string> = {
  使用容量: "Storage used",
  剩余容量: "Remaining Storage",
  "Nimbra文件所在的系统磁盘容量已满，释放磁盘容量后可继续上传":
    "The disk that holds the Nimbra files is full. Free some space to go on uploading.",
  个人使用容量: "Storage used by you",
  已用容量: "Used",
  个人已用容量: "Used by you",
  容量上限: "Storage limit",
  个人容量上限: "Your storage limit",
  个人剩余容量: "Your remaining storage",
  企业剩余容量: "Remaining storage of the organization",
  团队剩余容量: "Remaining storage of the team",
  历史容量: "Storage of earlier versions",
  容量使用: "Storage use",
  企业容量使用: "Storage use of the organization",
};
