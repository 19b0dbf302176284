import { useI18n } from "@/renderer/i18n/i18n";
import { useBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { pageDateFormat } from "@/renderer/utils/pageDateFormat";

const unitsInSecond = 1_048_576;
const minuteMs = 60_000;

/** Times of the board server count in units of 1/1,048,576 s. */
export const toMs = (time: string | number): number => 1000 * Math.floor(Number(time) / unitsInSecond);

/** When something was written, seen from `now`: the minute in which the window is. */
export function useDateFormat(): (time: string | number, now?: number) => string {
  const { store } = useBoardWindow();
  const { translate, translatePlural } = useI18n();
  return (time, now = store.state.blackboard.currentTime) => {
    const at = toMs(time);
    const minutes = Math.floor((now - at) / minuteMs);
    if (minutes < 1) return translate("刚刚"); // the clocks of others may be ahead
    if (minutes < 60) return `${minutes} ${translatePlural("分钟前", minutes)}`;
    const [today, yesterday] = [new Date(now), new Date(now)];
    yesterday.setDate(yesterday.getDate() - 1);
    const day = new Date(at).toDateString();
    if (day === today.toDateString()) return pageDateFormat(at, "HH:MM");
    if (day === yesterday.toDateString()) return `${translate("昨天")} ${pageDateFormat(at, "HH:MM")}`;
    return pageDateFormat(at, new Date(at).getFullYear() === today.getFullYear() ? "m-d HH:MM" : "yyyy-m-d HH:MM");
  };
}
