import type { Undo } from "@/common/cleanup";

const lookEveryMs = 3_600_000;

/** Within an hour after each day has begun, as the machine's clock has it: timers stand still while it sleeps. */
export function everyDay(act: () => unknown): Undo {
  let today = new Date().toDateString();
  const timer = setInterval(() => {
    const date = new Date().toDateString();
    if (date === today) return;
    today = date;
    act();
  }, lookEveryMs).unref();
  return () => clearInterval(timer);
}
