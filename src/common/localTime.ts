const minuteMs = 60_000;

/** "2022-10-24T14:05:09.031": the time on the member's own clock. */
export const localTime = (date: Date): string =>
  new Date(date.getTime() - date.getTimezoneOffset() * minuteMs).toISOString().slice(0, -1);

/** "20221024": names the files of a day. */
export const localDay = (date: Date): string => localTime(date).slice(0, 10).replaceAll("-", "");
