import { onScopeDispose } from "vue";
import { lumiq } from "@/common/lumiq";
import { Logger } from "@/renderer/platform/Logger";

const slowFps = 30;
const slowRuns = 5;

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

/** Reports a window that has stuttered for five seconds. A hidden one draws no frames at all: it is not measured. */
export function useFrameRate(): void {
  const logger = new Logger("renderer/pages/index/App");
  const add = createSlowCount();
  let request = 0;
  let frames = 0;
  let startedAt = 0;

  function start(): void {
    cancelAnimationFrame(request);
    frames = 0;
    startedAt = performance.now();
    if (!document.hidden) request = requestAnimationFrame(count);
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
    start();
  }

  start();
  document.addEventListener("visibilitychange", start);
  onScopeDispose(() => {
    cancelAnimationFrame(request);
    document.removeEventListener("visibilitychange", start);
  });
}
