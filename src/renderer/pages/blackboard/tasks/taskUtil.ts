/*
 * Makes the texts that show a task's deadline, and the link to a task. Mind the units:
 * `formatTaskDay` takes seconds, `getDelayText` milliseconds.
 */
import { REQUEST_ORIGIN } from "@/common/constants/driveHost";
import { tasklistPath } from "@/common/wire/boards";
import type { I18n } from "@/renderer/i18n/i18n";
import { pageDateFormat } from "@/renderer/utils/pageDateFormat";

type Translate = Pick<I18n, "translate">;

export const formatTaskDay = (seconds: number | string, { translate }: Translate): string =>
  pageDateFormat(Number(seconds) * 1000, translate("mm月dd日"));

/** By the calendar: what was due earlier today is not late. */
export function getDelayText(nowMs: number, deadlineMs: number, { translate }: Translate): string {
  // Both times go back to local midnight first. Rounding evens out days on which clocks change: 23
  // hours are 0.96 days and count as 1.
  const days = Math.round((new Date(nowMs).setHours(0, 0, 0, 0) - new Date(deadlineMs).setHours(0, 0, 0, 0)) / 86_400_000);
  return days > 0 ? translate(" ( 已延误{n}天 ) ", { n: days }) : "";
}

/** For colleagues. */
export function getTaskLink(boardId: string, listId: string, taskId: string): string {
  if (!boardId || !listId || !taskId) throw new Error("invalid params");
  return `${REQUEST_ORIGIN}${tasklistPath}?id=${boardId}&listId=${listId}&taskId=${taskId}`;
}
