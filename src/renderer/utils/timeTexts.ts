import type { I18n } from "@/renderer/i18n/i18n";
import { pageDateFormat } from "@/renderer/utils/pageDateFormat";

const minuteMs = 60_000;
const dayMs = 86_400_000;
const weekdays = "日一二三四五六";

/** Short texts for a time in seconds since the epoch, as it stands to now. */
export type TimeTexts = {
  /** For single entries: the date is written as numbers. */
  readonly formatTime: (seconds: number) => string;
  /** For columns: days of this week have their names. */
  readonly formatTimeForList: (seconds?: number) => string;
  /** For what ends at that time. */
  readonly formatExpiredTimeForList: (seconds?: number) => string;
};

export function createTimeTexts(
  { translate, translatePlural }: Pick<I18n, "translate" | "translatePlural">,
  getNow: () => number = Date.now,
): TimeTexts {
  /** Within an hour of now. */
  const nearNow = (timeMs: number): string | undefined => {
    const minutes = (getNow() - timeMs) / minuteMs;
    if (minutes > -5 && minutes < 1) return translate("刚刚");
    if (Math.abs(minutes) >= 60) return undefined;
    const count = Math.floor(Math.abs(minutes));
    return `${count} ${translatePlural(minutes > 0 ? "分钟前" : "分钟后", count)}`;
  };

  const nearDay = (timeMs: number): string | undefined => {
    const day = new Map([[-1, "昨天"], [0, "今天"], [1, "明天"]]).get(daysFromToday(timeMs)); // prettier-ignore
    return day && translate(day) + pageDateFormat(timeMs, " HH:MM");
  };

  const dayOfThisWeek = (timeMs: number): string | undefined => {
    const days = daysFromToday(timeMs);
    const daysSinceMonday = (new Date().getDay() + 6) % 7;
    if (days > 0 || days < -daysSinceMonday) return undefined;
    return `${translate(`周${weekdays[new Date(timeMs).getDay()]}`)} ${pageDateFormat(timeMs, "HH:MM")}`;
  };

  return {
    formatTime(seconds) {
      const timeMs = seconds * 1000;
      if (Number.isNaN(timeMs)) return "";
      const text = pageDateFormat(timeMs, "yyyy-mm-dd HH:MM");
      return nearNow(timeMs) ?? nearDay(timeMs) ?? (isThisYear(text) ? text.slice(5) : text.slice(0, 10));
    },

    formatTimeForList(seconds) {
      if (!seconds) return "-";
      const timeMs = seconds * 1000;
      const text = pageDateFormat(timeMs, translate("yyyy年m月d日"));
      return nearNow(timeMs) ?? nearDay(timeMs) ?? dayOfThisWeek(timeMs) ?? (isThisYear(text) ? text.slice(5) : text);
    },

    formatExpiredTimeForList(seconds) {
      if (!seconds) return "-";
      const timeMs = seconds * 1000;
      const days = daysFromToday(timeMs);
      if (days < 0) return translate("即将过期");
      if (days === 2) return translate("后天") + pageDateFormat(timeMs, " HH:MM");
      return days > 2 ? translate("{x}天后", { x: days }) : (nearDay(timeMs) ?? "");
    },
  };
}

const isThisYear = (text: string): boolean => text.startsWith(String(new Date().getFullYear()));

/** By the calendar: the days on which clocks are changed are longer or shorter. */
function daysFromToday(timeMs: number): number {
  return Math.round((new Date(timeMs).setHours(0, 0, 0, 0) - new Date().setHours(0, 0, 0, 0)) / dayMs);
}
