/*
 * Pairs Chinese interface texts, which serve as the keys, with their English wording, for example
 * 重试 with Retry.
 */
import type { Texts } from "@/renderer/i18n/i18n";

export const en: Texts = {
  最近浏览: "Recent",
  我的文件: "My files",
  全员共享: "Team Files",
  快速访问: "Quick Access",
  共享空间: "Shared space",
  暂无共享空间: "No shared spaces",
  空间: "Space",
  正在加载: "Loading",
  连接失败: "Connection failed",
  重试: "Retry",
  最小化: "Minimize",
  最大化: "Maximize",
  向下还原: "Restore",
  关闭: "Close",
};
