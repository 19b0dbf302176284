import { Logger } from "@/renderer/platform/Logger";

const logger = new Logger("renderer/lib/badJS");

const silencedNames = "all trace debug info warn error fatal mark off log time timeEnd".split(" ");

/** A timer's error has been logged when the page as a whole hears of it. */
const suspensionMs = 50;

/** What nothing in the page caught goes to the log, and nothing to the console, which no member ever opens. */
export function catchPageErrors(): void {
  Object.assign(console, Object.fromEntries(silencedNames.map((name) => [name, () => {}])));
  window.onerror = (message) => logger.error(message);
  window.setTimeout = guardTimer(window.setTimeout);
  window.setInterval = guardTimer(window.setInterval);
  window.addEventListener("unhandledrejection", ({ reason }: PromiseRejectionEvent) =>
    logger.error((reason as Error | undefined)?.stack ?? "Error: no stack info"),
  );
}

function guardTimer<Timer extends typeof setTimeout>(start: Timer): Timer {
  const guarded = (callback: TimerHandler, delayMs?: number, ...args: unknown[]): number =>
    start(typeof callback === "function" ? guard(callback) : callback, delayMs, ...args);
  return guarded as Timer;
}

let isSuspended = false;

const guard =
  (callback: Function) =>
  (...args: unknown[]): void => {
    try {
      callback(...args);
    } catch (error) {
      logger.error(error);
      if (!isSuspended) suspendPageHandler();
      throw error;
    }
  };

function suspendPageHandler(): void {
  const handler = window.onerror;
  isSuspended = true;
  window.onerror = () => {};
  setTimeout(() => {
    window.onerror = handler;
    isSuspended = false;
  }, suspensionMs);
}
