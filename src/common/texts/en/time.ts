/*
 * English for relative times, weekdays and the date pattern.
 */
import type { time as sameKeys } from "@/common/texts/zh-TW/time";

/**
 * Where `translatePlural` gets three choices, counts 0 and 1 take the first two, and 5 takes "mins
 * ago".
 */
export const time: Record<keyof typeof sameKeys, string> = {
  刚刚: "Just now",
  分钟前: "min ago | min ago | mins ago",
  分钟后: "min later | min later | mins later",
  今天: "Today",
  昨天: "Yday",
  明天: "tomorrow",
  后天: "In 2 days",
  "{x}天后": "In {x} days",
  即将过期: "Will expire soon",
  周日: "Sun.",
  周一: "Mon.",
  周二: "Tue.",
  周三: "Wed.",
  周四: "Thu.",
  周五: "Fri.",
  周六: "Sat.",
  yyyy年m月d日: "m/d/yyyy",
};
