/*
 * English for recently viewed files and Quick Access, found by the simplified-Chinese text.
 */
import type { recent as sameKeys } from "@/common/texts/zh-TW/recent";

/**
 * Two keys may share a value, as "Recent" does; a key itself must stand in one table only.
 */
export const recent: Record<keyof typeof sameKeys, string> = {
  最近浏览: "Recent",
  快速访问: "Quick Access",

  "快速访问已经到达上限，请移除部分快速访问后再添加": "Quick Access is full. Remove some entries before you add more.",
  从快速访问移除: "Remove from Quick Access",
  添加到快速访问: "Add to Quick Access",
  最近: "Recent",
  最近打开: "Recently opened",
  最后浏览: "Last viewed",
  移除浏览记录: "Clear browsing history",
  添加桌面快捷方式快速访问Nimbra: "Create shortcut to access Nimbra quickly",
  设为快速访问: "Set as Quick Access",
  取消快速访问: "Cancel Quick Access",
  按最近浏览排序: "Sort by last viewed",
  按最近更新排序: "Sort by last updated",
};
