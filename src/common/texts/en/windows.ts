import type { windows as sameKeys } from "@/common/texts/zh-TW/windows";

export const windows: Record<keyof typeof sameKeys, string> = {
  最小化: "Minimize",
  最大化: "Maximize",
  向下还原: "Restore",
  页面意外关闭: "This page closed unexpectedly",
};
