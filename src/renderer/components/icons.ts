/** Our own line icons on a grid of 20 by 20, as the `d` of one path. */
export const icons = {
  recent: "M10 3a7 7 0 1 1 0 14a7 7 0 0 1 0-14M10 6.2V10l2.6 1.7",
  personal: "M10 10.2a3.2 3.2 0 1 0 0-6.4a3.2 3.2 0 0 0 0 6.4M3.8 16.6c.5-2.7 3-4 6.2-4s5.7 1.3 6.2 4",
  team: "M7.5 9.7a2.7 2.7 0 1 0 0-5.4a2.7 2.7 0 0 0 0 5.4M2.6 15.8c.4-2.3 2.3-3.5 4.9-3.5s4.5 1.2 4.9 3.5M12.8 4.6a2.6 2.6 0 0 1 0 4.9M14.4 12.7c1.6.4 2.7 1.5 3 3.1",
  space: "M3 6.2C3 5.5 3.5 5 4.2 5h3.5l1.8 2h6.3c.7 0 1.2.5 1.2 1.2v6.1c0 .7-.5 1.2-1.2 1.2H4.2c-.7 0-1.2-.5-1.2-1.2z",
  unreachable: "M6.2 15.5h7.6a3.2 3.2 0 0 0 .6-6.3A4.6 4.6 0 0 0 8.2 5.6M5.9 7.7a3.9 3.9 0 0 0 .3 7.8M3.5 3.5l13 13",
  broken: "M5.5 3h6l3 3v11h-9zM10 8v4M10 14.4v.1",
  minimize: "M5 10h10",
  maximize: "M5.5 5.5h9v9h-9z",
  restore: "M5.5 7.5h7v7h-7zM7.5 7.5v-2h7v7h-2",
  close: "M5.5 5.5l9 9M14.5 5.5l-9 9",
  back: "M12 4.5L6.5 10l5.5 5.5",
  forward: "M8 5.5l4.5 4.5L8 14.5",
  check: "M4.5 10.5l3.7 3.7l7.3-8",
  done: "M10 3a7 7 0 1 1 0 14a7 7 0 0 1 0-14M7 10.2l2.2 2.2l3.9-4.3",
  warning: "M10 3a7 7 0 1 1 0 14a7 7 0 0 1 0-14M10 6.4v4.4M10 13.4v.1",
} as const;

/**
 * The keys of the table are the type: a new entry is at once a valid name for `MenuItem` and
 * `BoxProps`, and renaming or removing one makes typed uses of the old name fail to compile. `as
 * const` is not needed for that, as it narrows the values; the names are literal without it.
 */
export type IconName = keyof typeof icons;
