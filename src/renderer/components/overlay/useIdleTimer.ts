import { onScopeDispose } from "vue";

/**
 * Runs once neither pointer nor focus has been inside for that long, counted from now; 0 is never.
 * The answer goes to the element with `v-on`.
 */
export function useIdleTimer(durationMs: number, run: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const inside = new Set<"pointer" | "focus">();

  const stop = (): void => clearTimeout(timer);
  const start = (): void => {
    stop();
    if (durationMs > 0 && inside.size === 0) timer = setTimeout(run, durationMs);
  };
  const enter = (what: "pointer" | "focus") => (): void => {
    inside.add(what);
    stop();
  };
  const leave = (what: "pointer" | "focus") => (): void => {
    inside.delete(what);
    start();
  };
  start();
  onScopeDispose(stop);
  return {
    pointerenter: enter("pointer"),
    pointerleave: leave("pointer"),
    focusin: enter("focus"),
    focusout: leave("focus"),
  };
}
