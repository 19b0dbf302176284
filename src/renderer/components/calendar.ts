const quarterMs = 15 * 60_000;

/** The days on view with a month: six weeks from Monday on, so that the calendar keeps its height. */
export function weeksAround(month: Date): ReadonlyArray<readonly Date[]> {
  const [year, at] = [month.getFullYear(), month.getMonth()];
  const before = (new Date(year, at, 1).getDay() + 6) % 7;
  return Array.from({ length: 6 }, (_week, week) =>
    Array.from({ length: 7 }, (_day, day) => new Date(year, at, 1 - before + week * 7 + day)),
  );
}

export const isSameDay = (a: Date, b: Date): boolean => a.toDateString() === b.toDateString();

/** With that day, and the time as before. */
export function onDay(time: Date, day: Date): Date {
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), time.getHours(), time.getMinutes());
}

/** In another month; the last day where that one has fewer. */
export function addMonths(day: Date, by: number): Date {
  const last = new Date(day.getFullYear(), day.getMonth() + by + 1, 0);
  return new Date(last.getFullYear(), last.getMonth(), Math.min(day.getDate(), last.getDate()), day.getHours(), day.getMinutes());
}

export const nextQuarter = (timeMs: number): Date => new Date(Math.ceil(timeMs / quarterMs) * quarterMs);

/** Every quarter of an hour of that day, and the time itself. */
export function timesOfDay(time: Date): readonly Date[] {
  const quarters = Array.from(
    { length: 96 },
    (_quarter, at) => new Date(time.getFullYear(), time.getMonth(), time.getDate(), 0, at * 15),
  );
  // Where the clock is put forward, an hour is missing.
  const times = new Map([...quarters, time].map((one) => [one.getTime(), one]));
  return [...times.values()].toSorted((a, b) => a.getTime() - b.getTime());
}

const two = (number: number): string => String(number).padStart(2, "0");
export const formatClock = (time: Date): string => `${two(time.getHours())}:${two(time.getMinutes())}`;
export const formatDay = (day: Date): string => `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
