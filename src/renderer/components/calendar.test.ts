import { expect, test } from "vitest";
import { addMonths, formatClock, formatDay, nextQuarter, timesOfDay, weeksAround } from "@/renderer/components/calendar";

const day = (text: string): Date => new Date(`${text}T09:40`);

const months = [
  { name: "begins on a Monday", month: "2026-06-15", first: "2026-06-01", last: "2026-07-12" },
  { name: "begins on a Sunday", month: "2026-02-28", first: "2026-01-26", last: "2026-03-08" },
];
test.each(months)("a month that $name is shown with its neighbours' days", ({ month, first, last }) => {
  const days = weeksAround(day(month)).flat();
  expect([days.length, ...[days.at(0), days.at(-1)].map((one) => one && formatDay(one))]).toEqual([42, first, last]);
});

test("the month after a long one has its last day, and the clock stays", () => {
  const next = addMonths(day("2026-01-31"), 1);
  expect([formatDay(next), formatClock(next)]).toEqual(["2026-02-28", "09:40"]);
  expect(formatDay(addMonths(day("2026-01-31"), -2))).toBe("2025-11-30");
});

test("a time between two quarters can be kept, and a new one begins with the next", () => {
  const times = timesOfDay(day("2026-06-15")).map(formatClock);
  expect(times.slice(38, 41)).toEqual(["09:30", "09:40", "09:45"]);
  expect(formatClock(nextQuarter(day("2026-06-15").getTime()))).toBe("09:45");
});
