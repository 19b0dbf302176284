import { onScopeDispose } from "vue";
import { lumiq } from "@/common/lumiq";
import { Logger } from "@/renderer/platform/Logger";

const slowFps = 30;
const slowRuns = 5;
/** After the last touch there may still be something that moves. Later a run would only keep the machine from its rest. */
const restMs = 10_000;

/** Adds up runs of a second each; answers the average once so many in a row were slow. */
export function createSlowCount(): (fps: number) => number | undefined {
  let sum = 0;
  let count = 0;
  return (fps) => {
    const isSlow = fps > 0 && fps <= slowFps;
    sum = isSlow ? sum + fps : 0;
    count = isSlow ? count + 1 : 0;
    if (count < slowRuns) return undefined;
    const average = Math.trunc(sum / slowRuns);
    sum = count = 0;
    return average;
  };
}

/** Reports a window that has stuttered for five seconds while a member uses it. A hidden one draws no frames at all. */
export function useFrameRate(): void {
  const logger = new Logger("useFrameRate");
  let add = createSlowCount();
  let touchedAt = 0;
  let request = 0;
  let frames = 0;
  let startedAt = 0;

  function stop(): void {
    cancelAnimationFrame(request);
    request = 0;
    add = createSlowCount();
  }
  function startRun(): void {
    frames = 0;
    startedAt = performance.now();
    request = requestAnimationFrame(count);
  }
  function count(): void {
    frames += 1;
    const elapsedMs = performance.now() - startedAt;
    if (elapsedMs < 1000) {
      request = requestAnimationFrame(count);
      return;
    }
    const averageFps = add(Math.round((frames * 1000) / elapsedMs));
    if (averageFps) {
      const line = { report: `连续5s内卡顿，此时5s内的平均帧率: ${averageFps}fps` };
      logger.info(line.report);
      lumiq.onEvent("nimbra_carton", { averageFps });
    }
    if (performance.now() - touchedAt < restMs) startRun();
    else stop();
  }

  function touch(): void {
    touchedAt = performance.now();
    if (request === 0 && !document.hidden) startRun();
  }
  const touches = ["pointermove", "pointerdown", "wheel", "keydown"] as const;
  for (const name of touches) window.addEventListener(name, touch, { passive: true });
  document.addEventListener("visibilitychange", stop);
  onScopeDispose(() => {
    for (const name of touches) window.removeEventListener(name, touch);
    document.removeEventListener("visibilitychange", stop);
    stop();
  });
}
