/*
 * Turns the values of a feedback record into the words shown for them.
 */
import { FeedbackFunction } from "@/common/wire/feedback";
import { formatClock, formatDay } from "@/renderer/components/calendar";

export const functionNames: ReadonlyMap<number, string> = new Map([
  [FeedbackFunction.nimbra, "Nimbra"],
  [FeedbackFunction.lettrio, "Lettrio"],
  [FeedbackFunction.dez, "dez"],
]);

export const frequencyText = (isRecurrent: boolean): string => (isRecurrent ? "必现" : "非必现");

/**
 * Takes milliseconds; seconds would give a day in January 1970.
 */
export function exactTime(timeMs: number): string {
  const time = new Date(timeMs);
  return `${formatDay(time)} ${formatClock(time)}`;
}
