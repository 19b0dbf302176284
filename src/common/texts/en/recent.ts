import type { recent as sameKeys } from "@/common/texts/zh-TW/recent";

export const recent: Record<keyof typeof sameKeys, string> = {
  最近浏览: "Recent",
  快速访问: "Quick Access",
};
