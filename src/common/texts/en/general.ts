import type { general as sameKeys } from "@/common/texts/zh-TW/general";

export const general: Record<keyof typeof sameKeys, string> = {
  正在加载: "Loading",
  连接失败: "Connection failed",
  重试: "Retry",
  刷新: "Refresh",
  关闭: "Close",
  返回: "Back",
  取消: "Cancel",
  确定: "OK",
  内容加载失败: "The content could not be loaded",
  跳过: "Skip",
};
